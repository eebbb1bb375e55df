/*
 * Answers the requests of the setup and manager windows about coding agents and their plugins. The
 * handlers check what the page sent and pass it to the engine. A change takes two requests:
 * planIntegration makes a plan and ties it to the window that asked, and applyIntegration carries
 * it out by its id alone. Programs are chosen through a file dialog of the shell, and pages are
 * opened by the name of the agent, so the window does not supply a path or an address.
 */
import type { Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { IntegrationAction, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { agentPages } from '@tarrowind/shared/build-settings.ts';
import { type IntegrationLocationChoice, integrations } from '../../windows/bridge/areas/integrations.ts';
import { hostDisplayName } from '../../windows/bridge/records/hosts.ts';
import {
  requireCodingCli,
  requireIntegrationAction,
  requireIntegrationHost,
  requireIntegrationPlanId,
} from '../gate/argument-checks.ts';
import { DONE, type Route, routes } from '../gate/handler.ts';
import { refuse } from '../gate/refusal.ts';
import { requireEngine, type Shell } from '../shell.ts';
import { chooseTaskCliLocation } from './agents/cli-location.ts';
import { openLink } from './links.ts';

/**
 * Passed to the dialog on Windows only. The second entry lets a person pick a file with another
 * extension.
 */
const WINDOWS_PROGRAMS = [
  { name: 'Applications and command launchers', extensions: ['exe', 'cmd'] },
  { name: 'All files', extensions: ['*'] },
];

/** The coding agents, their plugins, and the runtime that those run on. */
export function answerIntegrations(shell: Shell): Route[] {
  // Looked up at each request, so the routes can be built before there is an engine, and a request
  // without one is refused by itself.
  const agents = () => requireEngine(shell).integrations;
  const plans = () => requireEngine(shell).plans;
  return routes(integrations, {
    getIntegrations: {
      from: 'setupOrManager',
      async run() {
        // Kept from before the wait, because the slots may have changed by the time it ends, and
        // the inspection must still know that a window was opening.
        const opens = shell.slots.opening?.surface;
        // Starting the agents' programs would hold up the manager, which opens without waiting for this answer.
        if (opens === 'manager') await shell.transitions.settled();
        // The tray has just asked them, as a rule. A window that opens is no reason to start them all again.
        return agents().inspectIntegrationsLocal({ quietly: opens !== undefined });
      },
    },
    enrichIntegrations: { from: 'manager', run: () => agents().enrichLastIntegrationInspection() },
    getIntegrationRuntime: { from: 'setupOrManager', run: () => agents().getIntegrationRuntime() },
    chooseIntegrationLocation: {
      from: 'setupOrManager',
      changes: true,
      takes: 1,
      run: ([host]) => chooseLocation(shell, requireIntegrationHost(host)),
    },
    clearIntegrationLocation: {
      from: 'manager',
      changes: true,
      takes: 1,
      // Null takes back the person's choice, where chooseLocation stores a path.
      run: ([host]) => agents().setIntegrationExecutableLocation(requireIntegrationHost(host), null),
    },
    chooseTaskCliLocation: {
      from: 'manager',
      changes: true,
      takes: 1,
      run: ([cli]) => chooseTaskCliLocation(shell, requireCodingCli(cli)),
    },
    planIntegration: {
      from: 'setupOrManager',
      changes: true,
      takes: 2,
      // The sender goes along so that preparePlan can tell, after its wait, whether that window is
      // still the main one.
      run: ([host, action], sender) =>
        preparePlan(shell, requireIntegrationHost(host), requireIntegrationAction(action), sender),
    },
    applyIntegration: {
      from: 'setupOrManager',
      changes: true,
      takes: 1,
      async run([planId]) {
        const result = await plans().applyIntegrationPlan(requireIntegrationPlanId(planId));
        // Not awaited: the window gets its result at once while the tray catches up. If applying
        // throws, this line is not reached.
        void shell.tray?.refreshIntegrations({ quietly: true });
        return result;
      },
    },
    discardIntegration: {
      from: 'setupOrManager',
      takes: 1,
      async run([planId]) {
        await plans().discardIntegrationPlan(requireIntegrationPlanId(planId));
        return DONE;
      },
    },
    openAgentInstall: {
      from: 'setupOrManager',
      takes: 2,
      run([host, kind]) {
        // An agent without a page for its command-line program falls back to its download page. So
        // does each kind other than "cli", which is why kind needs no check of its own.
        const { download, cliInstall = download } = agentPages[requireIntegrationHost(host)];
        return openLink(shell, kind === 'cli' ? cliInstall : download);
      },
    },
    repairRuntime: { from: 'setupOrManager', changes: true, run: () => shell.runtime.ensure() },
  });
}

/**
 * The path goes through two steps before the answer: an application is turned into the program
 * inside it, then the engine takes it up or refuses. A refusal leaves the earlier location in
 * place.
 */
async function chooseLocation(shell: Shell, hostId: IntegrationHostId): Promise<IntegrationLocationChoice> {
  const owner = shell.slots.requireMainWindow();
  const name = hostDisplayName(hostId);
  const chosen = await shell.desktop.dialogs.chooseFile(owner, {
    title: `Choose ${name}`,
    buttonLabel: `Use this ${name} location`,
    message: `Choose the ${name} application or command-line program.`,
    ...(process.platform === 'win32' && { filters: WINDOWS_PROGRAMS }),
  });
  // Leaves before the import and the engine, so a canceled dialog changes nothing.
  if (!chosen) return { canceled: true };
  const { cliInsideAppBundle } = await import('@tarrowind/core/integrations/hosts/desktop-apps.ts');
  const executable = await cliInsideAppBundle(hostId, chosen, process.platform);
  const statuses = await requireEngine(shell).integrations.setIntegrationExecutableLocation(hostId, executable);
  return { canceled: false, executable, statuses };
}

/** No ready plan outlives the window that asked for it. */
async function preparePlan(shell: Shell, hostId: IntegrationHostId, action: IntegrationAction, sender: Sender) {
  // Refused before a plan exists, so there is nothing to discard.
  if (action === 'uninstall' && shell.slots.main?.surface === 'setup') {
    refuse('Removal is only available in the manager.');
  }
  const { plans } = requireEngine(shell);
  const plan = await plans.createIntegrationPlan(hostId, action);
  // Planning takes time, and the window may be closed or replaced meanwhile. Its successor does
  // not know the plan's id, so the plan is discarded, and that is awaited before the refusal goes
  // out.
  if (shell.slots.isStillMain(sender)) return plan;
  await plans.discardIntegrationPlan(plan.planId);
  return refuse('The management window closed while preparing the operation.');
}
