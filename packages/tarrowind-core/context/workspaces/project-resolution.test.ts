/*
 * Checks which project a folder gets when a stubbed service answers or fails, and which hazard
 * follows from how it was matched.
 */
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { expect, test } from 'vitest';
import { accountMismatchPolicy, resolveFolderProject } from './project-resolution.ts';
import { folderAtHome } from './testing/folders.ts';

test('a project that the service names without a reason counts as configured', async () => {
  // Were the reason left at 'none', accountMismatchPolicy would give a folder with a remote no
  // hazard, where 'config' gives 'warn'.
  const api = { resolveProject: async () => ({ project_id: 'p', name: 'Shop', account_id: 'a', reason: 'none' }) };
  expect(await resolveFolderProject(api, folderAtHome('app'), null)).toMatchObject({
    project_id: 'p',
    reason: 'config',
  });
});

test('the fallback project serves only a folder that is bound to it', async () => {
  const api = { resolveProject: () => Promise.reject(new Error('fetch failed')) };
  const folder = folderAtHome('app');
  const server_failure = { kind: 'network' };
  // Nothing binds the folder yet, so the fallback 'p' is dropped; the rejection comes back as
  // server_failure instead of being thrown.
  expect(await resolveFolderProject(api, folder, 'p')).toMatchObject({
    project_id: null,
    reason: 'none',
    server_failure,
  });
  // Has to follow the unbound case, since both use the same folder.
  await writeWorkspaceBinding(folder, { account_id: 'a', project_id: 'p' });
  expect(await resolveFolderProject(api, folder, 'p')).toMatchObject({
    project_id: 'p',
    reason: 'config',
    server_failure,
  });
  // The binding names 'p' and the fallback is 'other', so neither is used.
  expect(await resolveFolderProject(api, folder, 'other')).toMatchObject({ project_id: null });
});

// Without a remote the reason is not looked at; allowing mismatches only softens 'local-path' from
// 'block' to 'warn'.
test.each([
  ['local-path', true, false, 'block'],
  ['local-path', true, true, 'warn'],
  ['local-path', false, false, 'none'],
  ['config', true, false, 'warn'],
  ['git-remote', true, false, 'none'],
])(
  'matched by %s, with a remote: %s, mismatches allowed: %s, the hazard is %s',
  (reason, hasGitRemote, allow, hazard) => {
    const resolution = { project_id: 'p', project_name: null, account_id: 'a', reason, hasGitRemote };
    expect(accountMismatchPolicy(resolution, allow)).toBe(hazard);
  },
);
