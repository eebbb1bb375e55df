import { join } from 'node:path';
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { FolderPicture } from '@tarrowind/shared/testing/folder-picture.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect } from 'vitest';
import { pictureOfHome } from './home-picture.ts';
import { carryOutQuickly, type QuickScene, settleQuickly } from './quick-manager.ts';

export interface CrashProof extends Pick<QuickScene, 'hostId' | 'program'> {
  action: IntegrationAction;
  /** What is published. Each file more costs dearly. */
  release: { version: string; files: FolderContents };
  prepare(home: string): unknown;
  pairStride?: number;
  /** For a change that may come to rest halfway: whether this is such a place. */
  alsoAllowed?(picture: FolderPicture, ends: { before: FolderPicture; after: FolderPicture }): boolean;
}

export function layOutRelease({ version, files }: CrashProof['release']): QuickScene['release'] {
  const pluginDirectory = join(temporaryFolder(), 'plugin');
  writeFiles(pluginDirectory, files);
  return { version, pluginDirectory };
}

/**
 * Kills a plan of the real manager at every effect, and the next start's inspection too. Each time the home must be
 * the old one or the new, the agent free of errors, and a fresh plan must lead to the new. Gives the pictures that it
 * saw, the new one first. Its test needs `CRASH_TEST_TIMEOUT`.
 */
export async function proveCrashSafe(proof: CrashProof): Promise<FolderPicture[]> {
  const { hostId, program, action, prepare, alsoAllowed } = proof;
  const scene = { hostId, program, release: layOutRelease(proof.release) };
  const work = () => carryOutQuickly(scene, action);
  const pictures = await crashAtEveryEffect({
    prepare,
    work,
    recover: () => settleQuickly(scene),
    outcome: pictureOfHome,
    ...(alsoAllowed && { alsoAllowed }),
    retry: work,
    samplePairs: true,
    pairStride: proof.pairStride ?? 1,
    program: [join(import.meta.dirname, 'quick-manager.ts'), JSON.stringify({ scene, action })],
  });
  expect(pictures.length).toBeGreaterThan(1);
  return pictures as FolderPicture[];
}
