/*
 * Checks that the engine keeps working while a drive with several registered folders does not
 * answer. Both tests share the home built by setUp, but differ in when the drive falls silent:
 * before the engine starts, or after a first sync in which its folders could still be read. Each
 * then compares what the engine knows of the folders with what was set up, and limits how often
 * the drive was asked. The second also goes through hook calls, a sync after a changed contract,
 * and the choice of a folder for memory sync.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { startBody } from '../context/resolve-runs/testing/scripted-runs.ts';
import { newRecord } from '../context/workspaces/records.ts';
import { writeRemoteControlSettings } from '../devices/phone-access/settings.ts';
import { callSocket } from '../engine/testing/call-socket.ts';
import { modules } from './modules.ts';
import { startEngine } from './testing/start-engine.ts';

const [shop] = demo.projects;

/**
 * One linked project here, and six on a drive, the first with a worktree here; Claude Code knows of a seventh. The folders
 * around the drive and the worktree are in use too.
 */
async function setUp() {
  const standIn = await startStandIn();
  await standIn.signIn();
  const at = (name: string) => join(homedir(), name);
  const around = [at('work'), at('trees')];
  const drive = at('work/drive');
  const away = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => join(drive, name));
  const ids = { account_id: demo.accountId, project_id: shop.id };
  const files = { '.vextal/config.json': JSON.stringify(ids), 'CONTRACT.md': '# Be kind\n' };
  const worktree = at('trees/worktree');
  const gitDir = join(drive, 'a/.git/worktrees/worktree');
  // These two files link both ways as git does it: "../.." leads from here to the .git folder of
  // "a", and gitdir points back to the worktree. The worktree lies here, but its repository is on
  // the drive.
  writeFiles(gitDir, { commondir: '../..', gitdir: join(worktree, '.git') });
  // The order matters: each record is a minute older than the one before, so the worktree is the
  // newest and "shop", at index 7, is seven minutes old. The tests expect lists in this order.
  const records = [worktree, ...away, at('shop')].map((root, index): [string, WorkspaceRecord] => {
    writeFiles(root, root === worktree ? { '.git': `gitdir: ${gitDir}` } : files);
    const binding_root = root === worktree ? join(drive, 'a') : root;
    // The folder here was used first.
    const last_seen_at = new Date(Date.now() - index * 60_000).toISOString();
    return [root, { ...newRecord(root, 'codex', last_seen_at), ...ids, explicitly_bound: true, binding_root }];
  });
  // These get no project ids and no binding, which is why the second test expects the mode "none"
  // for them.
  for (const root of around) records.push([root, newRecord(root, 'codex')]);
  writeFiles(homedir(), {
    '.config/vextal/workspaces.json': JSON.stringify({ version: 1, workspaces: Object.fromEntries(records) }),
    '.claude.json': JSON.stringify({ projects: { [join(drive, 'g')]: {} } }),
  });
  await writeRemoteControlSettings({ enabled: true, workspace_roots: [...away, at('shop')] });
  return { standIn, around, drive, away, worktree, here: at('shop'), records: Object.fromEntries(records) };
}

test('the app starts while a drive is silent, and knows all its folders as before', async () => {
  const { drive, here, records } = await setUp();
  // The silence begins before the engine exists, so it has only the stored records to go by.
  const { asked } = silence(drive);
  const { engine } = await startEngine({ workspaces: modules.workspaces });
  expect(await callSocket('session.report', { cwd: here, host: 'codex' })).toEqual({ registered: false });
  const known = engine.services.workspaces.registry.list().filter(({ root }) => root !== here);
  // The folder that was just reported is left out on both sides; the rest must equal the stored
  // records field by field.
  const { [here]: _, ...others } = records;
  expect(Object.fromEntries(known.map((record) => [record.root, record]))).toEqual(others);
  // Six folders lie on the drive, so asking once for each would already break this limit.
  expect(asked.length).toBeLessThan(3);
});

test('nothing waits for a drive that falls silent, and its folders are not taken for missing', async () => {
  const { standIn, around, drive, away, worktree, here } = await setUp();
  const { engine } = await startEngine({ workspaces: modules.workspaces });
  const { registry, sync } = engine.services.workspaces;
  // This pass runs while the drive still answers, so the engine can learn what it has to rely on
  // afterwards.
  await sync.syncNow('first');
  const { asked } = silence(drive);

  const shown = async () => {
    const rows = await engine.projects.listWorkspaces();
    return rows.map(({ root, root_exists, git_topology, binding_mode }) => [
      root,
      root_exists && git_topology !== 'unknown' && binding_mode,
    ]);
  };
  const all = [[worktree, 'inherited'], ...[...away, here].map((root) => [root, 'owner'])];
  all.push(...around.map((root) => [root, 'none']));
  expect(await shown()).toEqual(all);
  expect(await callSocket('workspace.remote-reporting', { cwd: here })).toEqual({ allowed: true });
  // Nor may an agent that is at work there keep the others from their hooks.
  for (const cwd of [away[0], worktree]) {
    const there = { cwd, host: 'codex' };
    await expect(callSocket('session.report', there)).rejects.toThrow('does not answer');
    await expect(callSocket('resolve.start', startBody(there))).rejects.toThrow(/^5/);
  }
  // Without the remotes of what lies on the drive, this would be another project's folder.
  await expect(callSocket('resolve.start', startBody({ cwd: around[0] }))).rejects.toThrow(/^5/);
  // The same folder as just refused, but now the caller names the project, so nothing has to be
  // worked out from the drive.
  const linked = startBody({ cwd: around[0], project_id: shop.id });
  expect(await callSocket('resolve.start', linked)).toMatchObject({ state: 'running' });

  // Cleared so that the counts below cover only what the changed contract and the second sync
  // cause.
  await standIn.clearRequests();
  writeFiles(here, { 'CONTRACT.md': '# Be kinder\n' });
  await registry.proactiveCycle();
  await sync.syncNow('second');
  for (const path of ['/projects/resolve', '/workspace-contract/sync']) {
    // Seven folders with files of their own are bound to this one project, yet one request to each
    // path has to do.
    expect(await standIn.requests({ path })).toHaveLength(1);
  }
  const feryl = { enrolled: true, active: true, project_id: shop.id };
  await standIn.update('accounts', demo.accountId, { feryl });
  // Of the folders bound as owner, this is the only one that does not lie on the silent drive.
  expect(await engine.memorySync.resolveFerylContext()).toMatchObject({ ferylRoot: here });
  // Asked again after the sync, since that pass must not have marked the drive's folders as
  // missing either.
  expect(await shown()).toEqual(all);
  expect(asked.length).toBeLessThan(3);
});
