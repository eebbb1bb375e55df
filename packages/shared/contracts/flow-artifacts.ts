import { z } from 'zod';
import { closed, text } from './fields.ts';

/** An exact saved version of an artifact. */
export const ArtifactRef = closed({
  artifact_id: text(1, 256),
  version_id: text(1, 256),
  kind: z.enum([
    'document',
    'file',
    'commit',
    'build',
    'test_result',
    'review',
    'interface_capture',
    'deployment',
    'external',
    'other',
  ]),
  label: text(1, 280).nullable(),
  uri: text(1, 2048).nullable(),
  media_type: text(1, 128).nullable(),
  digest: z
    .string()
    .regex(/^sha256:[a-f0-9]{64}$/, 'digest must be a lowercase sha256 value')
    .nullable(),
});
export type ArtifactRef = z.output<typeof ArtifactRef>;

/** Equal for two references to the same saved version. */
export function savedVersionKey(ref: ArtifactRef): string {
  return `${ref.artifact_id}:${ref.version_id}`;
}
