/** What the plans that download the plugin have in common. */
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { cursorTreeFingerprint } from '../../../files/tree-fingerprint.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { type IssuedPlan, issuePlan } from '../../../plans/prepared-plan.ts';
import type { PreparedArtifact } from '../../../releases/prepare-artifact.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { validateCursorArtifact } from '../../prepared-tree.ts';

/** Downloads the plugin for `decide`. Its files are deleted again unless a ready plan comes of it, which then owns them. */
export async function withArtifact(
  releases: ReleaseSource,
  decide: (artifact: PreparedArtifact) => Promise<IssuedPlan>,
): Promise<IssuedPlan> {
  // Stands outside the `try` because a failed download leaves no artifact to clean up.
  const artifact = await releases.ideArtifact('cursor');
  // Stays undefined when the validation or `decide` throws, and the `finally` block then deletes
  // the files as it does for a blocked plan.
  let issued: IssuedPlan | undefined;
  try {
    validateCursorArtifact(artifact);
    issued = await decide(artifact);
    return issued;
  } finally {
    // A cleanup error is swallowed, since throwing from `finally` would replace the plan or the
    // error already on its way out.
    if (!issued?.prepared) await artifact.cleanup().catch(() => {});
  }
}

/** By these the automatic updates later know the installed files without a download. */
export function targetOf(artifact: PreparedArtifact) {
  return {
    targetVersion: artifact.version,
    verifiedTargetArtifactSha256: artifact.sha256,
    verifiedTargetTreeFingerprint: cursorTreeFingerprint(artifact.files),
  };
}

/**
 * Uses `issuePlan` directly because this refusal also carries the target fields. It passes no work
 * to apply, so there is nothing for the plan to keep the download for.
 */
export function refuseAsCurrent(artifact: PreparedArtifact): IssuedPlan {
  return issuePlan({
    hostId: 'cursor',
    action: 'update',
    status: 'blocked',
    steps: [],
    restartRequired: false,
    ...targetOf(artifact),
    installedArtifactMatchesTarget: true,
    blockedReason: `Vextal ${artifact.version} is already installed in Cursor and exactly matches the signed catalog artifact. No update is needed.`,
  });
}

/**
 * Compares nothing itself: the caller must already have found `installed` to be newer than
 * `published`. Every action other than 'repair' gets the wording for an update.
 */
export function refuseDowngrade(action: IntegrationAction, installed: string, published: string): IssuedPlan {
  const reason =
    action === 'repair'
      ? `Cursor has Vextal ${installed}, newer than signed catalog version ${published}. Repair refused to downgrade it.`
      : `Cursor already has Tarrowind-managed Vextal ${installed}, which is newer than the signed catalog version ${published}. Update refused to downgrade it.`;
  return issueBlockedPlan('cursor', action, new Failure(agentFailures.cursor.newerInstalled, reason));
}
