/**
 * The requests of what this version does not have yet. Each stands behind its gate and its checks, and is then refused
 * with a sentence that says so. A feature that arrives takes its line out of `answerUnavailable`, and its function too.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { agent, agentPreview } from '../../windows/bridge/areas/agent.ts';
import { appUpdates, removal } from '../../windows/bridge/areas/app.ts';
import { devices } from '../../windows/bridge/areas/devices.ts';
import { integrations, pluginAutoUpdates } from '../../windows/bridge/areas/integrations.ts';
import { memorySync } from '../../windows/bridge/areas/memory.ts';
import { phoneAccess } from '../../windows/bridge/areas/projects.ts';
import type { Member } from '../../windows/bridge/define.ts';
import {
  optional,
  requireAutoUpdateHost,
  requireCodingCli,
  requireIntegrationAction,
  requireIntegrationHost,
  requireIntegrationPlanId,
  requireOnOff,
  requireUninstallPlanId,
  requireWorkspaceRoot,
} from '../gate/argument-checks.ts';
import { type Handler, type Route, routes } from '../gate/handler.ts';
import type { Shell } from '../shell.ts';

type Door = Pick<Handler, 'from' | 'changes'>;

const MANAGER: Door = { from: 'manager' };
const MANAGER_CHANGE: Door = { from: 'manager', changes: true };
const SHARED: Door = { from: 'setupOrManager' };
const SHARED_CHANGE: Door = { from: 'setupOrManager', changes: true };

export function answerUnavailable(shell: Shell): Route[] {
  return [
    ...withoutPlugins(shell, notYet('Agent plugins')),
    ...withoutPluginUpdates(notYet('Plugin updates')),
    ...withoutAppUpdates(refusal('Tarrowind updates are not initialized.')),
    ...withoutRemoval(refusal('Tarrowind uninstall is not initialized.')),
    ...withoutPhoneAccess(notYet('Phone access settings')),
    ...withoutMemorySync(notYet('Synced notes, plans and skills')),
    ...withoutPanel(agentPreview, notYet('Local agents')),
    ...withoutPanel(agent, notYet('Local agents')),
    ...withoutPanel(devices, notYet('Paired devices')),
  ];
}

/** No agent is looked for yet, so none is found, and setup passes the agents' step. */
export async function inspectIntegrationsLocal(): Promise<IntegrationInspection[]> {
  return [];
}

type Refuse = (door: Door, takes?: number, check?: (...args: unknown[]) => void) => Handler<never>;

function refusal(sentence: string): Refuse {
  return (door, takes = 0, check) => ({
    ...door,
    takes,
    run(args) {
      check?.(...args);
      throw new Error(sentence);
    },
  });
}

function notYet(things: string): Refuse {
  return refusal(`${things} are not available in this version of Tarrowind.`);
}

function withoutPlugins({ slots }: Shell, refuse: Refuse): Route[] {
  const { openAgentInstall, repairRuntime, ...plugins } = integrations;
  return routes(plugins, {
    getIntegrations: { ...SHARED, run: inspectIntegrationsLocal },
    getIntegrationRuntime: { ...SHARED, run: () => [] },
    enrichIntegrations: { ...MANAGER, run: () => null },
    chooseIntegrationLocation: refuse(SHARED_CHANGE, 1, requireIntegrationHost),
    clearIntegrationLocation: refuse(MANAGER_CHANGE, 1, requireIntegrationHost),
    chooseTaskCliLocation: refuse(MANAGER_CHANGE, 1, requireCodingCli),
    planIntegration: refuse(SHARED_CHANGE, 2, (host, action) => {
      requireIntegrationHost(host);
      if (requireIntegrationAction(action) === 'uninstall' && slots.main?.surface === 'setup') {
        throw new Error('Removal is only available in the manager.');
      }
    }),
    applyIntegration: refuse(SHARED_CHANGE, 1, requireIntegrationPlanId),
    discardIntegration: refuse(SHARED, 1, requireIntegrationPlanId),
  });
}

function withoutPluginUpdates(refuse: Refuse): Route[] {
  return routes(pluginAutoUpdates, {
    getAutoUpdateState: refuse(MANAGER),
    setAutoUpdate: refuse(MANAGER_CHANGE, 2, (host, enabled) => {
      requireAutoUpdateHost(host);
      requireOnOff(enabled, 'Invalid auto-update setting.');
    }),
    checkAutoUpdates: refuse(MANAGER_CHANGE, 1, optional(requireAutoUpdateHost)),
  });
}

function withoutAppUpdates(refuse: Refuse): Route[] {
  return routes(appUpdates, {
    getAppUpdateState: refuse(MANAGER),
    checkForAppUpdate: refuse(MANAGER_CHANGE),
    setAppAutoDownload: refuse(MANAGER_CHANGE, 1, (enabled) => requireOnOff(enabled, 'Invalid app update setting.')),
    downloadAppUpdate: refuse(MANAGER_CHANGE),
    restartAndInstallAppUpdate: refuse(MANAGER_CHANGE),
    openTarrowindDownloadPage: refuse(MANAGER),
    upgradeBeta: refuse(MANAGER_CHANGE),
  });
}

/** Preparing and applying ask for the removal planner before they look at their argument. */
function withoutRemoval(refuse: Refuse): Route[] {
  return routes(removal, {
    prepareTarrowindUninstall: refuse(MANAGER, 1),
    applyTarrowindUninstall: refuse(MANAGER, 1),
    discardTarrowindUninstall: refuse(MANAGER, 1, requireUninstallPlanId),
  });
}

function withoutPhoneAccess(refuse: Refuse): Route[] {
  return routes(phoneAccess, {
    getRemoteControlSettings: refuse(MANAGER),
    setRemoteControlWorkspace: refuse(MANAGER_CHANGE, 2, (root, enabled) => {
      requireOnOff(enabled, 'Invalid phone-access setting.');
      requireWorkspaceRoot(root);
    }),
  });
}

function withoutMemorySync(refuse: Refuse): Route[] {
  return routes(memorySync, {
    view: refuse(MANAGER),
    refresh: refuse(MANAGER),
    previewHost: refuse(MANAGER, 1),
    listPlans: refuse(MANAGER),
    listSkills: refuse(MANAGER),
    listSuppressions: refuse(MANAGER),
    listAgents: refuse(MANAGER),
    listSuggestions: refuse(MANAGER),
    openWeb: refuse(MANAGER, 1),
    syncNow: refuse(MANAGER_CHANGE),
    setHostIncluded: refuse(MANAGER_CHANGE, 1),
    setItemPick: refuse(MANAGER_CHANGE, 1),
    resolveSuggestion: refuse(MANAGER_CHANGE, 1),
    setKinds: refuse(MANAGER_CHANGE, 1),
    addNote: refuse(MANAGER_CHANGE, 1),
    forget: refuse(MANAGER_CHANGE, 1),
    removeSuppression: refuse(MANAGER_CHANGE, 1),
    resume: refuse(MANAGER_CHANGE, 1),
    setAgentsMdDelivery: refuse(MANAGER_CHANGE, 1),
    importCursorExport: refuse(MANAGER_CHANGE),
  });
}

/** A panel first asks whether it is available, and gets a true answer. None of its requests takes over two arguments. */
function withoutPanel(area: Record<string, Member & { channel: string }>, refuse: Refuse): Route[] {
  return Object.entries(area).map(([name, { channel }]) => [
    channel,
    name === 'available' ? { ...MANAGER, run: () => ({ available: false }) } : refuse(MANAGER, 2),
  ]);
}
