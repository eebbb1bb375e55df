/** A shell for the setup page that keeps its progress and its agents in memory. */
import type {
  IntegrationHostId,
  IntegrationInspection,
  IntegrationPlanPreview,
  IntegrationRuntime,
} from '@tarrowind/shared/app-records/integrations.ts';
import type { CatalogAccount } from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import type { SetupAction, SetupProgress } from '../../bridge/records/setup.ts';
import type { PageAnswers } from '../../testing/show-page.ts';

/**
 * Only the fields that differ from an undetected agent need naming; `inspections` fills in the
 * rest.
 */
type Findings = Partial<Record<IntegrationHostId, Partial<IntegrationInspection>>>;

export interface World {
  progress?: Partial<SetupProgress>;
  /** An agent that is not named is not on the computer. */
  agents?: Findings;
}

export const DETECTED = { detected: true };
export const INSTALLED = { detected: true, vextalInstalled: true, vextalVersion: '1.4.2', vextalEnabled: true };

export function fakeShell(world: World = {}): Required<PageAnswers<'setup'>> {
  // Copied, because applying a plan or choosing a program writes into it, and the world that a
  // test passed in must stay as it was.
  const findings = { ...world.agents };
  const unstarted = { version: 1, step: 'agents', projectDeferred: false, linkedRoot: null } as const;
  // The world's progress comes last and so overrides the defaults: `{ step: 'review' }` changes
  // the step and keeps an empty list of deferred hosts.
  let progress: SetupProgress = { ...unstarted, deferredHosts: [], ...world.progress };
  const plans: IntegrationPlanPreview[] = [];
  return {
    ready() {},
    reviewAccount() {},
    finishSetup() {},
    getSetupProgress: () => progress,
    updateSetupProgress(action) {
      // A new object takes the place of the old one, so progress that was handed out earlier does
      // not change afterwards.
      progress = { ...progress, ...changesBy(action, progress) };
      return progress;
    },
    getAccountStatus: () => ({
      state: 'ok',
      accountReady: true,
      error: null,
      identity: { ready: true, email: 'ada@example.com', accountName: 'Personal' },
    }),
    getIntegrations: () => inspections(findings),
    // Without evidence no agent gets a runtime. A test that needs one replaces this answer with
    // entries from `evidenceOf`.
    getIntegrationRuntime: () => [],
    planIntegration(hostId, action) {
      // Plans are never removed from the list, so ids do not repeat: the first is plan-1, the next
      // plan-2, even if the first was discarded.
      const plan = planOf(`plan-${plans.length + 1}`, { hostId, action });
      plans.push(plan);
      return plan;
    },
    applyIntegration(planId) {
      // An id that was never planned finds nothing, and taking it apart throws.
      const { hostId, action } = plans.find(({ id }) => id === planId)!;
      // Replaces all earlier findings for this host. The installer inspects again right after
      // applying, and that inspection must show the plugin.
      findings[hostId] = INSTALLED;
      return { planId, hostId, action, ok: true, status: 'succeeded', stepResults: [] };
    },
    discardIntegration: () => ({ ok: true }),
    chooseIntegrationLocation(hostId) {
      // The program is now there but the plugin is not, so the refresh that follows the choice
      // finds an agent that can be connected.
      findings[hostId] = DETECTED;
      return { canceled: false, executable: `/opt/${hostId}`, statuses: inspections(findings) };
    },
    openAgentInstall: () => ({ ok: true }),
    repairRuntime: () => ({ state: 'ready', executable: '/runtimes/node', version: '24.0.0' }),
    // The accounts have one, two and no projects, which covers a single choice, a real choice and
    // an empty list.
    getProjectCatalog: () => ({
      defaultAccountId: 'personal',
      accounts: [accountOf('Personal', 'Notes'), accountOf('Acme', 'Portal', 'Billing'), accountOf('Empty')],
      workspaces: [],
    }),
    chooseWorkspace: () => '/home/ada/portal-worktree',
    // The root differs from the chosen folder on purpose of the contract: picking
    // /home/ada/portal-worktree must leave /home/ada/portal in the draft.
    getProjectTargets: () => ({ root: '/home/ada/portal', projects: [] }),
    createSetupProject: (_account, name) => ({ id: 'created', name }),
    linkProject: (root) => ({ root }) as WorkspaceRecord,
  };
}

export function planOf(id: string, facts: Partial<IntegrationPlanPreview> = {}): IntegrationPlanPreview {
  const steps = [{ executable: 'agent', args: ['add'], description: 'The installer’s own words' }];
  const ready = { status: 'ready', steps, restartRequired: true, targetVersion: '1.4.2' } as const;
  // Facts are spread last and can override anything. Keep `id` and `planId` equal, since the
  // installer sends `planId` while the fake looks a plan up by `id`.
  return { id, planId: id, hostId: 'codex', action: 'install', ...ready, ...facts };
}

/**
 * The version defaults to that of `INSTALLED`, so the inventory accepts the evidence for such an
 * agent. Pass another version to have it ignored.
 */
export function evidenceOf(
  hostId: IntegrationHostId,
  state: IntegrationRuntime['runtime']['state'],
  vextalVersion = INSTALLED.vextalVersion,
): IntegrationRuntime {
  const seen = { connected_versions: [], hook_versions: [], observed_instances: 1, last_observed_at: null };
  return { hostId, vextalVersion, runtime: { state, ...seen } };
}

/** Ids are the names in lower case. */
export function accountOf(name: string, ...projectNames: string[]): CatalogAccount {
  // `accountOf('Acme', 'Portal')` gives the account id acme with one project whose id is portal.
  const named = (text: string) => ({ id: text.toLowerCase(), name: text });
  const projects = projectNames.map((text) => ({ ...named(text), kind: 'code', githubRepos: [], sources: [] }));
  return { ...named(name), kind: 'team', feryl: false, projects };
}

export function inspections(findings: Findings): IntegrationInspection[] {
  // There is one entry for each known agent, in the order of `codingAgentIds`, whether or not the
  // world names it. Its findings come last and override the defaults.
  return codingAgentIds.map((hostId) => ({
    hostId,
    displayName: hostId,
    executable: hostId,
    detected: false,
    cliAvailable: false,
    authentication: 'unknown',
    hostVersion: null,
    vextalInstalled: false,
    vextalVersion: null,
    vextalEnabled: null,
    marketplaceConfigured: null,
    marketplaceSource: null,
    ...findings[hostId],
  }));
}

/**
 * Returns only the fields that the action changes; the caller lays them over the current progress.
 */
function changesBy(request: SetupAction, { deferredHosts }: SetupProgress): Partial<SetupProgress> {
  switch (request.action) {
    case 'defer-host':
      return { deferredHosts: [...deferredHosts, request.host] };
    case 'include-host':
      // Drops every copy of the host, so one that was deferred twice is back after a single
      // include.
      return { deferredHosts: deferredHosts.filter((host) => host !== request.host) };
    case 'project-linked':
      return { step: 'review', projectDeferred: false, linkedRoot: request.root };
    case 'defer-project':
      return { step: 'review', projectDeferred: true, linkedRoot: null };
    case 'agents-done':
    case 'back-projects':
      // `projectDeferred` keeps its value here; linking or deferring a project is what sets it.
      return { step: 'projects' };
    case 'start':
      return { step: 'agents' };
    case 'restart':
      return { step: 'welcome' };
    case 'complete':
      return { step: 'complete' };
  }
}
