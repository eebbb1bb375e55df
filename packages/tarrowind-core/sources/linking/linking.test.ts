import { existsSync, readFileSync, renameSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { workspaceBindingPath, writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test, vi } from 'vitest';
import { link, linkedSource, scanToRest, startCoordinator } from '../testing/linked-source.ts';

const origin = (name: string) => `[remote "origin"]\n\turl = git@host:${name}.git\n`;

test('the checkouts in a folder become sources with a binding each, and outlast a restart', async () => {
  const { standIn, coordinator } = await linkedSource();
  const folder = temporaryFolder();
  writeFiles(folder, {
    'b/.git/config': origin('b'),
    'a/.git/config': origin('a'),
    '.cache/.git/config': '',
    'plain/x': '',
  });
  const { planId, bindingFiles } = await coordinator.discover(folder);
  const { projectId, sources } = await coordinator.confirmLink({
    planId,
    accountId: demo.accountId,
    projectName: ' Two ',
  });

  expect(await standIn.read('projects', { name: 'Two' })).toMatchObject([
    { id: projectId, sources: [{ remote_identity: 'host/a' }, { remote_identity: 'host/b' }] },
  ]);
  expect(bindingFiles.map((file) => JSON.parse(readFileSync(file, 'utf8')).project_id)).toEqual([projectId, projectId]);
  expect((await startCoordinator()).list().slice(1)).toEqual(sources);
  await expect(coordinator.confirmLink({ planId, accountId: demo.accountId })).rejects.toThrow('missing or expired');
});

test('of two clones of one remote the later is linked, and the result says so', async () => {
  const { coordinator } = await linkedSource();
  const folder = temporaryFolder();
  writeFiles(folder, { 'a/.git/config': origin('shop'), 'b/.git/config': origin('shop') });
  expect((await link(coordinator, folder)).map(({ root }) => basename(root))).toEqual(['b']);
});

test.each([
  ['gone', true],
  ['being scanned', false],
])('a folder that was moved, and then added again, is no longer called %s', async (_state, fails) => {
  const { coordinator, sourceId, root } = await linkedSource({ '.git/config': origin('shop') });
  const moved = join(temporaryFolder(), 'shop');
  if (!fails) await coordinator.scan(sourceId);
  renameSync(root, moved);
  if (fails) expect((await scanToRest(coordinator, sourceId)).message).toBe(projectFailures.sourceGone);

  expect(await link(coordinator, moved)).toMatchObject([{ sourceId, root: moved }]);
  expect(coordinator.status(sourceId)).toEqual([]);
  expect((await scanToRest(coordinator, sourceId)).phase).toBe('completed');
});

test('a source that was removed in Vextal makes way for the new one of its folder', async () => {
  const { standIn, coordinator, root } = await linkedSource();
  const [other] = await link(coordinator, temporaryFolder());
  await standIn.update('projects', demo.projects[0].id, { sources: [] });
  const [renewed] = await link(coordinator, root);
  expect((await startCoordinator()).list()).toEqual([other, renewed]);
});

test('the home folder and a preview five minutes old are refused before any request', async () => {
  const { standIn, coordinator } = await linkedSource();
  await standIn.clearRequests();
  await expect(link(coordinator, homedir())).rejects.toThrow('is your home folder or above it');
  const { planId, expiresAt } = await coordinator.discover(temporaryFolder());
  vi.spyOn(Date, 'now').mockReturnValue(Date.parse(expiresAt));
  await expect(coordinator.confirmLink({ planId, accountId: demo.accountId })).rejects.toThrow('missing or expired');
  expect(await standIn.requests()).toEqual([]);
});

test.each([
  [demo.projects[0].id, false],
  [demo.projects[1].id, true],
])('disconnecting removes its own binding only (%#)', async (project_id, stays) => {
  const { coordinator, sourceId, root } = await linkedSource();
  await writeWorkspaceBinding(root, { account_id: demo.accountId, project_id });
  await coordinator.disconnect(sourceId);
  expect([existsSync(workspaceBindingPath(root)), (await startCoordinator()).list()]).toEqual([stays, []]);
});

test.each([
  '{"version": 1, "sour',
  '{"version": 2, "installationId": "i", "sources": {}, "queue": {}}',
  '{"version": 1, "installationId": "i", "sources": {"a": null}, "queue": {}}',
])('the state file %s is kept aside, not written over', async (text) => {
  writeFiles(userConfigPath(), { 'local-sources.json': text });
  const { coordinator } = await linkedSource();
  expect(coordinator.list()).toHaveLength(1);
  const aside = Object.entries(readFiles(userConfigPath())).filter(([name]) => name.includes('.unread-'));
  expect(aside.map(([, kept]) => kept)).toEqual([text]);
});
