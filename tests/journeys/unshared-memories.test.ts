/*
 * Runs two journeys of the whole app, with notes written as files into Claude's memory folders
 * below the test's home. In the first, a note deleted in the manager window must leave the rules
 * file of both checkouts, and text noted elsewhere must not reach the service through an outage, a
 * change of account and private mode. In the second, a note that is no longer shared also holds
 * back a reworded copy until that copy is included. Workspaces and notes are written before
 * `startAgentIn` reports their folder, and what then happens is read from the page, the disk and
 * the service.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { press } from '../../app/testing/user-steps.ts';
import { AT_LOGIN, launch, strayFailures, trayLines } from './testing/journey.ts';

/**
 * The two texts have opposite rules: this one must first show up in both checkouts and then go,
 * while `PRIVATE` may not occur in a request at all.
 */
const FORGOTTEN = 'The harbour master dislikes heron jokes.';
const PRIVATE = 'The night watch sleeps behind the lighthouse.';

test('what is forgotten in one checkout is gone from the next too, and outages and private mode keep memories here', async () => {
  const standIn = await startStandIn();
  const { accountId, projects } = standIn.demo;
  // Enrolment comes before sign-in and launch, so the app meets an active Feryl account from its
  // start, which the tray line below depends on.
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: true, project_id: projects[0].id } });
  await standIn.signIn();
  const [shop, second] = ['shop', 'shop-2'].map((name) => join(homedir(), name)) as [string, string];
  for (const root of [shop, second]) writeWorkspace(root);
  remember(shop, 'harbour.md', FORGOTTEN);
  // No workspace is written for `diary` and no agent is reported there. Its note exists only to be
  // searched for in the requests at the end.
  remember(join(homedir(), 'diary'), 'MEMORY.md', `- ${PRIVATE}`);
  // Reading throws while the rules file is missing. `expect.poll` counts that as a failed try,
  // also when it waits for `false`, so a file that vanished does not pass as a forgotten note.
  const tells = (root: string) =>
    readFileSync(join(root, '.claude/rules/vextal-shared-memory.md'), 'utf8').includes(FORGOTTEN);

  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal Feryl · not synced yet');
  // At last they work in the second, but what shows is that of the first.
  for (const root of [shop, second, shop, second]) {
    await startAgentIn(root);
    // The text has to be in this folder's rules before the next folder is reported.
    await expect.poll(() => tells(root), { timeout: 20_000 }).toBe(true);
  }
  const firstDay = await openManager(app);
  await press(firstDay, 'Vextal Feryl');
  // Playwright refuses a click that matches several buttons, so this also needs the list to hold
  // exactly one note that can be deleted.
  await firstDay.getByRole('list', { name: 'Notes', exact: true }).getByRole('button', { name: 'Delete' }).click();
  await firstDay.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await firstDay.getByText('Deleted · Claude Code').first().waitFor();
  // By the time the page says "Deleted", the first checkout must have lost the text, so it is read
  // once. The second may follow later and is polled.
  expect(tells(shop)).toBe(false);
  await expect.poll(() => tells(second)).toBe(false);

  // The next day begins with an outage, in which nothing tells that they are on Feryl.
  await app.stop();
  // Where the service was slow to answer, plans came before it did.
  rmSync(join(homedir(), '.claude', 'plans'), { recursive: true, force: true });
  // The fault is set while no app runs, so the restarted one meets the 503 from its first request
  // to that path.
  await standIn.fault({ path: '/feryl', status: 503 });
  const restarted = await launch(AT_LOGIN);
  const manager = await openManager(restarted);
  await tarrowindRequest('sync.now', {});
  expect(existsSync(join(homedir(), '.claude', 'plans')), 'plans arrived unasked').toBe(false);
  await press(manager, 'Memory');
  // This button is awaited first because `count()` does not wait: on a page still loading, the
  // next check would find 0 and prove nothing.
  await manager.getByRole('button', { name: 'Open Vextal Feryl' }).waitFor();
  expect(await manager.getByRole('button', { name: 'Let Vextal manage memory' }).count()).toBe(0);
  await press(manager, 'Open Vextal Feryl');
  await manager.getByRole('heading', { level: 1, name: 'Vextal Feryl' }).waitFor();
  await standIn.clearFaults();

  // Their other account takes memories over as a whole.
  const team = await standIn.seed('accounts', { name: 'Team' });
  await standIn.signIn({ accountId: team.id });
  // Joined into one string, the labels are searched for the name as a part of any of them. On the
  // array, as after the first launch, only a whole label would match.
  await expect.poll(() => trayLines(restarted).join()).not.toContain('Vextal Feryl');
  await press(manager, 'Home');
  // Private mode goes on before memory management does. In the other order, the search for
  // `PRIVATE` would not show that the mode held the note back.
  await manager.getByRole('radio', { name: 'Private' }).click();
  await manager.getByText(/Private mode is on/).waitFor();
  await press(manager, 'Memory');
  await press(manager, 'Let Vextal manage memory');
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Let Vextal manage memory' }).click();
  await manager.getByText(memoryFailures.paused).waitFor();
  const heard = await standIn.requests();
  expect(heard.filter((request) => JSON.stringify(request).includes(PRIVATE))).toEqual([]);
  expect([app.output, restarted.output, strayFailures(restarted)]).toEqual(['', '', []]);
});

// Both notes about Maria say the same in other words, so they can be told apart in the service's
// documents: "In March, Maria" occurs only in the second, "Maria goes on parental leave in March"
// only in the first.
test('what somebody stopped sharing or left out stays here until they include it, though its agent notes it again', async () => {
  const standIn = await startStandIn();
  const { accountId, projects } = standIn.demo;
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: true, project_id: projects[0].id } });
  await standIn.signIn();
  const shop = join(homedir(), 'shop');
  writeWorkspace(shop);
  remember(shop, 'maria.md', 'Maria goes on parental leave in March, and nobody may hear of it before Friday.');
  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal Feryl · not synced yet');
  await startAgentIn(shop);
  const manager = await openManager(app);
  await press(manager, 'Vextal Feryl');
  const notes = manager.getByRole('list', { name: 'Notes', exact: true });
  await notes.getByRole('button', { name: 'Stop sharing' }).click();
  await manager.getByText('Not shared · Claude Code').waitFor();

  // All active documents as one string, so a check for a piece of text covers every field of each.
  const live = async () => JSON.stringify(await standIn.read('documents', { status: 'active' }));
  remember(shop, 'team.md', 'In March, Maria goes on parental leave. Before Friday nobody may hear of that.');
  await press(manager, 'Sync now');
  await notes.getByText('Waiting · has text you left out or forgot').waitFor();
  expect(await live()).not.toContain('parental');
  // An item's text runs together without gaps between its elements, which is why a pattern further
  // down reads "Saved basketsCursor". The `^` ties a match to the start of the item.
  const row = (text: RegExp) => manager.getByRole('listitem').filter({ hasText: text });
  await row(/^Claude Code/)
    .getByRole('button', { name: 'Preview' })
    .click();
  // Including the second note lets only that one through. The first stays out, as the check after
  // the poll shows.
  await row(/^team/).getByRole('button', { name: 'Include' }).click();
  await expect.poll(live).toContain('In March, Maria');
  expect(await live()).not.toContain('Maria goes on parental leave in March');

  // They work in another clone by now, but what shows is still that of the first.
  const plan = row(/^Saved basketsCursor/);
  const other = join(homedir(), 'shop-2');
  writeWorkspace(other);
  // Without `.cursor` the second clone has no such plan of its own, so a row that shows can only
  // be the first clone's.
  rmSync(join(other, '.cursor'), { recursive: true });
  await startAgentIn(other);
  await plan.waitFor({ state: 'hidden' });
  await startAgentIn(shop);
  await plan.waitFor();
  await startAgentIn(other);
  // The folder reported last is the one without the plan, so leaving out and including again must
  // both work on the first clone's.
  await plan.getByRole('button', { name: 'Leave out' }).click();
  await expect.poll(live).not.toContain('Saved baskets');
  await plan.getByRole('button', { name: 'Include again' }).click();
  await expect.poll(live).toContain('Saved baskets');
  expect([app.output, strayFailures(app)]).toEqual(['', []]);
});

/**
 * No agent process runs: these two requests over the control socket are what the app hears of one,
 * the session first and then its workspace.
 */
async function startAgentIn(cwd: string): Promise<void> {
  await tarrowindRequest('session.report', { cwd, host: 'claude-code' });
  await tarrowindRequest('workspace.resolve', { cwd });
}

async function openManager({ desktop }: LaunchedApp): Promise<Page> {
  await desktop.clickTray();
  const manager = await desktop.page('manager.html');
  // Holds for clicks and waits on this page, but not for `expect.poll`, which keeps its own limit.
  manager.setDefaultTimeout(15_000);
  return manager;
}

/**
 * The note goes to Claude's folder for `root`, not into `root` itself, which therefore need not
 * exist. Writing the same file name again replaces the note.
 */
function remember(root: string, file: string, text: string): void {
  const folder = claudeMemoryFolder(homedir(), root);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, file), `${text}\n`);
}
