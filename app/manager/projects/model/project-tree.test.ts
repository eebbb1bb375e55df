import type { CatalogAccount, ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { describe, expect, test } from 'vitest';
import { checkoutState } from '../folders/texts.ts';
import { bindingMode, type FolderRow, gitTopologyKind } from './checkout.ts';
import { groupLogicalWorkspaces } from './logical-workspace.ts';
import { buildProjectTree, partitionUnlinkedWorkspaces, projectTreeOf } from './project-tree.ts';

const folder = (root: string, fields: Partial<FolderRow> = {}): FolderRow => ({
  root,
  git_topology: 'main',
  ...fields,
});
const pin = (project_id: string | null) => ({ account_id: 'acme', project_id });
const worktree = (root: string, fields: Partial<FolderRow>) =>
  folder(root, { repository_root: '/app', git_topology: 'worktree', ...fields });

function account(id: string, kind: string, pathsByProject: Record<string, string[]>): CatalogAccount {
  const projects = Object.entries(pathsByProject).map(([name, localPaths]) => ({
    id: name,
    name,
    kind: 'code',
    githubRepos: [],
    sources: [],
    localPaths,
  }));
  return { id, name: id, kind, feryl: false, projects };
}

describe('a row', () => {
  test.each<[Partial<FolderRow>, string, string]>([
    [{}, 'none', 'unknown'],
    [{ project_id: 'p', is_owner: true }, 'automatic', 'owner'],
    [
      { explicitly_bound: true, binding_root: '/app', git_topology: { known: false, kind: 'main' } },
      'owner',
      'unknown',
    ],
    [
      { explicitly_bound: true, binding_root: '/', git_topology: { is_owner: true }, is_git_worktree: true },
      'inherited',
      'owner',
    ],
    [
      { explicitly_bound: true, binding_mode: 'worktree-local', git_topology: { status: 'error' } },
      'worktree-local',
      'error',
    ],
  ])('with %j is bound as %s and of the kind %s', (fields, mode, kind) => {
    const row = { root: '/app', ...fields };
    expect([bindingMode(row), gitTopologyKind(row)]).toEqual([mode, kind]);
  });
});

describe('grouping', () => {
  test('merges two rows of one folder and keeps the earlier one’s warnings', () => {
    const [group] = groupLogicalWorkspaces([
      folder('/link', { canonical_root: '/app', hazard: 'warn', git_topology: 'unknown', ...pin('old') }),
      folder('/app', { hazard: 'none', ...pin('new') }),
    ]);
    expect(group).toMatchObject({
      checkouts: [{ root: '/app', hazard: 'warn' }],
      consensus_project_id: 'new',
      attention_reasons: ['Project link unclear for 1 checkout', '1 folder has conflicting project links'],
    });
  });

  test('tells lost access from a conflict, on the card and in the rows', () => {
    const [group] = groupLogicalWorkspaces([
      folder('/app', { hazard: 'no-access' }),
      worktree('/b', { hazard: 'no-access' }),
      worktree('/c', { hazard: 'warn' }),
    ]);
    const lost = agentCodeMessages.NATIVE_ACCOUNT_MISMATCH;
    expect(group?.attention_reasons).toEqual([lost, '1 folder has conflicting project links']);
    expect(group?.checkouts.map((checkout) => checkoutState(checkout).sentence)).toEqual([
      lost,
      lost,
      expect.stringContaining('conflicting'),
    ]);
  });

  test('gives a missing checkout no say', () => {
    const [group] = groupLogicalWorkspaces([
      worktree('/a-gone', { root_exists: false, hazard: 'block', ...pin('other') }),
      worktree('/b', { binding_mode: 'worktree-local', binding_root: '/b', ...pin('p') }),
      folder('/app', { binding_root: '/app', project_name: 'App', ...pin('p') }),
    ]);
    expect(group).toMatchObject({
      checkouts: [{ root: '/app' }, { root: '/a-gone' }, { local_remove_root: '/b' }],
      consensus_project_name: 'App',
      needs_attention: false,
      missing_count: 1,
      active_checkout_count: 2,
      worktree_count: 1,
      owner_remove_root: '/app',
    });
  });

  test('names each side of a conflict, and puts the folder first', () => {
    const [group] = groupLogicalWorkspaces([
      folder('/aaa'),
      folder('/app', { project_name: 'App', ...pin('0123456789') }),
      worktree('/b', pin(null)),
      worktree('/c', { project_id: 'q' }),
    ]);
    expect(group).toMatchObject({
      consensus_account_id: null,
      project_ids: ['0123456789', 'q'],
      attention_reasons: [
        'Project association conflict: App (01234567) · account acme, Account-only pin acme, Project q · account unknown-acco',
      ],
    });
  });
});

describe('the tree', () => {
  const accounts = [
    account('acme', 'team', { web: ['/app', '/app/', '/shared', 'C:\\Work\\App\\'], api: ['/shared'] }),
    account('zoe', 'personal', {}),
  ];
  const unread = { account_id: 'harbor', project_id: 'shop' };
  const gone = { root_exists: false };

  test('lists personal accounts first and projects by name, leaving the catalog as it was', () => {
    const before = structuredClone(accounts);
    const tree = buildProjectTree(accounts, []);
    expect(tree.accounts.map(({ projects }) => projects.map(({ id }) => id))).toEqual([[], ['api', 'web']]);
    expect(accounts).toEqual(before);
  });

  test.each([
    ['its pin before another project’s path', [folder('/app', pin('api'))], 'api'],
    ['its path when the pinned project is gone', [folder('/app', pin('gone'))], 'web'],
    ['a drive path in another spelling', [folder('c:/work/app')], 'web'],
    ['a POSIX path in another case', [folder('/App')], 'discovered'],
    ['a path that two projects claim', [folder('/shared', pin('gone'))], 'needsLinking'],
    ['a conflict', [folder('/app', pin('web')), worktree('/b', pin(null))], 'needsLinking'],
    ['no checkout left', [folder('/app', { root_exists: false })], 'needsLinking'],
    // Not by its path, which belongs to another account's project.
    ['an account that could not be read', [folder('/app', unread), worktree('/b', gone)], 'unread'],
    ['a conflict there', [folder('/app', { ...unread, hazard: 'warn' })], 'needsLinking'],
    ['no checkout left there', [folder('/app', { ...unread, ...gone })], 'needsLinking'],
  ])('places a folder by %s', (_name, rows, place) => {
    const tree = buildProjectTree(accounts, groupLogicalWorkspaces(rows), (id) => id === unread.account_id);
    const linked = tree.accounts.flatMap(({ projects }) =>
      projects.flatMap(({ id, linkedWorkspaces }) => linkedWorkspaces.map(() => id)),
    );
    const unlinked = Object.entries(partitionUnlinkedWorkspaces(tree.unlinkedWorkspaces)).flatMap(([name, list]) =>
      list.map(() => name),
    );
    expect([...linked, ...tree.unreadWorkspaces.map(() => 'unread'), ...unlinked]).toEqual([place]);
  });

  test.each<[string, Partial<ProjectCatalog>, string[]]>([
    ['none while all could be read', {}, []],
    ['each that is missing while nobody knows which', { catalogError: appFailures.outage }, ['/harbor', '/left']],
    ['those that are named', { catalogError: appFailures.outage, unreadAccounts: ['harbor'] }, ['/harbor']],
  ])('takes for unread accounts %s', (_name, missing, roots) => {
    const workspaces = ['acme', 'harbor', 'left'].map((id) => folder(`/${id}`, { account_id: id, project_id: 'web' }));
    const catalog = { defaultAccountId: null, accounts, workspaces: workspaces as WorkspaceRow[], ...missing };
    expect(projectTreeOf(catalog).unreadWorkspaces.map(({ owner_root }) => owner_root)).toEqual(roots);
  });
});
