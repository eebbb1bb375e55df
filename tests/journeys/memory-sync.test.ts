/*
 * Follows one folder with sixty memories through syncing, where fifty fit, and then through
 * choosing, deleting, importing and sharing. What the manager window shows is compared with what
 * the service stores and with the files in the checkout. The steps share that folder and the list
 * of titles, so their order matters: the memory that is included by hand is the one deleted next.
 * At the end several other checkouts of the same project receive the memories at once.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { press } from '../../app/testing/user-steps.ts';
import { addOrigin, checkoutAtHome } from '../../packages/tarrowind-core/context/workspaces/testing/folders.ts';
import { AT_LOGIN, launch, strayFailures, trayLines } from './testing/journey.ts';

test('someone with more memories than fit chooses among them, and deletes one only on purpose', async () => {
  const standIn = await startStandIn();
  const { accountId, projects } = standIn.demo;
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: true, project_id: projects[0].id } });
  await standIn.signIn();
  const root = folderWithMemories(60);
  // The clone with the project's remote lies inside the folder, while none is given for the folder
  // itself. That is why it has to be linked by hand further down.
  checkoutAtHome('shop/api', projects[0].remote);
  const liveTitles = async () =>
    (await standIn.read('documents', { source: 'sync', kind: 'memory', status: 'active' })).map(({ title }) => title);

  // The agent's session makes the folder known. It merely holds a clone, and the tray leads to the screen that says so.
  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal Feryl · not synced yet');
  // These two requests take the part of an agent's hook, talking to the running app over its
  // control socket.
  await tarrowindRequest('session.report', { cwd: root, host: 'claude-code' });
  await tarrowindRequest('workspace.resolve', { cwd: root });
  await app.desktop.clickTray('Vextal Feryl · not synced yet');
  const manager = await app.desktop.page('manager.html');
  manager.setDefaultTimeout(60_000);
  await manager.getByText(memoryFailures.notSetUp).waitFor();
  await press(manager, 'Projects');
  app.desktop.queuePick(root);
  await press(manager, 'Link a folder');
  await press(manager, 'Link project');
  await press(manager, 'Vextal Feryl');
  await press(manager, 'Sync now');
  await manager.getByRole('heading', { name: '50 notes fit; 10 more found — pick what matters' }).waitFor();
  // The heading tells what the app has counted; this asks the service whether just as many have
  // arrived.
  await expect.poll(async () => (await liveTitles()).length).toBe(50);
  await expect
    .poll(() => trayLines(app))
    .toContainEqual(expect.stringMatching(/^Vextal Feryl · synced .* 1 needs attention$/));

  // One from beyond the cap takes the place of another.
  const row = (list: string, title: string) =>
    manager.getByRole('list', { name: list, exact: true }).getByRole('listitem').filter({ hasText: title });
  // Which ten are left over is not fixed here, so the test reads a title from the list instead of
  // naming one.
  const wanted = /Topic \d\d/.exec(await row('Found but not synced', 'Topic').first().innerText())?.[0] ?? '';
  await row('Found but not synced', wanted).getByRole('button', { name: 'Include' }).click();
  await row('Fits', wanted).getByText('Included by you').waitFor();
  // The count has to stay at 50, so including this one must have taken another out.
  expect(await liveTitles()).toSatisfy((titles: string[]) => titles.length === 50 && titles.includes(wanted));

  const deleteButton = row('Notes', wanted).getByRole('button', { name: 'Delete' });
  // The first attempt is cancelled, the second left open, and the memory must survive both until
  // the dialog's own button is pressed.
  await deleteButton.click();
  await press(manager, 'Cancel');
  await deleteButton.click();
  expect(await liveTitles()).toContain(wanted);
  await manager.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await manager.getByText('Deleted · Claude Code').first().waitFor();
  expect(await standIn.read('documents', { title: wanted })).toEqual([]);
  // Three presses of buttons named Delete may lead to one request and no more.
  expect(await standIn.requests({ method: 'DELETE', path: '/feryl/memory' })).toHaveLength(1);

  // What the main process refuses is told in its own words.
  writeFileSync(join(homedir(), 'empty.md'), '');
  app.desktop.queuePick(join(homedir(), 'empty.md'));
  await press(manager, 'Import Cursor memories export…');
  await manager.getByRole('alert').getByText('No memories found in that file.').waitFor();

  // What a person writes for the team comes without the memories that their editor still has, until they allow those.
  const rules = join(root, 'AGENTS.md');
  const written = () => readFileSync(rules, 'utf8');
  const memories = written();
  expect(memories).toContain('Topic');
  // Each round saves the old memories again with a longer ending, like an editor with a stale
  // copy. The file has to shrink to the person's own lines: first one, then two.
  for (const lines of ['Use tabs.\n', 'Use tabs.\nMind the tides.\n']) {
    writeFileSync(rules, memories + lines);
    await expect.poll(written).toBe(lines);
  }
  await press(manager, 'Sync now');
  // Meanwhile Cursor has them in a rule, which its team doesn't get with the others.
  await manager.getByRole('button', { name: 'Allow sharing' }).waitFor();
  const agents = manager.getByRole('region', { name: 'Agents', exact: true }).getByRole('listitem');
  await agents.filter({ hasText: 'Cursor' }).getByText('Memory shared').waitFor();
  expect(readFileSync(join(root, '.cursor/rules/vextal-shared-memory.mdc'), 'utf8')).toContain('Topic');
  // These options list files that are neither tracked nor ignored. The folder's .gitignore lets
  // .cursor/rules through, so the shared rule has to be ignored by other means to be missing from
  // the list.
  const seen = ['ls-files', '--others', '--exclude-standard', '.cursor'];
  expect(execFileSync('git', seen, { cwd: root, encoding: 'utf8' })).toBe('.cursor/rules/tabs.mdc\n');
  await press(manager, 'Allow sharing');
  // The person's lines stay at the top and the memories follow; the s flag lets the dots cross
  // line breaks.
  await expect.poll(written).toMatch(/^Use tabs\.\nMind the tides\.\n.+Topic/s);

  // Agents that start together in other checkouts all find the memories there.
  const { main, worktree } = checkoutWithWorktree(homedir());
  // A worktree shares the configuration of its main checkout, so this one remote serves both.
  addOrigin(main, projects[0].remote);
  const checkouts = [
    checkoutAtHome('shop-2', projects[0].remote),
    main,
    worktree,
    checkoutAtHome('shop-3', projects[0].remote),
  ];
  // The reports go out together and not in turn, so that the checkouts are served side by side.
  await Promise.all(checkouts.map((cwd) => tarrowindRequest('session.report', { cwd, host: 'claude-code' })));
  const tells = (folder: string) => JSON.stringify(readFiles(folder, /^\.git|feryl-agents/)).includes('Topic');
  // The filter keeps the order, so the lists are equal once every checkout has the memories, and a
  // failure shows which one lacks them.
  await expect.poll(() => checkouts.filter(tells)).toEqual(checkouts);
  expect([app.output, strayFailures(app)]).toEqual(['', []]);
});

function folderWithMemories(count: number): string {
  const root = checkoutAtHome('shop');
  // The pattern ignores what is in .cursor and not the folder itself, because Git cannot let a
  // file through again when its parent folder is ignored.
  writeFiles(homedir(), {
    '.cursor/mcp.json': '{}',
    'shop/.gitignore': '.cursor/*\n!.cursor/rules\n!.cursor/rules/**\n',
    'shop/.cursor/rules/tabs.mdc': 'Use tabs.\n',
  });
  const folder = claudeMemoryFolder(homedir(), root);
  mkdirSync(folder, { recursive: true });
  // Counting from 10 gives 60 memories the numbers 10 to 69. With two digits each, no title is
  // part of another, which the search by contained text relies on.
  for (let number = 10; number < 10 + count; number++) {
    writeFileSync(
      join(folder, `topic-${number}.md`),
      `---\nname: Topic ${number}\n---\nrule${number} holds${number}\n`,
    );
  }
  return root;
}
