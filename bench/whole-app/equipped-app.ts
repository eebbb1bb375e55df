/** The built app of a person who uses all of it: three linked folders, the preview, a coding agent, a phone and a role. */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath, symlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isUnderWay } from '@tarrowind/core/agent/service/run/run.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import { startPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { PhoneAccessClient } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { PhoneTerminal } from '@tarrowind/stand-ins/phone/terminal/terminal.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import type { Page } from 'playwright-core';
import { AUTOSTART_ARGUMENT } from '../../app/shell/start-at-login/registration.ts';
import { addCliAgent, enablePreview } from '../../app/testing/agent-steps.ts';
import { approve, approveRole, fillInRole, pair, shopBuilder } from '../../app/testing/device-steps.ts';
import { type LaunchedApp, launchApp } from '../../app/testing/launch-app.ts';
import { closeWindow, press } from '../../app/testing/user-steps.ts';
import { buildApp } from '../../scripts/build-app.ts';
import { buildPages } from '../../scripts/build-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';

/**
 * Each name serves as a folder in the home and as the project linked to it, matched by position.
 */
const FOLDERS = ['shop', 'till', 'stock'];
const POLL_MS = 250;

/** Sets this home up in the app's own windows. Answers the linked folders; the agent works in the first. */
export async function equipHome(standIn: StandInControl): Promise<string[]> {
  // The app is launched from what these build, so all of them must be done first.
  await Promise.all([buildApp(), buildPages(), packRuntime(), enablePreview(homedir())]);
  await mkdir(join(homedir(), '.local', 'bin'), { recursive: true });
  // `symlink` rejects when the link is already there, as `makeFolder` does for its folder, so a
  // home can be equipped only once.
  await symlink(join(AGENTS_FOLDER, 'codex'), join(homedir(), '.local', 'bin', 'codex'));
  await standIn.seed('personas', { project_id: null, definition: shopBuilder });
  // `Promise.all` keeps the order of the names, on which `FOLDERS[at]` below relies.
  const folders = await Promise.all(FOLDERS.map(makeFolder));

  const app = launchEquipped();
  try {
    const manager = await openManager(app);
    for (const [at, folder] of folders.entries()) {
      const project = await standIn.seed('projects', { name: FOLDERS[at]!, local_paths: [folder] });
      await bridge(manager, 'linkProject', folder, standIn.demo.accountId, project.id);
    }
    await press(manager, 'Agents');
    // The agent is added only once the panel shows its content.
    await manager.getByText('tasks at once on this computer').waitFor();
    await addCliAgent(app.desktop, 'Ann', 'Codex');
    await press(manager, 'Open navigation');
    // The role comes last, since it is filled in for the agent added above and the devices are
    // refreshed after pairing.
    await pairWithPhone(manager, standIn);
    await press(manager, 'Refresh devices');
    await fillInRole(manager, 'Ann');
    await press(manager, 'Review workflow access');
    await approveRole(manager);
  } finally {
    // What was set up stays in the home, and later launches start from it. The app is stopped even
    // when a step fails.
    await app.stop();
  }
  return folders;
}

/** Starts it in the equipped home as at login, without a window. */
export function launchEquipped(env: NodeJS.ProcessEnv = {}): LaunchedApp {
  return launchApp({ home: homedir(), args: [AUTOSTART_ARGUMENT], asTrial: true, env });
}

/**
 * Waits for the start before it clicks the tray, and for the heading before it answers, so callers
 * get a page that has drawn its content.
 */
export async function openManager(app: LaunchedApp): Promise<Page> {
  await app.started();
  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');
  await manager.getByRole('heading', { level: 1 }).waitFor();
  return manager;
}

/** Opens the manager and closes it again. The browser ends some seconds later. */
export async function openAndCloseManager(app: LaunchedApp): Promise<void> {
  const manager = await openManager(app);
  // Fetched while the page is still open, since it is needed after the window has closed.
  const browser = manager.context().browser();
  await closeWindow(manager);
  // This ends only Playwright's connection.
  await browser?.close();
}

/** Calls a member of the page's bridge, such as "nativeAgent.status". */
export function bridge<Answer>(page: Page, member: string, ...args: unknown[]): Promise<Answer> {
  // The call is sent as source text: `bridge(page, 'nativeAgent.status', 'r1', '/shop')` evaluates
  // `tarrowind.nativeAgent.status(...["r1","/shop"])`. Arguments must therefore survive JSON, in
  // which an `undefined` among them turns into null. Playwright waits for the promise that the
  // member returns.
  return page.evaluate(`tarrowind.${member}(...${JSON.stringify(args)})`);
}

/** Has the coding agent do a task, and waits for its end. */
export async function runTask(page: Page, cwd: string, task: string): Promise<void> {
  // Uses the first agent listed for the folder, so at least one must have been added, as
  // `equipHome` does.
  const { agents } = await bridge<{ agents: LocalAgentDefinition[] }>(page, 'nativeAgent.localAgents', cwd);
  const order = { cwd, agentId: agents[0]!.id, task, clientRequestId: randomUUID() };
  const { runId } = await bridge<{ runId: string }>(page, 'nativeAgent.startLocalAgent', order);
  for (;;) {
    const status = await bridge<RunStatus>(page, 'nativeAgent.status', runId, cwd);
    // Asked first, because a completed task is no longer under way either and would be thrown as a
    // failure below. While the task is under way the loop goes on, with no time limit of its own.
    if (status.state === 'completed') return;
    if (!isUnderWay(status)) throw new Error(`The task ended ${status.state}: ${status.error}`);
    await sleep(POLL_MS);
  }
}

async function makeFolder(name: string): Promise<string> {
  await mkdir(join(homedir(), name));
  // Links in the home's path are resolved, so the project is seeded and linked under the folder's
  // real path.
  return realpath(join(homedir(), name));
}

async function pairWithPhone(manager: Page, standIn: StandInControl): Promise<void> {
  const phone = await startPhone(standIn, 'Phone');
  const terminal = new PhoneTerminal(phone, new PhoneAccessClient(standIn), () => {});
  // `pair` runs in the app first, and its answer completes the command typed on the phone. The
  // phone thus trusts the computer before the computer approves the phone by its fingerprint.
  await terminal.type(`trust ${await pair(manager, 'Desk')}`);
  await approve(manager, phone.fingerprint);
  // The terminal stays open until the app confirms the approval.
  await manager.getByText('Device approved on this computer.', { exact: true }).waitFor();
  terminal.close();
}
