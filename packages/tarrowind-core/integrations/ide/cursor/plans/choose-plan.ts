/*
 * Chooses which kind of plan answers a request to install, update, repair or uninstall the Cursor
 * plugin, or issues a blocked plan with the reason. Interrupted work is settled before anything
 * else, because later steps read the same folders. Uninstalls and updates over a confirmed import
 * then go to their own planners, and the rest passes the owner and prerequisite checks to the
 * release planner. A plan refused because of another copy finally gets the path of that copy,
 * where one can be found.
 */
import type { IntegrationAction } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { because } from '../../../failures.ts';
import { pathOf } from '../../../files/path-failure.ts';
import { tellingWhatHoldsUp } from '../../../hosts/attention-path.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import type { IssuedPlan } from '../../../plans/prepared-plan.ts';
import { refuseWithoutPrerequisite } from '../../../plans/prerequisites.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { findOtherCopy } from '../owners/marketplace-cache.ts';
import type { CursorOwnership } from '../ownership-fields.ts';
import { settleCursor } from '../settle-all.ts';
import { recoverCursorUninstallTransaction } from '../uninstall/recover.ts';
import { prepareCursorBackendOverlayPlan } from './overlay-plan.ts';
import { findOtherOwner, prepareCursorReleasePlan } from './release-plan.ts';
import { prepareCursorUninstallPlan } from './uninstall-plan.ts';

const NOT_DETECTED = new Failure(
  agentFailures.cursor.notFound,
  'Cursor has not been detected by the current inventory. Refresh integrations before preparing an install.',
);

interface PlanRequest {
  action: IntegrationAction;
  maintenance: boolean;
}

/** `seen` is what the last inspection found. Each kind of plan looks again before it relies on any of it. */
export async function prepareCursorPlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  request: PlanRequest,
  seen: CursorOwnership | undefined,
): Promise<IssuedPlan> {
  const issued = await choosePlan(session, releases, request, seen);
  // The comparison is by sentence, so a Failure built with otherCopy in any planner gets the path,
  // while other refusals keep what they carry.
  if (issued.plan.sentence !== agentFailures.cursor.otherCopy) return issued;
  // Cursor itself may not show what is left in its folders of a copy.
  const attentionPath = await findOtherCopy(session.home).catch(pathOf);
  return { plan: { ...issued.plan, ...(attentionPath && { attentionPath }) } };
}

async function choosePlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  { action, maintenance }: PlanRequest,
  seen: CursorOwnership | undefined,
): Promise<IssuedPlan> {
  // This precedes the check for Cursor itself, so an interrupted uninstall is recovered even when
  // the inventory no longer lists the program.
  const unsettled = await findUnsettledWork(session);
  if (unsettled) return issueBlockedPlan('cursor', action, unsettled);
  if (!session.programs.has('cursor')) return issueBlockedPlan('cursor', action, NOT_DETECTED, null);
  if (action === 'uninstall') return prepareCursorUninstallPlan(session, releases);
  // Has to come before findOtherOwner, which refuses any state but absent and would block this
  // update. An install in the same situation does fall through to that refusal.
  if (action === 'update' && seen?.backend && seen.legacyCompatibilityState !== 'absent') {
    return prepareCursorBackendOverlayPlan(session, releases);
  }
  // With no earlier inspection there is nothing to refuse on yet; the release planner reads the
  // owners itself.
  const otherOwner = seen && findOtherOwner(seen);
  if (otherOwner) return issueBlockedPlan('cursor', action, otherOwner);
  const refusal = await refuseWithoutPrerequisite(session, 'cursor', action);
  return refusal ?? prepareCursorReleasePlan(session, releases, { action, maintenance });
}

async function findUnsettledWork(session: IntegrationSession): Promise<Failure | undefined> {
  // Names the stage in progress and is changed between the two, so the single catch reports the
  // one that failed.
  let what = 'Tarrowind could not safely recover an interrupted Cursor uninstall';
  try {
    await recoverCursorUninstallTransaction(session.home).catch(tellingWhatHoldsUp('cursor', session.home));
    what = 'Interrupted Cursor migration needs attention';
    await settleCursor(session);
    return undefined;
  } catch (error) {
    return because(what, error);
  }
}
