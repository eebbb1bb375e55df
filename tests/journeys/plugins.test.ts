import { execFile } from 'node:child_process';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { BINDING, type PageRequest } from '@tarrowind/platform/desktop/windows/bridge-script.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import {
  writeCleanAntigravity,
  writeLegacyAntigravity,
} from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import {
  CURSOR_PATHS,
  OWN_CURSOR_HOOK,
  writeCleanCursor,
  writeLegacyCursor,
} from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { agentRow, press } from '../../app/testing/user-steps.ts';
import { AT_LOGIN, launchUntil, launchWithRuntime, trayLines } from './testing/journey.ts';

/** One step may run an agent's program dozens of times. */
const STEP = { timeout: 90_000 };
const PROMPT = 'How do we handle refunds?';
/** The first of an agent's old files is deleted for good. By then the change is committed. */
const OLD_WIRING_GOES = /^unlink .*tarrowind-hold/;

test('once switched on, an update comes without a preview, and card and tray ask for the approval that Codex awaits; a removal switches that off', async () => {
  const { codex, ...others } = standInAgents();
  for (const agent of Object.values(others)) agent.fault('--version', { exitCode: 1 });
  const { app, manager, standIn } = await openConnections();
  const toolTip = () => app.desktop.tray()?.toolTip;
  const card = agentRow(manager, 'Codex');
  await card.getByRole('button', { name: 'Install' }).click();
  await press(manager, 'Install Vextal');
  await card.getByText('Up to date').waitFor();
  await codex.approveHooks();
  await press(manager, 'Codex settings');
  await card.getByRole('switch').click();
  await expect.poll(() => app.log(), STEP).toContain('plugin auto-update check codex: skipped-up-to-date');
  await expect.poll(toolTip, STEP).toContain('Ready');

  await standIn.publishPlugin({ version: '1.1.0' });
  await press(manager, 'Check for updates');
  await card.getByText('Vextal 1.1.0').waitFor();
  expect(app.log()).toContain('plugin auto-update check codex: succeeded');
  const unheard = await codex.session(PROMPT, homedir());
  expect(unheard.problem).toContain('/hooks');
  await card.getByText('Connected · waiting for first task').waitFor();
  await unheard.end();
  const problem = card.getByText(agentFailures.codex.hooksUnapproved);
  await problem.waitFor();
  await expect.poll(toolTip, STEP).toContain('Attention needed');
  await codex.approveHooks();
  const session = await codex.session(PROMPT, homedir());
  await problem.waitFor({ state: 'hidden' });
  await expect
    .poll(() => app.status())
    .toMatchObject({
      plugin_runtime: { codex: { state: 'active', connected_versions: ['1.1.0'] } },
      update_ownership: { codex: 'tarrowind', 'claude-code': 'host' },
    });
  await session.end();
  await press(manager, 'Check for updates');
  await expect.poll(toolTip, STEP).toContain('Ready');

  await press(manager, 'Codex settings');
  await press(manager, 'Remove Vextal from Codex');
  await press(manager, 'Remove Vextal');
  await card.getByText('Not installed', { exact: true }).waitFor();
  expect((await app.status())?.update_ownership).toMatchObject({ codex: 'host' });
  await agentsLine(app, 0);
});

test('a plan whose dialog was closed while it was being prepared can never be applied', async () => {
  const { claude } = standInAgents();
  const { manager } = await openConnections();
  const install = agentRow(manager, 'Claude Code').getByRole('button', { name: 'Install' });
  await install.waitFor();
  const agentsFiles = () => readFiles(homedir(), /^(?!\.claude|\.local)|stand-in[.-]/);
  const before = agentsFiles();
  const discarded = await watchDiscards(manager);

  // Both clicks in one task of the page, so that no answer can come between them.
  await install.evaluate(async (button: HTMLElement) => {
    button.click();
    await Promise.resolve();
    document.querySelector<HTMLElement>('dialog[open] footer button')!.click();
  });
  await expect.poll(() => discarded, STEP).toHaveLength(1);
  await expect(manager.evaluate(`tarrowind.applyIntegration(${JSON.stringify(discarded[0])})`)).rejects.toThrow(
    appFailures.previewExpired,
  );
  expect([agentsFiles(), await manager.getByRole('dialog').count()]).toEqual([before, 0]);
  expect(claude.calls().filter((call) => !/list|--version|--help/.test(call))).toEqual([]);

  // Left open, the same plan would have been ready.
  await install.click();
  await manager.getByRole('button', { name: 'Install Vextal' }).waitFor();
});

test("Cursor's old extension gives way to the plugin, which is then removed into an archive", async () => {
  const home = homedir();
  writeCleanCursor(home);
  writeLegacyCursor(home);
  const { cursor } = standInAgents();
  const { manager } = await openConnections();
  const card = agentRow(manager, 'Cursor');
  const legacy = readFiles(home, /^(?!\.cursor|\.local)|extensions\.json$|house-style|stand-in/);
  await card.getByRole('button', { name: 'Update', exact: true }).click();
  await press(manager, 'Update Vextal');
  await card.getByText('Vextal 1.0.0').waitFor();

  const backups = () => Object.values(readFiles(join(home, '.cursor', 'vextal-tarrowind-backups')));
  const settings = (name: string) => JSON.parse(readFileSync(join(home, '.cursor', name), 'utf8'));
  const launcher = join(home, CURSOR_PATHS.launcher);
  expect(settings('hooks.json').hooks).toEqual({ afterFileEdit: [OWN_CURSOR_HOOK] });
  expect(Object.keys(settings('mcp.json').mcpServers)).toEqual(['orders', 'docs']);
  expect((await promisify(execFile)(launcher)).stdout).toBe('vextal 1.0.0 (cursor)\n');
  expect(cursor.calls('effect')).toContain('--uninstall-extension vextal.vextal-cursor');
  expect(backups()).toEqual(expect.arrayContaining(Object.values(legacy)));

  const plugin = join(home, CURSOR_PATHS.plugin);
  const installed = [...Object.values(readFiles(plugin)), readFileSync(launcher, 'utf8')];
  await press(manager, 'Cursor settings');
  await press(manager, 'Remove Vextal from Cursor');
  await press(manager, 'Remove Vextal');
  await card.getByText('Not installed', { exact: true }).waitFor();
  expect([existsSync(plugin), existsSync(launcher)]).toEqual([false, false]);
  expect(backups()).toEqual(expect.arrayContaining(installed));

  const journal = '.cursor/vextal-tarrowind-backups/.cursor-tarrowind-transaction.json';
  writeFiles(home, { [journal]: '{' });
  await press(manager, 'Refresh');
  await card.getByText(`Needs attention: ${join(home, journal)}`).waitFor();
});

test.each([
  ['Cursor', writeCleanCursor, writeLegacyCursor, '.cursor/hooks.json'],
  ['Antigravity', writeCleanAntigravity, writeLegacyAntigravity, '.gemini/antigravity/hooks.json'],
])(
  '%s is ready at the start after a kill, with what its owner has written since',
  async (agent, clean, legacy, way) => {
    const hooks = join(homedir(), way);
    clean(homedir());
    legacy(homedir());
    standInAgents();
    const { app: killed, manager } = await openConnections((...args) => launchUntil(OLD_WIRING_GOES, ...args));
    await agentRow(manager, agent)
      .getByRole('button', { name: /^(Install|Update)$/ })
      .click();
    await manager.getByRole('button', { name: /^(Install|Update) Vextal$/ }).click();
    expect(await killed.exited).toBe(null);

    appendFileSync(hooks, '\n');
    const edited = readFileSync(hooks, 'utf8');
    const app = await launchWithRuntime(AT_LOGIN);
    await app.desktop.clickTray(await agentsLine(app, 1));
    const card = agentRow(await patientPage(app, 'manager.html'), agent);
    await card.getByText('Vextal 1.0.0').waitFor();
    await card.getByText('Up to date').waitFor();
    expect(readFileSync(hooks, 'utf8')).toBe(edited);
  },
);

async function openConnections(launch = launchWithRuntime) {
  const standIn = await startStandIn();
  await standIn.signIn();
  const app = await launch(AT_LOGIN);
  await app.desktop.clickTray(await agentsLine(app, 0));
  return { app, standIn, manager: await patientPage(app, 'manager.html') };
}

async function patientPage({ desktop }: LaunchedApp, file: string): Promise<Page> {
  const page = await desktop.page(file);
  page.setDefaultTimeout(STEP.timeout);
  return page;
}

/** Waits until the tray counts so many agents as ready. */
async function agentsLine(app: LaunchedApp, ready: number): Promise<string> {
  const line = () => trayLines(app).find((label) => label.startsWith('Integrations:')) ?? '';
  await expect.poll(line, STEP).toContain(` ${ready}/`);
  return line();
}

/** Collects the ids of the plans that the page gives up. */
async function watchDiscards(page: Page): Promise<unknown[]> {
  const planIds: unknown[] = [];
  const session = await page.context().newCDPSession(page);
  session.on('Runtime.bindingCalled', ({ payload }) => {
    const { member, values }: PageRequest = JSON.parse(payload);
    if (member === 'discardIntegration') planIds.push(values[0]);
  });
  await session.send('Runtime.addBinding', { name: BINDING });
  return planIds;
}
