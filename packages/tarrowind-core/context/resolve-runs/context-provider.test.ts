import { homedir } from 'node:os';
import { join } from 'node:path';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test, vi } from 'vitest';
import { type ContextRequest, createResolveContextProvider } from './context-provider.ts';
import { normaliseWorkspaceSignals } from './requests/workspace-signals.ts';

async function setUp() {
  const standIn = await startStandIn();
  const { token, config } = await standIn.signIn();
  const cwd = join(homedir(), 'shop');
  await ensureFolder(cwd);
  const keeper = { ready: true };
  const provider = createResolveContextProvider({
    accountStatus: async () => (keeper.ready ? { ready: true, accountId: config.account_id } : { ready: false }),
    getToken: async () => token,
  });
  const provide = (changes: Partial<ContextRequest> = {}) =>
    provider({ cwd, project_id: undefined, workspace_signals: undefined, ...changes });
  const setOrigin = (url: string) => replaceFile(join(cwd, '.git', 'config'), `[remote "origin"]\n\turl = ${url}\n`);
  return { standIn, keeper, cwd, provide, setOrigin };
}

const later = (ms: number) => vi.setSystemTime(Date.now() + ms);

test('the binding names account and project, unless the request names one; a change shows after 30 s', async () => {
  const { cwd, provide } = await setUp();
  later(0);
  await writeWorkspaceBinding(cwd, { account_id: 'team', project_id: 'shop' });
  const context = await provide();
  expect(context).toMatchObject({ accountId: 'team', projectId: 'shop', api: { defaultAccountId: 'team' } });
  expect(context.resolveLegacyContext).toBeUndefined();
  expect((await provide({ project_id: null })).projectId).toBeNull();

  await writeWorkspaceBinding(cwd, { account_id: 'team', project_id: 'tides' });
  later(29_999);
  expect((await provide()).projectId).toBe('shop');
  later(1);
  expect((await provide()).projectId).toBe('tides');
  expect((await provide()).api).toBe(context.api);
});

test("the folder's own remotes stand in for those that the request lacks", async () => {
  const { provide, setOrigin } = await setUp();
  await setOrigin('https://robin:secret@git.example/local.git');
  const remotesFor = async (workspace_signals: unknown) =>
    (await provide({ workspace_signals })).workspaceSignals.git_remotes;
  expect(await remotesFor(7)).toEqual(['git.example/local']);
  expect(await remotesFor({ git_remotes: ['host/given'] })).toEqual(['host/given']);
  expect(await remotesFor({ git_remote: 'host/given', git_remotes: [] })).toEqual(['git.example/local', 'host/given']);
});

test('the project of an unbound folder is asked for on demand, and each answer holds for five minutes', async () => {
  const { standIn, provide, setOrigin } = await setUp();
  const [shop] = standIn.demo.projects;
  const match = async () => (await provide()).resolveLegacyContext!();
  expect((await provide({ project_id: null })).resolveLegacyContext).toBeUndefined();
  await expect(match()).rejects.toMatchObject({ code: 'WORKSPACE_INACTIVE' });

  await setOrigin(`https://${shop.remote}.git`);
  await standIn.fault({ path: '/projects/resolve', status: 503, times: 1 });
  await expect(match()).rejects.toMatchObject({ code: 'WORKSPACE_INACTIVE' });
  later(5 * 60_000);
  await expect(match()).rejects.toMatchObject({ code: 'PROJECT_RESOLUTION_UNAVAILABLE' });
  await expect(match()).rejects.toMatchObject({ code: 'PROJECT_RESOLUTION_UNAVAILABLE' });
  later(5 * 60_000);
  const expected = { accountId: standIn.demo.accountId, projectId: shop.id };
  expect(await Promise.all([match(), match()])).toMatchObject([expected, expected]);
  expect(await standIn.requests({ path: '/projects/resolve' })).toHaveLength(3);
});

test('without a sign-in it fails, but not a moment longer', async () => {
  const { keeper, provide } = await setUp();
  keeper.ready = false;
  await expect(provide()).rejects.toThrow(/^not signed in$/);
  process.env.VEXTAL_CONFIG_FILE = join(homedir(), 'none.json');
  later(30_000);
  await expect(provide()).rejects.toThrow('not signed in — Vextal configuration is unavailable');
  delete process.env.VEXTAL_CONFIG_FILE;
  keeper.ready = true;
  await expect(provide()).resolves.toMatchObject({ projectId: null });
});

test('signals have one form, which a second pass leaves alone', () => {
  const signals = normaliseWorkspaceSignals(
    {
      cwd: ' ',
      git_remote: 'git@host:B/b.git',
      git_remotes: ['https://host/a.git/', 'ssh://git@host:22/c', 'host/B/b', ' ', 4],
      git_branch: ' main ',
      changed_files: ['b', ' B ', 'a', 'b', '', null],
    },
    '/shop/../cart',
  );
  expect(signals).toEqual({
    cwd: '/cart',
    git_remote: 'host/22/c',
    git_remotes: ['host/22/c', 'host/a', 'host/B/b'],
    git_branch: 'main',
    changed_files: ['a', 'b', 'B'],
  });
  expect(normaliseWorkspaceSignals(signals, '/elsewhere')).toEqual(signals);
});
