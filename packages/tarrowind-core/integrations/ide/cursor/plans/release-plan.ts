/** The preview of an install, update or repair. It is given only where our plugin will be the one owner. */
import type { IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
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
import { cursorOwnershipBlockedReason, readCursorMarketplaceInventory } from '../owners/marketplace-cache.ts';
import { refuseAsCurrent, refuseDowngrade, targetOf, withArtifact } from './with-artifact.ts';

interface ReleaseRequest {
  action: keyof typeof VERBS;
  maintenance: boolean;
}

const VERBS = { install: 'Install', update: 'Update', repair: 'Repair' };

const REFUSALS = {
  conflict:
    'Cursor reports competing Vextal ownership evidence. Tarrowind cannot prove a safe single owner, so it will not install, update, archive, or remove its managed local plugin.',
  marketplace:
    'Cursor has existing Vextal ownership evidence. Tarrowind cannot prove a safe handoff, so it will not create or replace a native local owner.',
  appeared: 'Cursor ownership evidence appeared while Tarrowind prepared the plan. Existing files were left unchanged.',
  unattended:
    'Periodic maintenance will not migrate the exact legacy Cursor VSIX. Open Tarrowind to review and approve the migration.',
  unapproved: 'Review the legacy integration migration in Tarrowind first.',
  unversioned:
    'The Tarrowind-managed Cursor plugin has no safe semantic version, so Tarrowind will not replace it automatically.',
  install:
    'A Tarrowind-managed Cursor plugin appeared after inventory. Install will not replace an existing owner; Tarrowind left it unchanged.',
  update:
    'Update only maintains an existing Tarrowind-managed native Cursor plugin. The installed owner is no longer present, so Tarrowind will not turn an update into an install.',
  repair: 'Repair is available only for an existing Tarrowind-managed native Cursor plugin.',
};

const RESTART_WHEN_CONVENIENT =
  'Tarrowind will not restart or reload Cursor automatically. Finish your current work, then restart Cursor when convenient to activate the updated Vextal integration.';

export function otherOwnerReason({ legacyCompatibilityState: state, mode }: CursorInstalledPlugin): string | undefined {
  if (state !== 'absent') return cursorOwnershipBlockedReason(state);
  return mode === 'managed-local' ? undefined : REFUSALS[mode];
}

export async function prepareCursorReleasePlan(
  session: IntegrationSession,
  releases: ReleaseSource,
  request: ReleaseRequest,
): Promise<IssuedPlan> {
  const { action } = request;
  try {
    const state = await captureState(session, request);
    if (typeof state === 'string') return issueBlockedPlan('cursor', action, state);
    return await withArtifact(releases, (artifact) => decide(session, request, { ...state, artifact }));
  } catch (error) {
    const reason = `Tarrowind could not safely prepare the Cursor migration: ${errorMessage(error)}`;
    return issueBlockedPlan('cursor', action, reason, null);
  }
}

/** A text is the reason to refuse. */
async function captureState(
  session: IntegrationSession,
  { action, maintenance }: ReleaseRequest,
): Promise<Omit<PreparedChange, 'artifact'> | string> {
  const { home } = session;
  const hasExtension = (await queryCursorLegacyVsixIdentity(session)) !== null;
  if (maintenance && hasExtension) return REFUSALS.unattended;
  const installed = await readCursorInstalledPlugin(home);
  const guard = otherOwnerReason(installed) ?? (await chooseGuard(home, action, installed, hasExtension));
  if (typeof guard === 'string') return guard;

  const { native, legacyCompatibilityState } = await readCursorMarketplaceInventory(home);
  if (legacyCompatibilityState !== 'absent') return cursorOwnershipBlockedReason(legacyCompatibilityState);
  if (native) return REFUSALS.appeared;
  await assertCursorInstalledGuard(home, guard);
  const snapshot = await captureCursorLegacySnapshot(session, 'everything');
  return hasExtension === (snapshot.legacyVsixIdentity !== null) ? { guard, snapshot } : REFUSALS.appeared;
}

async function chooseGuard(
  home: string,
  action: ReleaseRequest['action'],
  { plugin: { version }, localManaged }: CursorInstalledPlugin,
  hasExtension: boolean,
): Promise<CursorInstalledGuard | string> {
  if (!localManaged) {
    // To the user, the move from the extension to the plugin is an update.
    return action === 'install' || (action === 'update' && hasExtension) ? { state: 'missing' } : REFUSALS[action];
  }
  if (action === 'install') return REFUSALS.install;
  return isStrictVersion(version) ? guardInstalledPlugin(home, version) : REFUSALS.unversioned;
}

async function decide(session: IntegrationSession, request: ReleaseRequest, change: PreparedChange) {
  const { action, maintenance } = request;
  const { artifact, guard, snapshot } = change;
  if (guard.state === 'missing') return offer(session, request, change);
  const order = compareVersions(artifact.version, guard.version);
  if (order < 0) return refuseDowngrade(action, guard.version, artifact.version);
  if (order > 0 && action === 'repair') {
    const reason = `The signed catalog has Vextal ${artifact.version}, while Cursor has ${guard.version}. Use Update rather than Repair.`;
    return issueBlockedPlan('cursor', action, reason);
  }
  if (order > 0 || action === 'repair') return offer(session, request, change);
  if (!(await cursorTreeMatches(managedCursorPluginPath(session.home), artifact.files))) {
    return offer(session, request, change, { installedArtifactMatchesTarget: false });
  }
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
  if (maintenance && migratesWiring) return issueBlockedPlan('cursor', action, REFUSALS.unapproved);
  const program = session.programs.get('cursor');
  const description = `${VERBS[action]} verified native Vextal ${artifact.version} in Cursor's local plugin directory`;
  const steps = [copyStep(session.home, description), ...legacySteps(snapshot, program?.executable)];
  const restartRequired = artifact.restart !== 'none';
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
      matchesAllowlist: (plan) => hasExactSteps(plan, steps) && (!snapshot.legacyVsixIdentity || runsAsPreviewed()),
      apply: (plan) => applyCursorRelease(session, plan, change),
      discard: () => artifact.cleanup().catch(() => {}),
    },
  );
}
