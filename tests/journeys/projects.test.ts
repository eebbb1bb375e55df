import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { press } from '../../app/testing/user-steps.ts';
import { AT_LOGIN, launch, strayFailures, trayLines } from './testing/journey.ts';

test('a worktree is linked to a new project through a failure, and its folder scanned without giving its text away', async () => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  execFileSync('git', ['-C', main, 'remote', 'add', 'origin', 'https://git.example/harbor/ferry.git']);
  writeFiles(main, {
    'README.md': '# Ferry\n\nMARKER',
    'docs/fares.md': '# Fares\n\nChildren travel free.',
    'fares.ts': '// MARKER\nexport function fare() { return round("MARKER"); }\nfunction round(_: string) {}',
  });
  const standIn = await startStandIn();
  await standIn.signIn();
  const app = await launch(AT_LOGIN);
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  await app.desktop.clickTray();
  const manager = await app.desktop.page('manager.html');
  const answer = (name: string) => manager.getByRole('alertdialog').getByRole('button', { name }).click();

  app.desktop.queuePick(homedir());
  await press(manager, 'Add project');
  const dialog = manager.getByRole('dialog');
  await dialog.getByText(projectFailures.folderTooBroad).waitFor();
  expect(await dialog.getByRole('button', { name: 'Create a new project' }).count()).toBe(0);
  await press(manager, 'Cancel');
  app.desktop.queuePick(worktree);
  await press(manager, 'Link a folder');
  await manager.getByText(`Git worktree ${worktree} will use the owner workspace at ${main}.`).waitFor();
  await press(manager, 'Create a new project');
  await manager.getByRole('textbox', { name: 'New project name' }).fill('Ferry');
  await standIn.fault({ method: 'POST', path: '/projects', delayMs: 1000 });
  await press(manager, 'Create and link project');
  await expect.poll(() => standIn.requests({ method: 'POST', path: '/projects' })).toHaveLength(1);
  await standIn.fault({ path: '/me', status: 503 });
  await dialog.getByRole('alert').waitFor();
  await standIn.clearFaults();
  await press(manager, 'Link project');
  await manager.getByText('1 local folder across 1 linked project').waitFor();
  expect(await standIn.read('projects', { name: 'Ferry' })).toHaveLength(1);
  expect([main, worktree].map((folder) => existsSync(workspaceBindingPath(folder)))).toEqual([true, false]);

  // An agent starts in the worktree. Neither checkout is in conflict with anything, although no project has their remote.
  await tarrowindRequest('session.report', { cwd: worktree, host: 'codex' });
  await press(manager, 'Scan again');
  await manager.getByRole('button', { name: /Personal workspace/ }).click();
  await manager.getByText('Show 2 active checkouts and their project links').click();
  await expect.poll(() => manager.getByRole('button', { name: 'Allow phone access', disabled: false }).count()).toBe(2);
  await manager.getByText('Resolved', { exact: true }).waitFor();
  await expect.poll(() => trayLines(app)).toContain('Projects: 1 project linked…');
  expect(app.log()).not.toContain('wrong_account');

  // A colleague moves the project to their team, where hooks can't find it until the folder is linked there.
  const team = await standIn.seed('accounts', { name: 'Harbor Team' });
  const [ferry] = await standIn.read('projects', { name: 'Ferry' });
  await standIn.update('projects', ferry!.id, { account_id: team.id });
  await press(manager, 'Scan again');
  await manager.getByText('2 folders have conflicting project links').waitFor();
  await expect.poll(() => trayLines(app)).toContain('Projects: 1 project linked · review needed…');
  await press(manager, 'Change project for main');
  await dialog.getByRole('radio', { name: 'Ferry', checked: true }).waitFor();
  await press(manager, 'Link project');
  await manager.getByRole('button', { name: /Harbor Team/ }).click();
  await manager.getByText('Resolved', { exact: true }).waitFor();

  await press(manager, 'Add as local source');
  await answer('Add source');
  await press(manager, 'Scan now');
  await answer('Scan now');
  await manager.getByText('Finding files…').waitFor();
  await manager.getByText('Completed', { exact: true }).waitFor();
  await manager.getByRole('checkbox', { name: 'Refresh when idle', checked: true }).waitFor();
  await manager.getByText('Choose knowledge files (2 found)').click();
  await manager.getByRole('checkbox', { name: 'docs/fares.md' }).check();
  await press(manager, 'Sync selected knowledge');
  await manager.getByText('1 synced · 0 unchanged').waitFor();

  const received = JSON.stringify([await standIn.read('scans'), await standIn.read('documents', { source: 'sync' })]);
  expect(received).toMatch(/"calleeName":"round".*Children travel free/);
  expect(received).not.toMatch(new RegExp(`MARKER|${main}`));
  let edits = 0;
  const editAndLook = () => {
    writeFiles(main, { [`${edits++}.ts`]: '' });
    return readFileSync(userConfigPath('local-sources.json'), 'utf8');
  };
  await expect.poll(editAndLook, { interval: 500, timeout: 30_000 }).toContain('"lastChangedAt": "');

  await press(manager, 'Home');
  await manager
    .getByRole('listitem')
    .filter({ hasText: /Ferry.*1 linked folder/ })
    .waitFor();
  await press(manager, 'Projects');
  await press(manager, 'Disconnect');
  await answer('Disconnect');
  await manager.getByText('across 0 linked projects').waitFor();
  await expect.poll(() => trayLines(app)).toContain('Projects: setup needed…');

  // The clone of a stranger's repository names a project that is none.
  const clone = join(homedir(), 'clone');
  const link = { account_id: standIn.demo.accountId, project_id: { toString: 1 } };
  writeFiles(clone, { '.vextal/config.json': JSON.stringify(link) });
  await tarrowindRequest('session.report', { cwd: clone, host: 'codex' });
  await press(manager, 'Scan again');
  await manager.getByText(clone).first().waitFor();
  expect(strayFailures(app)).toEqual([]);
});
