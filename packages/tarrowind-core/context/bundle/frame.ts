/*
 * Prepares the task label, feature lines and footer lines of a rendered context from the payload,
 * the task and the compact switch, so that one frame can serve several renderings.
 */
import type { ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { renderFeatureContext } from './blocks/features.ts';
import { bundleTaskLabel } from './blocks/text-helpers.ts';

/** What stays the same while the documents of a payload come and go, and is therefore worked out once. */
export interface Frame {
  taskLabel: string;
  compact: boolean;
  /**
   * Empty when the bundle has no feature context, so it can be spread as it is.
   */
  featureBlock: string[];
  footer: string[];
}

export function frameFor(payload: ResolvePayload, task: string, compact: boolean): Frame {
  const features = payload.bundle.feature_context;
  return {
    taskLabel: bundleTaskLabel(task),
    compact,
    featureBlock: features ? renderFeatureContext(features) : [],
    footer: footer(payload, compact),
  };
}

/**
 * A null and an empty audit_id both print the failure text, and the replay and explain hints need
 * an id to name.
 */
function footer({ resolved_at, audit_id }: ResolvePayload, compact: boolean): string[] {
  return [
    `# resolved_at: ${resolved_at}`,
    `# audit_id: ${audit_id || '(audit-log write failed — bundle is still valid)'}`,
    ...(audit_id && !compact
      ? [`# replay with: vextal audit replay ${audit_id}`, `# explain with: vextal audit explain ${audit_id}`]
      : []),
  ];
}
