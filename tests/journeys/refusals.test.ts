import { homedir } from 'node:os';
import { join } from 'node:path';
import { deviceCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { settingsInTheWay } from '@tarrowind/shared/failures/plugins.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { removalFailures } from '@tarrowind/shared/failures/removal.ts';
import { signInFailures } from '@tarrowind/shared/failures/sign-in.ts';
import { taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addCliAgent, enablePreview, sendTask, taskIs } from '../../app/testing/agent-steps.ts';
import { pair } from '../../app/testing/device-steps.ts';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { agentRow, goTo, linkFolder, press } from '../../app/testing/user-steps.ts';
import { launchWithRuntime, strayFailures } from './testing/journey.ts';
import { onlyWindow } from './testing/sign-in-steps.ts';

const alertIn = (place: Page | Locator) => place.getByRole('alert').innerText();

test('each refusal of a first day names its true cause, in a home whose name would suggest three others', async () => {
  const home = join(homedir(), 'network lock catalog');
  Object.assign(process.env, { HOME: home, USERPROFILE: home });
  writeFiles(home, {
    '.claude/settings.json': '{',
    '.cursor/mcp.json': '{ "vextal"',
    'project name/.git': 'damaged',
    'shop/README.md': '',
  });
  standInAgents();
  await enablePreview(home);
  const standIn = await startStandIn();
  const app = await launchWithRuntime();

  const told = {
    signIn: await signInBeforeTheAccountIsSetUp(app, standIn),
    plugins: await connectCursor(app),
    projects: await linkFolders(app, join(home, 'project name'), join(home, 'shop')),
    memory: await turnMemoryOff(app),
    removal: await uninstall(app),
    tasks: await approveDuringOutage(app, standIn),
    devices: await openToDevices(app),
  };
  expect(told).toEqual({
    signIn: signInFailures.accountMissing,
    plugins: `${settingsInTheWay.of({ agent: 'Cursor', file: 'mcp.json' })}\n\nNeeds attention: ${join(home, '.cursor/mcp.json')}`,
    projects: projectFailures.gitUnreadable,
    memory: memoryFailures.claudeSettingsDamaged,
    removal: removalFailures.developmentBuild,
    tasks: taskFailures.stoppedByPrivateMode,
    devices: deviceCodeMessages.NATIVE_DEVICE_PRIVATE_MODE,
  });
  expect([app.output, strayFailures(app)]).toEqual(['', []]);
});

async function signInBeforeTheAccountIsSetUp({ desktop }: LaunchedApp, standIn: StandIn): Promise<string> {
  const window = await desktop.page('onboarding.html');
  const setAccountUp = (setup_finished: boolean) => standIn.update('users', standIn.demo.userId, { setup_finished });
  const confirm = async () => standIn.approve(await window.getByRole('code').first().innerText());
  await setAccountUp(false);
  await press(window, 'Sign in with your browser');
  await confirm();
  const told = await alertIn(window);
  await setAccountUp(true);
  await press(window, 'Retry');
  await confirm();
  return told;
}

async function connectCursor(app: LaunchedApp): Promise<string> {
  const setup = await onlyWindow(app, 'setup.html');
  await agentRow(setup, 'Cursor').getByRole('button', { name: 'Connect' }).click();
  const told = await setup.locator('.plan-reason').innerText();
  await press(setup, 'Back');
  await press(setup, 'Set up remaining later');
  return told;
}

async function linkFolders({ desktop }: LaunchedApp, damaged: string, sound: string): Promise<string> {
  const setup = await desktop.page('setup.html');
  await setup.getByRole('button', { name: 'Choose existing project' }).click();
  desktop.queuePick(damaged);
  await press(setup, 'Choose folder…');
  const told = await alertIn(setup);
  await press(setup, 'Back');
  await linkFolder(desktop, 'Harbor Shop', sound);
  await press(setup, 'Open Tarrowind');
  return told;
}

async function turnMemoryOff(app: LaunchedApp): Promise<string> {
  // Until the other is closed, the shell may still lead this one to Home.
  const manager = await onlyWindow(app, 'manager.html');
  await press(manager, 'Memory');
  await press(manager, 'Turn native memory off');
  await press(manager, 'Turn off');
  return alertIn(manager);
}

async function uninstall({ desktop }: LaunchedApp): Promise<string> {
  const manager = await desktop.page('manager.html');
  await goTo(manager, 'Help & guides');
  await press(manager, 'Uninstall Tarrowind');
  await press(manager, 'Preview');
  const told = await alertIn(manager.getByRole('dialog'));
  await press(manager, 'Cancel');
  return told;
}

/** Then private mode ends the task, which the window learns from a status read. */
async function approveDuringOutage({ desktop }: LaunchedApp, standIn: StandIn): Promise<string> {
  const manager = await desktop.page('manager.html');
  await press(manager, 'Agents');
  await addCliAgent(desktop, 'Ann', 'Codex');
  await sendTask(manager, 'run: echo painted > sign.txt');
  await manager.getByRole('button', { name: 'Approve once' }).waitFor();
  // Late, or a status read could fail first, which takes the button away.
  await standIn.fault({ path: '/me', status: 503, delayMs: 500 });
  await press(manager, 'Approve once');
  const refusal = manager.getByText('Couldn’t confirm this decision. Refresh the task before trying again.');
  await refusal.waitFor();

  await standIn.update('accounts', standIn.demo.accountId, { private_until: 'infinity' });
  await standIn.clearFaults();
  await taskIs(manager, 'Stopped');
  expect(await refusal.isVisible()).toBe(true);
  return alertIn(manager.getByRole('article'));
}

async function openToDevices({ desktop }: LaunchedApp): Promise<string> {
  const manager = await desktop.page('manager.html');
  await press(manager, 'Open navigation');
  await pair(manager, 'Desk');
  await manager.getByLabel('Allow trusted devices to control this project').check();
  await press(manager, 'Save remote access');
  return manager.locator('.part-status .banner').innerText();
}
