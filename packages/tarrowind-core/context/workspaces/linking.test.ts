/** The engine with its real services, real checkouts and the stand-in, as the Projects screen and the hooks use it. */

import { cpSync, existsSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, utimesSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import { isOwnSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree, moveToBareClone } from '@tarrowind/shared/testing/git-worktree.ts';
import { workspaceBindingPath, writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test } from 'vitest';
import type { EngineModules } from '../../control-room/modules.ts';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { callSocket } from '../../engine/testing/call-socket.ts';
import type { LocalSourceCoordinator } from '../../sources/coordinator.ts';
import { buildSourceServices } from '../../sources/services.ts';
import { buildWorkspaceServices } from '../services.ts';
import { addOrigin, checkoutAtHome, folderAtHome } from './testing/folders.ts';

const [shop, tides] = demo.projects;
const inShop = { account_id: demo.accountId, project_id: shop.id };

async function signedInEngine(modules: Partial<EngineModules> = {}) {
  const standIn = await startStandIn();
  await standIn.signIn();
  const { engine, notices } = await startEngine({ workspaces: buildWorkspaceServices, ...modules });
  const link = (folder: string) => engine.links.linkWorkspace(folder, demo.accountId, shop.id);
  return { standIn, engine, notices, link };
}

describe('hooks', () => {
  test('without the service the project comes from the binding, and the status keeps the account', async () => {
    const { standIn, link } = await signedInEngine();
    const root = checkoutAtHome('shop', shop.remote);
    await link(root);
    await standIn.stop();
    const soon = new Date(Date.now() + 1000);
    utimesSync(workspaceBindingPath(root), soon, soon);

    expect(await callSocket('workspace.resolve', { cwd: root })).toMatchObject({
      project_id: shop.id,
      reason: 'config',
      cached: false,
      server_failure: { kind: 'network' },
    });
    expect(await callSocket('status.get')).toMatchObject({ workspaces: [{ root, ...inShop, hazard: 'none' }] });
  });

  test("a worktree resolves to its bound checkout's project, which no remote gives away", async () => {
    const { link } = await signedInEngine();
    const { main, worktree } = checkoutWithWorktree(homedir());
    await link(main);
    expect(await callSocket('workspace.resolve', { cwd: worktree })).toMatchObject({ project_id: shop.id });
    expect(await callSocket('status.get')).toMatchObject({
      workspaces: [
        { root: main, ...inShop },
        { root: worktree, ...inShop },
      ],
    });
  });
});

describe('links', () => {
  test('linking a worktree binds its owner, and the family shows the link and the unlink together', async () => {
    const { engine, link } = await signedInEngine();
    const { main, worktree } = checkoutWithWorktree(homedir());
    const records = () => engine.services.workspaces.registry.list();
    await callSocket('workspace.resolve', { cwd: worktree });

    const linked = { ...inShop, explicitly_bound: true, binding_root: main };
    expect(await link(worktree)).toMatchObject({ root: main, ...linked, project_name: shop.name, host: 'tarrowind' });
    expect(JSON.parse(readFileSync(workspaceBindingPath(main), 'utf8'))).toEqual({
      ...inShop,
      account_name: demo.accountName,
    });
    expect(readFiles(worktree, /^\.git$/)).toEqual({});
    expect(records()).toMatchObject([{ root: worktree, ...linked }, { root: main }]);

    await expect(engine.links.unlinkWorkspace(worktree)).rejects.toThrow(`inherits its Vextal project from ${main}.`);
    await expect(engine.links.unlinkWorkspace(folderAtHome('main', 'src'))).rejects.toThrow(`binding from ${main}.`);
    expect(existsSync(workspaceBindingPath(main))).toBe(true);

    const unlinked = { explicitly_bound: false, account_id: null, project_id: null };
    expect(await engine.links.unlinkWorkspace(main)).toMatchObject({ root: main, ...unlinked });
    expect(records()).toMatchObject([unlinked, unlinked]);
    expect(existsSync(workspaceBindingPath(main))).toBe(false);
    await expect(engine.links.unlinkWorkspace(main)).rejects.toThrow('no direct local Vextal binding');
  });

  test("a bare clone's worktree is linked and unlinked by itself, unless it only says that it is one", async () => {
    const { engine, link } = await signedInEngine();
    const { worktree } = checkoutWithWorktree(homedir());
    const clone = moveToBareClone(homedir(), 'shop.git');
    writeFiles(homedir(), { 'unpacked/.git': `gitdir: ${clone}/worktrees/feature` });
    await expect(link(join(homedir(), 'unpacked'))).rejects.toThrow('Cannot safely link');

    expect(await link(worktree)).toMatchObject({ root: worktree, binding_root: worktree, ...inShop });
    expect(await engine.projects.listWorkspaces()).toMatchObject([{ binding_mode: 'owner', git_topology: 'main' }]);
    expect(await engine.links.unlinkWorkspace(worktree)).toMatchObject({ root: worktree, project_id: null });
    expect(existsSync(workspaceBindingPath(worktree))).toBe(false);
  });

  test("a worktree that loses its own binding falls back to its owner's, and a checkout to its remote", async () => {
    const { engine, link } = await signedInEngine();
    const { main, worktree } = checkoutWithWorktree(homedir());
    await link(main);
    await writeWorkspaceBinding(worktree, { account_id: demo.accountId, project_id: 'another' });
    expect(await engine.links.unlinkWorkspace(worktree)).toMatchObject({
      root: worktree,
      binding_root: main,
      ...inShop,
    });
    addOrigin(main, shop.remote);
    expect(await engine.links.unlinkWorkspace(main)).toMatchObject({
      ...inShop,
      binding_root: null,
      reason: 'git-remote',
    });
  });

  test('a link made through a symbolic link binds the real folder, even when the service then fails', async () => {
    const { standIn, link } = await signedInEngine();
    const root = checkoutAtHome('shop', shop.remote);
    symlinkSync(root, join(homedir(), 'alias'));
    await standIn.fault({ path: '/projects/resolve', status: 503 });
    expect(await link(join(homedir(), 'alias'))).toMatchObject({
      root,
      ...inShop,
      project_name: shop.name,
      hazard: 'none',
    });
  });

  test('a link to a project with another remote is to be reviewed, and once kept it stands until something changes', async () => {
    const { standIn, engine, link } = await signedInEngine();
    const { main, worktree } = checkoutWithWorktree(homedir());
    addOrigin(main, 'git.example/robin/fork');
    await link(main);
    expect(await engine.status.scanWorkspaces()).toMatchObject([{ ...inShop, hazard: 'warn' }]);
    const written = statSync(workspaceBindingPath(main));
    await engine.services.workspaces.registry.keepLink(main);
    expect(statSync(workspaceBindingPath(main))).toEqual(written);
    expect(await callSocket('status.get')).toMatchObject({ workspaces: [{ ...inShop, hazard: 'none' }] });
    expect(await callSocket('workspace.resolve', { cwd: worktree })).toMatchObject({ hazard: 'none' });

    await engine.stop();
    // As with a link that was committed.
    cpSync(join(main, '.vextal'), join(worktree, '.vextal'), { recursive: true });
    const restarted = (await startEngine({ workspaces: buildWorkspaceServices })).engine;
    const hazards = async () => (await restarted.status.scanWorkspaces()).map(({ hazard }) => hazard);
    expect(await hazards()).toEqual(['none', 'none']);
    const copy = checkoutAtHome('copy', 'git.example/robin/tram');
    cpSync(join(main, '.vextal'), join(copy, '.vextal'), { recursive: true });
    await callSocket('workspace.resolve', { cwd: copy });
    expect(await hazards()).toEqual(['none', 'none', 'warn']);

    const team = await standIn.seed('accounts', { name: 'Team' });
    await standIn.update('projects', shop.id, { account_id: team.id });
    expect(await hazards()).toEqual(['warn', 'warn', 'warn']);
    await standIn.update('projects', shop.id, { account_id: demo.accountId });
    expect(await hazards()).toEqual(['none', 'none', 'warn']);
    writeFiles(main, { '.git/config': '[remote "origin"]\nurl = https://git.example/robin/punt.git' });
    expect(await hazards()).toEqual(['warn', 'warn', 'warn']);
    await restarted.services.workspaces.registry.keepLink(main);
    expect(await hazards()).toEqual(['none', 'none', 'warn']);
    await standIn.remove('projects', shop.id);
    expect(await hazards()).toEqual(['warn', 'warn', 'warn']);
  });

  test('a link is kept for the folder alone, not for the repositories inside it, and for each of those only once', async () => {
    const { engine, link } = await signedInEngine();
    const { registry } = engine.services.workspaces;
    const [above, till] = [folderAtHome('code'), checkoutAtHome('code/till', 'git.example/harbor/till')];
    const hazardsAfterWorkIn = async (cwd: string) => {
      await callSocket('workspace.resolve', { cwd });
      return (await engine.status.scanWorkspaces()).map(({ hazard }) => hazard);
    };
    await link(above);
    expect(await hazardsAfterWorkIn(till)).toEqual(['warn', 'warn']);
    const clinic = checkoutAtHome('code/clinic', 'git.example/bolt/clinic');
    await registry.keepLink(above);
    expect(await hazardsAfterWorkIn(clinic)).toEqual(['none', 'warn', 'warn']);
    await registry.keepLink(till);
    const secondClone = checkoutAtHome('code/old/till', 'git.example/harbor/till');
    expect(await hazardsAfterWorkIn(secondClone)).toEqual(['none', 'none', 'warn', 'none']);
  });

  test("a link to another project than the remote's holds in the record, the status and the row, marked for review", async () => {
    const { engine, link } = await signedInEngine();
    const root = checkoutAtHome('shop', shop.remote);
    const chosen = { root, account_id: demo.accountId, project_id: tides.id, hazard: 'warn' };
    const named = { ...chosen, project_name: tides.name, reason: 'git-remote' };
    expect(await engine.links.linkWorkspace(root, demo.accountId, tides.id)).toMatchObject(named);
    expect(await engine.status.scanWorkspaces()).toMatchObject([chosen]);
    expect(await engine.projects.listWorkspaces()).toMatchObject([named]);
    expect(await link(root)).toMatchObject({ ...inShop, project_name: shop.name, hazard: 'none' });
  });

  test.each([
    ['nobody', {}],
    ['another project by its remote', { git_remote: 'git.example/robin/ferry' }],
    ['another project by its path', { local_paths: ['/'] }],
  ])(
    'a repository that %s claims conflicts with nothing once it is linked to a project without a remote',
    async (_, claim) => {
      const { standIn, engine, notices } = await signedInEngine();
      const { main, worktree } = checkoutWithWorktree(homedir());
      addOrigin(main, 'git.example/robin/ferry');
      await standIn.seed('projects', { name: 'Older', ...claim });
      const { id } = await engine.projects.createSetupProject(demo.accountId, 'Ferry');
      await engine.links.linkWorkspace(main, demo.accountId, id);

      const resolved = { project_id: id, hazard: 'none' };
      const listings = () => standIn.requests({ method: 'GET', path: '/projects' });
      const before = await listings();
      for (const cwd of [main, worktree])
        expect(await callSocket('workspace.resolve', { cwd })).toMatchObject(resolved);
      // A hook waits for that, so it asks no second question.
      expect(await listings()).toEqual(before);
      expect(await engine.status.scanWorkspaces()).toMatchObject([resolved, resolved]);
      expect(notices).toEqual([]);

      const marked = { project_id: id, hazard: expect.not.stringMatching('none') };
      await standIn.update('projects', id, { git_remote: 'git.example/robin/tram' });
      expect(await engine.status.scanWorkspaces()).toMatchObject([marked, marked]);
      await engine.services.workspaces.registry.keepLink(main);
      expect(await engine.status.scanWorkspaces()).toMatchObject([resolved, resolved]);
      await standIn.update('projects', id, { git_remote: null });
      expect(await engine.status.scanWorkspaces()).toMatchObject([resolved, resolved]);

      const newer = await engine.projects.createSetupProject(demo.accountId, 'Tram');
      const relinked = await engine.links.linkWorkspace(main, demo.accountId, newer.id);
      expect(relinked).toMatchObject({ project_id: newer.id, hazard: 'none' });
    },
  );

  test('a folder linked by itself stands by itself, whatever the repository around it belongs to', async () => {
    const { engine } = await signedInEngine();
    const root = checkoutAtHome('shop', shop.remote);
    const web = folderAtHome('shop/apps/web');
    await callSocket('workspace.resolve', { cwd: root });
    const { id } = await engine.projects.createSetupProject(demo.accountId, 'Web');
    await engine.links.linkWorkspace(web, demo.accountId, id);
    const resolve = (cwd: string) => callSocket('workspace.resolve', { cwd });
    expect(await resolve(folderAtHome('shop/apps/web/src'))).toMatchObject({ project_id: id });
    expect(await resolve(folderAtHome('shop/apps'))).toMatchObject({ project_id: shop.id });
    expect(await engine.projects.listWorkspaces()).toMatchObject([
      { root, owner_root: root, ...inShop, binding_mode: 'automatic' },
      { root: web, owner_root: web, project_id: id, binding_mode: 'owner' },
    ]);
  });

  test('connecting a source links its folder and disconnecting it unlinks it, for all checkouts at once', async () => {
    const { engine, link } = await signedInEngine({ sources: buildSourceServices });
    const { main, worktree } = checkoutWithWorktree(homedir());
    await link(main);
    await callSocket('workspace.resolve', { cwd: worktree });
    const projects = () => engine.services.workspaces.registry.list().map(({ root, project_id }) => [root, project_id]);

    const { planId } = await engine.localSources.coordinator.discover(main);
    const request = { planId, accountId: demo.accountId, projectId: tides.id };
    const { sources } = await engine.localSources.linkLocalSources(request);
    expect(projects()).toEqual([
      [main, tides.id],
      [worktree, tides.id],
    ]);

    await engine.localSources.disconnectLocalSource(sources[0]!.sourceId);
    expect(projects()).toEqual([
      [main, null],
      [worktree, null],
    ]);
    const unlinked = { binding_mode: 'none', project_id: null };
    expect(await engine.projects.listWorkspaces()).toMatchObject([unlinked, unlinked]);
    await engine.stop();
    const restarted = await startEngine({ workspaces: buildWorkspaceServices });
    expect(await restarted.engine.projects.listWorkspaces()).toMatchObject([unlinked, unlinked]);
  });

  test('a refused link writes nothing', async () => {
    const { standIn, engine, link } = await signedInEngine();
    const team = await standIn.seed('accounts', { name: 'Team' });
    const code = folderAtHome('code');
    const files = { 'broken/.git': 'nonsense', 'file.txt': '' };
    writeFiles(code, files);
    for (const [folder, refusal] of [
      ['code', 'must be an absolute directory path'],
      ['/'.padEnd(4097, 'a'), 'must be an absolute directory path'],
      [join(code, 'file.txt'), 'must be a directory'],
      [join(code, 'missing'), 'ENOENT'],
      [join(code, 'broken'), 'Cannot safely link'],
      [homedir(), 'it is your home folder'],
    ] as const) {
      await expect(link(folder)).rejects.toThrow(refusal);
      // Asked before a project is made for the folder.
      await expect(engine.projects.listWorkspaceLinkTargets(folder)).rejects.toThrow(refusal);
    }
    await expect(engine.links.linkWorkspace(code, team.id, shop.id)).rejects.toThrow(
      'not available to this Vextal account',
    );
    await expect(engine.links.unlinkWorkspace(join(code, 'broken'))).rejects.toThrow('Cannot safely unlink');
    expect(readFiles(code)).toEqual(files);
    expect(await engine.projects.listWorkspaces()).toEqual([]);
  });

  test('only a missing folder can be forgotten, and it stays forgotten after a restart', async () => {
    const { engine, link } = await signedInEngine();
    const [kept, gone] = [folderAtHome('kept'), folderAtHome('gone')];
    await link(kept);
    await link(gone);
    await expect(engine.links.forgetMissingWorkspace(kept)).rejects.toThrow('still exists');
    rmSync(gone, { recursive: true });
    expect(await engine.projects.listWorkspaces()).toMatchObject([{ root_exists: true }, { root_exists: false }]);
    await engine.links.forgetMissingWorkspace(gone);
    await expect(engine.links.forgetMissingWorkspace(gone)).rejects.toThrow('no longer in Tarrowind');

    await engine.stop();
    const restarted = await startEngine({ workspaces: buildWorkspaceServices });
    expect(await restarted.engine.projects.listWorkspaces()).toMatchObject([{ root: kept, binding_mode: 'owner' }]);
  });
});

describe('the catalog', () => {
  test("puts the personal account first, sorts link targets by name, and joins this computer's sources", async () => {
    const local = { sourceId: 'here' } as LocalSource;
    const coordinator = {
      start() {},
      stop() {},
      list: () => [local, { ...local, sourceId: 'hosted' }],
    } as LocalSourceCoordinator;
    const { standIn, engine } = await signedInEngine({ sources: () => ({ coordinator }) });
    const feryl = { enrolled: true, active: true, project_id: null };
    await standIn.seed('accounts', { name: 'Zenith', feryl });
    const acme = await standIn.seed('accounts', { name: 'acme' });
    const sources = [
      { id: 'here', type: 'local', display_name: 'Site', scan_mode: 'manual' },
      { id: 'elsewhere', type: 'local' },
      { id: 'hosted', type: 'github' },
    ];
    await standIn.seedMany('projects', [
      { account_id: acme.id, name: 'Website', sources },
      { account_id: acme.id, name: 'billing' },
    ]);

    const { defaultAccountId, accounts } = await engine.projects.listProjectCatalog();
    expect(defaultAccountId).toBe(demo.accountId);
    expect(accounts).toMatchObject([
      { kind: 'personal' },
      { name: 'acme', feryl: false },
      { name: 'Zenith', feryl: true },
    ]);
    const joined = accounts[1]!.projects[0]!.sources;
    expect(joined[0]).toMatchObject({ displayName: 'Site', scanMode: 'manual' });
    expect(joined.map((source) => source.local)).toEqual([local, undefined, undefined]);

    const { projects } = await engine.projects.listWorkspaceLinkTargets(folderAtHome('app'));
    expect(projects.map(({ name }) => name)).toEqual(['billing', 'Website', 'Harbor Shop', 'Tide Tables']);
  });

  test('still shows the folders when the service refuses, or nobody is signed in', async () => {
    const { standIn, engine, link } = await signedInEngine();
    const { root } = await link(folderAtHome('app'));
    const failed = (text: string) => ({
      defaultAccountId: null,
      accounts: [],
      workspaces: [{ root }],
      catalogError: expect.stringContaining(text),
    });
    await standIn.fault({ method: 'GET', path: '/projects', status: 400 });
    expect(await engine.projects.listProjectCatalog()).toMatchObject(failed('couldn’t finish'));
    await engine.account.signOut();
    expect(await engine.projects.listProjectCatalog()).toMatchObject(failed('Sign in to Vextal'));
  });

  test('leaves out worktrees that are gone until they are back, but none in conflict and no other folder', async () => {
    const { engine, link } = await signedInEngine();
    const drive = folderAtHome('drive');
    const { main, worktree } = checkoutWithWorktree(drive);
    const ofClone = checkoutWithWorktree(folderAtHome('drive', 'bare')).worktree;
    moveToBareClone(join(drive, 'bare'), 'shop.git');
    const torn = checkoutWithWorktree(folderAtHome('drive', 'torn'));
    addOrigin(torn.main, tides.remote);
    const others = [folderAtHome('drive', 'notes'), main, torn.main, torn.worktree];
    const roots = [worktree, ofClone, ...others];
    for (const cwd of roots) await callSocket('session.report', { cwd, host: 'codex' });
    await link(torn.main);
    await engine.status.scanWorkspaces();
    const shown = async () => (await engine.projects.listProjectCatalog()).workspaces.map(({ root }) => root);
    expect(await shown()).toEqual(roots);
    renameSync(drive, join(homedir(), 'away'));
    expect(await shown()).toEqual(others);
    renameSync(join(homedir(), 'away'), drive);
    expect(await shown()).toEqual(roots);
  });

  test.each([
    [false, 'nowhere', null, false],
    [false, 'in another project', tides.id, false],
    [true, 'in its project', shop.id, false],
    [false, 'in its project, but for an account that is not signed in', shop.id, true],
  ])(
    'a folder that merely holds clones waits for a link (%s) if memory is synced %s, also in an outage',
    async (waits, _, synced, ofTeam) => {
      const { standIn, engine } = await signedInEngine();
      const above = folderAtHome('code');
      checkoutAtHome('code/shop', shop.remote);
      const account_id = ofTeam ? (await standIn.seed('accounts', { name: 'Team' })).id : demo.accountId;
      await standIn.update('projects', shop.id, { account_id });
      const feryl = synced ? { enrolled: true, active: true, project_id: synced } : null;
      await standIn.update('accounts', account_id, { feryl });
      await callSocket('session.report', { cwd: above, host: 'codex' });
      await callSocket('workspace.resolve', { cwd: above });
      await engine.memorySync.resolveFerylContext();
      await engine.projects.listWorkspaceLinkTargets(above);
      await standIn.fault({ path: '/feryl', status: 503 });
      const { workspaces } = await engine.projects.listProjectCatalog();
      expect(workspaces).toMatchObject([{ ...inShop, account_id, matched_by_clones: waits }]);
    },
  );

  test('a folder of a team that the user was removed from says so, with or without Git, until the user is back', async () => {
    const { standIn, engine, notices } = await signedInEngine();
    const team = await standIn.seed('accounts', { name: 'Acme, Inc.' });
    const { id } = await standIn.seed('projects', { name: 'Portal', account_id: team.id });
    const [portal, notes] = [checkoutAtHome('portal', 'git.example/acme/portal'), folderAtHome('notes')];
    await standIn.update('projects', id, { git_remote: 'git.example/acme/portal' });
    for (const root of [portal, notes]) await engine.links.linkWorkspace(root, team.id, id);
    const hazards = async () => (await engine.projects.listProjectCatalog()).workspaces.map(({ hazard }) => hazard);
    const hazardsInOutage = async () => {
      await standIn.fault({ path: '/me', status: 503 });
      const found = await hazards();
      await standIn.clearFaults();
      return found;
    };

    await standIn.update('accounts', team.id, { members: {} });
    expect(await hazardsInOutage()).toEqual(['none', 'none']);
    expect(await hazards()).toEqual(['no-access', 'no-access']);
    await engine.status.scanWorkspaces();
    expect(await hazardsInOutage()).toEqual(['no-access', 'no-access']);
    // One for both, with the signature that earlier versions have noted.
    expect(notices).toMatchObject([
      { signature: 'warn:config:?', body: `"portal": ${agentCodeMessages.NATIVE_ACCOUNT_MISMATCH}` },
    ]);

    await standIn.update('accounts', team.id, { members: { [demo.userId]: 'member' } });
    expect(await hazards()).toEqual(['none', 'none']);
  });

  test('a folder whose project has moved to another account of the user is to be reviewed until it is linked there', async () => {
    const { standIn, engine, notices } = await signedInEngine();
    const { registry } = engine.services.workspaces;
    const team = await standIn.seed('accounts', { name: 'Team' });
    const ferry = await engine.projects.createSetupProject(demo.accountId, 'Ferry');
    const links = [
      [checkoutAtHome('shop', shop.remote), shop.id],
      [checkoutAtHome('ferry', 'git.example/robin/ferry'), ferry.id],
      [folderAtHome('notes'), ferry.id],
      // Nor does it pass to the project that has its remote.
      [checkoutAtHome('tides', tides.remote), ferry.id],
    ] as const;
    const linkAllIn = async (accountId: string) => {
      for (const [root, projectId] of links) await engine.links.linkWorkspace(root, accountId, projectId);
    };
    const hazardsAfterCycle = async (fault?: Parameters<typeof standIn.fault>[0]) => {
      if (fault) await standIn.fault(fault);
      await registry.proactiveCycle();
      await standIn.clearFaults();
      return (await engine.projects.listWorkspaces()).map(({ hazard }) => hazard);
    };
    const [none, marked] = [links.map(() => 'none'), links.map(() => 'warn')];
    const outages = ['/projects', '/me'].map((path) => ({
      path,
      status: 404,
      headers: { 'content-type': 'text/html' },
    }));

    await linkAllIn(demo.accountId);
    for (const { id } of [shop, ferry]) await standIn.update('projects', id, { account_id: team.id });
    // Then only a remote of its own tells where a project is.
    for (const outage of outages) expect(await hazardsAfterCycle(outage)).toEqual(['warn', 'none', 'none', 'none']);
    expect(await hazardsAfterCycle()).toEqual(marked);
    for (const outage of outages) expect(await hazardsAfterCycle(outage)).toEqual(marked);
    // One for all folders of a project.
    expect(notices.map(({ body }) => body)).toEqual([
      expect.stringMatching(/^"shop" is linked to a project that has moved to another of your accounts/),
      expect.stringMatching(/^"ferry" is linked to a project that has moved to another of your accounts/),
    ]);
    // By this, plans are synced with where their projects are.
    expect(registry.list().map(({ account_id }) => account_id)).toEqual(links.map(() => team.id));
    await linkAllIn(team.id);
    expect(await hazardsAfterCycle()).toEqual(none);
  });

  test('an account that cannot be read is named, and keeps nobody from linking in the others', async () => {
    const { standIn, engine, link } = await signedInEngine();
    const acme = await standIn.seed('accounts', { name: 'Acme, Inc.' });
    const { id } = await standIn.seed('projects', { name: 'Portal', account_id: acme.id });
    const refuseFirst = () => standIn.fault({ method: 'GET', path: '/projects', status: 403, times: 1 });
    const root = folderAtHome('app');

    await refuseFirst();
    const { accounts, catalogError, unreadAccounts } = await engine.projects.listProjectCatalog();
    expect(accounts).toMatchObject([{ name: 'Acme, Inc.', projects: [{ name: 'Portal' }] }]);
    expect(unreadAccounts).toEqual([demo.accountId]);
    expect(catalogError).toMatch(/^The projects of Robin Vale can’t be read/);
    expect(isOwnSentence(catalogError!)).toBe(true);
    await refuseFirst();
    expect(await engine.links.linkWorkspace(root, acme.id, id)).toMatchObject({ root, project_id: id });
    await refuseFirst();
    await expect(link(root)).rejects.toMatchObject({ status: 403 });
    await refuseFirst();
    await expect(engine.projects.createSetupProject(demo.accountId, 'Ferry')).rejects.toMatchObject({ status: 403 });
  });

  test('a lost reply makes no second project, and no other project of that name is taken for it', async () => {
    const { standIn, engine } = await signedInEngine();
    const create = () => engine.projects.createSetupProject(demo.accountId, 'Ferry');
    const ferries = async () => (await standIn.read('projects', { name: 'Ferry' })).map(({ id }) => id);
    const post = { method: 'POST', path: '/projects', times: 1 };
    const older = await standIn.seed('projects', { name: 'Ferry' });
    await standIn.fault({ ...post, loseReply: true });
    const first = await create();
    expect(await ferries()).toEqual([older.id, first.id]);

    // The outage goes on, and the user tries again after it.
    await standIn.fault({ ...post, loseReply: true });
    await standIn.fault({ method: 'GET', path: '/projects', delayMs: 0, times: 1 });
    await standIn.fault({ method: 'GET', path: '/projects', status: 400, times: 1 });
    await expect(create()).rejects.toThrow('Check your internet connection');
    const second = await create();
    expect(await ferries()).toEqual([older.id, first.id, second.id]);

    await standIn.fault({ ...post, drop: true });
    await expect(create()).rejects.toThrow('Check your internet connection');
    const theirs = await standIn.seed('projects', { name: 'Ferry', git_remote: 'github.com/acme/ferry' });
    const third = await create();
    expect(await ferries()).toEqual([older.id, first.id, second.id, theirs.id, third.id]);
  });

  test('of two projects of that name that came after a lost reply, none is taken for it', async () => {
    const { standIn, engine } = await signedInEngine();
    const create = () => engine.projects.createSetupProject(demo.accountId, 'Ferry');
    await standIn.fault({ method: 'POST', path: '/projects', times: 1, drop: true });
    await expect(create()).rejects.toThrow('Check your internet connection');
    const theirs = [
      await standIn.seed('projects', { name: 'Ferry' }),
      await standIn.seed('projects', { name: 'Ferry' }),
    ];
    expect(theirs.map(({ id }) => id)).not.toContain((await create()).id);
  });

  test('creates a project in the chosen account only', async () => {
    const { standIn, engine } = await signedInEngine();
    const team = await standIn.seed('accounts', { name: 'Team' });
    const create = (name: string, accountId = team.id) => engine.projects.createSetupProject(accountId, name);
    await expect(create('Fine', 'somebody-else')).rejects.toThrow('Choose an account you belong to.');
    for (const name of ['  a  ', 'n'.repeat(65)]) await expect(create(name)).rejects.toThrow('2–64 characters');
    const { id } = await create(` ${'n'.repeat(64)} `);
    expect(await standIn.read('projects', { account_id: team.id })).toMatchObject([{ id, name: 'n'.repeat(64) }]);
  });
});
