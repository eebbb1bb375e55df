import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { thisInstallation } from '../../app/shell/life/installation.ts';
import { appImageOf } from '../../app/shell/removal/testing/app-image.ts';
import { builtAlteredMain } from '../../app/testing/built-app.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { agentRow, goTo, installInSetup, linkFolder, press } from '../../app/testing/user-steps.ts';
import { builtPages } from '../../app/windows/testing/built-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import { strayFailures } from './testing/journey.ts';

/** One step may run an agent's program dozens of times. */
const STEP_MS = 90_000;
const inHome = (path: string) => join(homedir(), path);

test.runIf(process.platform === 'linux')(
  'an AppImage stays while an agent refuses, and then leaves with both plugins and none of the user’s files',
  async () => {
    const { claude, codex } = standInAgents();
    const listsPlugin = () =>
      Promise.all(
        [claude, codex].map(async (agent) => /vextal@/.test((await agent.run(['plugin', 'list', '--json'])).stdout)),
      );
    const { app, image, manager, checkout } = await setUpWithBothPlugins();
    const autostart = inHome('.config/autostart/vextal-tarrowind.desktop');
    const usersFiles = () => [
      readFileSync(inHome('.config/vextal/token.json'), 'utf8'),
      // A quarter of a minute after its start, the app looks up each folder's project again.
      readFileSync(inHome('.config/vextal/workspaces.json'), 'utf8').replace(/"last_resolved_at": .*/g, ''),
      readFiles(join(checkout, '.vextal')),
    ];
    const before = usersFiles();
    expect(await listsPlugin()).toEqual([true, true]);

    codex.fault('plugin remove', { exitCode: 1 });
    await uninstallWithAgents(manager);
    expect(await manager.getByRole('dialog').getByRole('alert').textContent()).toContain('Codex');
    expect(await listsPlugin()).toEqual([false, true]);
    expect(readFileSync(autostart, 'utf8')).toContain(image);

    await press(manager, 'Cancel');
    await goTo(manager, 'Connections');
    const card = agentRow(manager, 'Claude Code');
    await card.getByRole('button', { name: 'Install' }).click();
    await press(manager, 'Install Vextal');
    await card.getByText('Up to date').waitFor();

    codex.fault('plugin remove');
    await uninstallWithAgents(manager);
    expect(await app.exited).toBe(0);
    expect(await listsPlugin()).toEqual([false, false]);
    expect([image, autostart, inHome('.config/vextal/runtimes/current')].filter(existsSync)).toEqual([]);
    expect(readdirSync(inHome('.local/share/Trash/files'))).toEqual(['Tarrowind.AppImage']);
    expect(usersFiles()).toEqual(before);
    expect([app.output, strayFailures(app)]).toEqual(['', []]);
  },
);

async function setUpWithBothPlugins() {
  await (await startStandIn()).signIn();
  const [pages, runtimeBundle, [checkout = '']] = await Promise.all([
    builtPages('onboarding.html', 'setup.html', 'manager.html', 'remember.html'),
    packRuntime(),
    ensureDemoCheckouts(homedir()),
  ]);
  const env = appImageOf(thisInstallation().executable);
  const app = launchApp({
    home: homedir(),
    env,
    installation: { pages, runtimeBundle, asInstalled: true },
    alteredMain: await builtAlteredMain(),
  });
  onTestFinished(() => app.stop());

  await press(await app.desktop.page('onboarding.html'), 'Continue setup');
  const setup = await app.desktop.page('setup.html');
  setup.setDefaultTimeout(STEP_MS);
  for (const agent of ['Claude Code', 'Codex']) await installInSetup(setup, agent);
  await press(setup, 'Set up remaining later');
  await linkFolder(app.desktop, 'Harbor Shop', checkout);
  await press(setup, 'Open Tarrowind');
  const manager = await app.desktop.page('manager.html');
  manager.setDefaultTimeout(STEP_MS);
  return { app, image: env.APPIMAGE, manager, checkout };
}

async function uninstallWithAgents(manager: Page): Promise<void> {
  await goTo(manager, 'Help & guides');
  await press(manager, 'Uninstall Tarrowind');
  const dialog = manager.getByRole('dialog');
  await dialog.getByRole('radio', { name: 'Remove Tarrowind and agents' }).check();
  await press(manager, 'Preview');
  await dialog.getByRole('status').waitFor();
  expect(await dialog.getByRole('list', { name: 'Agents' }).getByRole('listitem').allTextContents()).toEqual([
    'Claude Code 1.0.0: Vextal will be disconnected from this agent.',
    'Codex 1.0.0: Vextal will be disconnected from this agent.',
  ]);
  await dialog.getByRole('button', { name: 'Uninstall Tarrowind' }).click({ noWaitAfter: true });
}
