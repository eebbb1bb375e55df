import { execFileSync } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expectGone } from '@tarrowind/core/agent/cli/sessions/testing/drive-session.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { PhoneAccessClient } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { press } from '../../app/testing/user-steps.ts';
import { AT_LOGIN, launch, strayFailures, trayLines } from './testing/journey.ts';

test('a folder of a new project is opened to the phone, and of its task only a server outlives a kill of the app', async () => {
  const standIn = await startStandIn();
  await standIn.signIn();
  const phone = new PhoneAccessClient(standIn);
  const { codex } = standInAgents();
  const folder = join(homedir(), 'ferry');
  mkdirSync(folder);
  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');

  app.desktop.queuePick(folder);
  await press(manager, 'Add project');
  await press(manager, 'Create a new project');
  await manager.getByRole('textbox', { name: 'New project name' }).fill('Ferry');
  await press(manager, 'Create and link project');
  await manager.getByText('1 local folder across 1 linked project').waitFor();
  await showCheckouts(manager);
  await press(manager, 'Allow phone access');
  await manager.getByRole('button', { name: 'Phone access on', pressed: true }).waitFor();
  await expect.poll(() => standIn.read('hosts')).toMatchObject([{ projects: [{ name: 'Ferry' }] }]);

  codex.set({ session: 'lives-on' });
  const server = `sleep 600.${randomInt(1e9)}`;
  const serverId = () => {
    const all = execFileSync('ps', ['-A', '-o', 'pid=', '-o', 'args='], { encoding: 'utf8' });
    return Number(new RegExp(`^ *(\\d+) ${server}$`, 'm').exec(all)?.[1]);
  };
  const task = await phone.start('codex', `serve: ${server}\nsay: It runs.`);
  await expect.poll(() => phone.task(task)).toMatchObject({ status: 'idle' });
  const startedServer = serverId();
  await phone.send(task, 'say: working\nwait: 120');
  await expect.poll(() => phone.texts(task)).toContain('working');
  const turns = () => codex.log().filter(({ detail }) => JSON.stringify(detail).includes('turn/start'));
  app.process.kill('SIGKILL');
  await app.exited;

  const again = await launch(AT_LOGIN);
  await expect.poll(() => phone.task(task)).toMatchObject({ status: 'needs_attention', turn_id: null });
  expect(await phone.texts(task, 'error')).toEqual([
    expect.stringMatching(/^Tarrowind restarted while this task was active/),
  ]);
  expect(turns()).toHaveLength(2);
  await expectGone(turns().map(({ pid }) => pid));
  expect(serverId()).toBe(startedServer);
  process.kill(startedServer);

  // With another project's remote in place of its own, the link needs review. Access ends, and can still be switched off.
  const [ferry] = await standIn.read('projects', { name: 'Ferry' });
  await standIn.update('projects', ferry!.id, { git_remote: 'git.example/harbor/ferry' });
  execFileSync('git', ['init', '-q', folder]);
  execFileSync('git', ['-C', folder, 'remote', 'add', 'origin', `https://${standIn.demo.projects[0].remote}.git`]);
  await again.desktop.clickTray();
  const reopened = await again.desktop.page('manager.html');
  await reopened.getByRole('heading', { level: 1 }).waitFor();
  await reopened.evaluate('tarrowind.scanProjects()');
  await expect.poll(async () => (await phone.host()).projects).toEqual([]);
  await press(reopened, 'Projects');
  await showCheckouts(reopened);
  await reopened.getByText('Review this folder’s project link before enabling phone access.').waitFor();
  await press(reopened, 'Phone access on');
  await reopened.getByRole('alertdialog').getByRole('button', { name: 'Turn off' }).click();
  await reopened.getByRole('button', { name: 'Phone access on' }).waitFor({ state: 'detached' });
  await press(reopened, 'Change project for ferry');
  await press(reopened, 'Keep current link');
  await press(reopened, 'Allow phone access');
  await reopened.getByRole('button', { name: 'Phone access on', pressed: true }).waitFor();
  expect(strayFailures(again)).toEqual([]);
});

async function showCheckouts(manager: Page): Promise<void> {
  await manager.getByRole('button', { name: /Personal workspace/ }).click();
  await manager.getByText('and their project links').click();
}
