/** The preview of an install, update or repair. It is given only where our plugin will be the one owner. */
import type { IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures, pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { because } from '../../../failures.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { issueBlockedPlan } from '../../../plans/blocked-plan.ts';
import { hasExactSteps } from '../../../plans/plan.ts';
import { type IssuedPlan, issuePlan } from '../../../plans/prepared-plan.ts';
import type { ReleaseSource } from '../../../releases/release-source.ts';
import { compareVersions, isStrictVersion } from '../../../versions.ts';
import { managedCursorPluginPath } from '../../managed-roots.ts';
import { cursorTreeMatches } from '../../prepared-tree.ts';
import { applyCursorRelease } from '../apply/release.ts';
import { copyStep, legacySteps } from '../apply/steps.ts';
import type { PreparedChange } from '../apply/within-transaction.ts';
import { captureCursorLegacySnapshot } from '../legacy/current-state.ts';
import {
  assertCursorInstalledGuard,
  type CursorInstalledGuard,
  type CursorInstalledPlugin,
  guardInstalledPlugin,
  readCursorInstalledPlugin,
} from '../owners/installed-plugin.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import {
  type CompatibilityState,
  cursorOwnershipBlockedReason,
  readCursorMarketplaceInventory,
} from '../owners/marketplace-cache.ts';
import { refuseAsCurrent, refuseDowngrade, targetOf, withArtifact } from './with-artifact.ts';

/**
 * Uninstall is not among the verbs, so the type keeps it out of this planner; choosePlan has
 * returned before it could get here.
 */
interface ReleaseRequest {
  action: keyof typeof VERBS;
  maintenance: boolean;
}

const VERBS = { install: 'Install', update: 'Update', repair: 'Repair' };

const told = agentFailures.cursor;
/**
 * Looked up in three ways: conflict and marketplace by ownership mode, install, update and repair
 * by action, and the others by name. The first two groups must keep the spelling of those values.
 */
const REFUSALS = {
  conflict: new Failure(
    told.otherCopy,
    'Cursor reports competing Vextal ownership evidence. Tarrowind cannot prove a safe single owner, so it will not install, update, archive, or remove its managed local plugin.',
  ),
  marketplace: new Failure(
    told.otherCopy,
    'Cursor has existing Vextal ownership evidence. Tarrowind cannot prove a safe handoff, so it will not create or replace a native local owner.',
  ),
  appeared: new Failure(
    told.otherCopy,
    'Cursor ownership evidence appeared while Tarrowind prepared the plan. Existing files were left unchanged.',
  ),
  unattended: new Failure(
    told.updateFirst,
    'Periodic maintenance will not migrate the exact legacy Cursor VSIX. Open Tarrowind to review and approve the migration.',
  ),
  unapproved: new Failure(told.updateFirst, 'Review the legacy integration migration in Tarrowind first.'),
  install: new Failure(
    told.alreadyInstalled,
    'A Tarrowind-managed Cursor plugin appeared after inventory. Install will not replace an existing owner; Tarrowind left it unchanged.',
  ),
  update: new Failure(
    told.notInstalled,
    'Update only maintains an existing Tarrowind-managed native Cursor plugin. The installed owner is no longer present, so Tarrowind will not turn an update into an install.',
  ),
  repair: new Failure(
    told.notInstalled,
    'Repair is available only for an existing Tarrowind-managed native Cursor plugin.',
  ),
};

const RESTART_WHEN_CONVENIENT =
  'Tarrowind will not restart or reload Cursor automatically. Finish your current work, then restart Cursor when convenient to activate the updated Vextal integration.';

/** Cursor runs, or may run, a copy of its own. */
function importInTheWay(state: Exclude<CompatibilityState, 'absent'>): Failure {
  return new Failure(told.otherCopy, cursorOwnershipBlockedReason(state));
}

/**
 * Shared with choosePlan, which applies it to the last inspection, while captureState applies it
 * to a fresh reading. The import is judged before the mode, so its more specific reason wins when
 * both point to another copy.
 */
export function findOtherOwner({ legacyCompatibilityState: state, mode }: CursorInstalledPlugin): Failure | undefined {
  if (state !== 'absent') return importInTheWay(state);
  return mode === 'managed-local' ? undefined : REFUSALS[mode];
}

export async function prepareCursorReleasePlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  request: ReleaseRequest,
): Promise<IssuedPlan> {
  const { action } = request;
  try {
    // Ownership is settled before a release is requested. Whatever throws on the way, such as an
    // unreadable mcp.json, ends in the catch as a blocked plan.
    const state = await captureState(session, request);
    if (state instanceof Failure) return issueBlockedPlan('cursor', action, state);
    return await withArtifact(releases, (artifact) => decide(session, request, { ...state, artifact }));
  } catch (error) {
    const refusal = because('Tarrowind could not safely prepare the Cursor migration', error);
    return issueBlockedPlan('cursor', action, refusal, null);
  }
}

/** A failure is the reason to refuse. */
async function captureState(
  session: IntegrationSession,
  { action, maintenance }: ReleaseRequest,
): Promise<Omit<PreparedChange, 'artifact'> | Failure> {
  const { home } = session;
  const hasExtension = (await queryCursorLegacyVsixIdentity(session)) !== null;
  // Comes first because no later finding could make this migration acceptable without a user.
  if (maintenance && hasExtension) return REFUSALS.unattended;
  const installed = await readCursorInstalledPlugin(home);
  // chooseGuard runs only if there is no other owner. Its result is either the state that must
  // still hold when the plan is applied or a reason to refuse.
  const guard = findOtherOwner(installed) ?? (await chooseGuard(home, action, installed, hasExtension));
  if (guard instanceof Failure) return guard;

  // Ownership is read a second time, since another copy may have turned up while the guard was
  // being made. From here on, evidence of one is a refusal even though the first reading found
  // none.
  const { native, legacyCompatibilityState } = await readCursorMarketplaceInventory(home);
  if (legacyCompatibilityState !== 'absent') return importInTheWay(legacyCompatibilityState);
  if (native) return REFUSALS.appeared;
  await assertCursorInstalledGuard(home, guard);
  const snapshot = await captureCursorLegacySnapshot(session, 'everything');
  // The extension was queried at the start and is captured again in the snapshot. If only one of
  // the two found it, the steps would rest on a state that has already changed.
  return hasExtension === (snapshot.legacyVsixIdentity !== null) ? { guard, snapshot } : REFUSALS.appeared;
}

async function chooseGuard(
  home: string,
  action: ReleaseRequest['action'],
  { plugin: { version }, localManaged }: CursorInstalledPlugin,
  hasExtension: boolean,
): Promise<CursorInstalledGuard | Failure> {
  // With no plugin of ours, an install always passes and an update passes only beside the
  // extension. A repair, or an update with nothing to migrate, gets the refusal under its own
  // name.
  if (!localManaged) {
    // To the user, the move from the extension to the plugin is an update.
    return action === 'install' || (action === 'update' && hasExtension) ? { state: 'missing' } : REFUSALS[action];
  }
  if (action === 'install') return REFUSALS.install;
  // A strict version is required because decide compares it with the release. Something like
  // latest is refused with the folder to look at.
  if (isStrictVersion(version)) return guardInstalledPlugin(home, version);
  const reason =
    'The Tarrowind-managed Cursor plugin has no safe semantic version, so Tarrowind will not replace it automatically.';
  return new Failure(told.blocked, reason, { path: managedCursorPluginPath(home) });
}

/**
 * Against release 1.0.0, an installed 1.1.0 is refused as a downgrade. An installed 0.9.0 is
 * offered an update, but a repair is pointed to Update. At 1.0.0 a repair is offered even if the
 * files are intact, whereas an update needs a reason.
 */
async function decide(session: IntegrationSession, request: ReleaseRequest, change: PreparedChange) {
  const { action, maintenance } = request;
  const { artifact, guard, snapshot } = change;
  // There is no version to compare, so this has to be handled before the line that reads one from
  // the guard.
  if (guard.state === 'missing') return offer(session, request, change);
  const order = compareVersions(artifact.version, guard.version);
  if (order < 0) return refuseDowngrade(action, guard.version, artifact.version);
  if (order > 0 && action === 'repair') {
    const reason = `The signed catalog has Vextal ${artifact.version}, while Cursor has ${guard.version}. Use Update rather than Repair.`;
    return issueBlockedPlan('cursor', action, new Failure(pluginFailures.updateInstead, reason));
  }
  if (order > 0 || action === 'repair') return offer(session, request, change);
  // Only an update to an equal version gets here. Edited files make it worthwhile, and the false
  // flag tells callers that the equal version is no proof of a matching plugin.
  if (!(await cursorTreeMatches(managedCursorPluginPath(session.home), artifact.files))) {
    return offer(session, request, change, { installedArtifactMatchesTarget: false });
  }
  // With the plugin intact, leftover wiring is reason enough for a user's update but not for
  // maintenance, which would otherwise be refused for it again on each run.
  return !maintenance && legacySteps(snapshot).length > 0 ? offer(session, request, change) : refuseAsCurrent(artifact);
}

function offer(
  session: IntegrationSession,
  { action, maintenance }: ReleaseRequest,
  change: PreparedChange,
  findings?: Pick<IntegrationPlan, 'installedArtifactMatchesTarget'>,
): IssuedPlan {
  const { artifact, snapshot } = change;
  // The user's own files and folders in Cursor are only ever changed by a plan that they have seen.
  const migratesWiring = snapshot.directories.length > 0 || snapshot.files.some(({ role }) => role === 'global');
  // This catches wiring that outlived the extension, which the check for a registered extension at
  // the start lets through.
  if (maintenance && migratesWiring) return issueBlockedPlan('cursor', action, REFUSALS.unapproved);
  const program = session.programs.get('cursor');
  const description = `${VERBS[action]} verified native Vextal ${artifact.version} in Cursor's local plugin directory`;
  // The copy goes first, so the verified plugin is in place before legacy parts are taken away.
  const steps = [copyStep(session.home, description), ...legacySteps(snapshot, program?.executable)];
  const restartRequired = artifact.restart !== 'none';
  // Remembers the program found at preview and asks again when the plan is applied. If none was
  // found, the answer is false.
  const runsAsPreviewed = () => program !== undefined && session.stillRunsAs('cursor', program);
  return issuePlan(
    {
      hostId: 'cursor',
      action,
      status: 'ready',
      steps,
      restartRequired,
      ...(restartRequired && { activationInstruction: RESTART_WHEN_CONVENIENT }),
      ...targetOf(artifact),
      ...findings,
    },
    {
      // The program matters only if an extension has to be removed, as that step runs Cursor. A
      // plan that just copies files stays valid when the executable changes.
      matchesAllowlist: (plan) => hasExactSteps(plan, steps) && (!snapshot.legacyVsixIdentity || runsAsPreviewed()),
      // Hands over the guard and snapshot of the preview, so a plugin exchanged in the meantime
      // can be recognised and refused.
      apply: (plan) => applyCursorRelease(session, plan, change),
      discard: () => artifact.cleanup().catch(() => {}),
    },
  );
}
