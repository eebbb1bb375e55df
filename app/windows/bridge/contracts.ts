/**
 * All that each kind of window can ask and be told. Pages import only the types: the desktop layer gives them the
 * bridge itself, as a frozen global.
 */

import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { account, signIn } from './areas/account.ts';
import { agent, agentPage, agentPreview } from './areas/agent.ts';
import { appUpdates, removal } from './areas/app.ts';
import { capture } from './areas/capture.ts';
import { devices } from './areas/devices.ts';
import { integrations, pluginAutoUpdates } from './areas/integrations.ts';
import { memorySync, memoryTakeover } from './areas/memory.ts';
import { localSources, phoneAccess, projects } from './areas/projects.ts';
import { links, settings } from './areas/settings.ts';
import { setup } from './areas/setup.ts';
import { surface } from './areas/surface.ts';
import type { Ask, Bridge, Done, Pushes } from './define.ts';

const { reviewAccount, finishSetup, ...managerSetup } = setup;

export const managerContract = {
  ...surface,
  ...managerSetup,
  ...account,
  ...links,
  ...settings,
  ...integrations,
  ...pluginAutoUpdates,
  ...appUpdates,
  ...removal,
  ...memoryTakeover,
  ...projects,
  ...localSources,
  ...phoneAccess,
  nativeAgent: { ...agentPreview, ...agent, ...agentPage },
  nativeDevices: devices,
  feryl: memorySync,
};

export const onboardingContract = {
  ...signIn,
  ready: surface.ready,
  openAccount: links.openAccount,
  emailSupport: links.emailSupport,
};

/** Setup never asks for an agent's command-line install page. */
const openDefaultInstallPage: Ask<[host: IntegrationHostId], Done> = {
  kind: 'call',
  channel: integrations.openAgentInstall.channel,
  shape: (host) => [host],
};

export const setupContract = {
  ready: surface.ready,
  getSetupProgress: setup.getSetupProgress,
  updateSetupProgress: setup.updateSetupProgress,
  reviewAccount,
  finishSetup,
  getAccountStatus: account.getAccountStatus,
  getIntegrations: integrations.getIntegrations,
  getIntegrationRuntime: integrations.getIntegrationRuntime,
  planIntegration: integrations.planIntegration,
  applyIntegration: integrations.applyIntegration,
  discardIntegration: integrations.discardIntegration,
  chooseIntegrationLocation: integrations.chooseIntegrationLocation,
  repairRuntime: integrations.repairRuntime,
  openAgentInstall: openDefaultInstallPage,
  getProjectCatalog: projects.getProjectCatalog,
  chooseWorkspace: projects.chooseWorkspace,
  getProjectTargets: projects.getProjectTargets,
  createSetupProject: projects.createSetupProject,
  linkProject: projects.linkProject,
};

export const rememberContract = capture;

/** The global `tarrowind` of the manager window. */
export type ManagerBridge = Bridge<typeof managerContract>;
/** The global `tarrowind` of the sign-in window. */
export type OnboardingBridge = Bridge<typeof onboardingContract>;
/** The global `tarrowind` of the setup window. */
export type SetupBridge = Bridge<typeof setupContract>;
/** The global `rememberCapture` of the quick-capture window. */
export type RememberBridge = Bridge<typeof rememberContract>;

/** What the shell can push to the manager window, the only one that listens: the values, by the member's path. */
export type ManagerPushes = Pushes<typeof managerContract> &
  Pushes<typeof agentPage, 'nativeAgent.'> &
  Pushes<typeof memorySync, 'feryl.'>;
