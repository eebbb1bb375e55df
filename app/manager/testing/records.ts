/*
 * Builds the records that the tests' bridge answers hand to the manager page. Rows from `folder`
 * go into `catalogOf`, which derives the accounts and projects from them, so a catalog cannot
 * disagree with its folders. Where a builder takes changes, they are spread last and win over the
 * defaults.
 */
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { WorkspaceRow } from '@tarrowind/shared/app-records/workspaces.ts';
import type { AccountStatus } from '../../windows/bridge/records/account.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import type { SetupProgress } from '../../windows/bridge/records/setup.ts';

/**
 * With no private mode on, both `until` and `level` are null; usualAnswers spreads this record and
 * fills in the two.
 */
export const normalMode: PrivateModeState = { signedIn: true, allowed: true, until: null, level: null };

export const finishedSetup: SetupProgress = {
  version: 1,
  step: 'complete',
  deferredHosts: [],
  projectDeferred: false,
  linkedRoot: null,
};

export const readyAccount: AccountStatus = {
  state: 'ok',
  accountReady: true,
  error: null,
  identity: {
    ready: true,
    displayName: 'Ada Brook',
    email: 'ada@harbor.example',
    accountName: 'Harbor',
    role: 'admin',
  },
};

/** A folder that is linked to a project. Accounts and projects have their names for ids. */
export function folder(account: string, project: string, changes: Partial<WorkspaceRow> = {}): WorkspaceRow {
  const root = changes.root ?? `/work/${account}/${project}`;
  // The cast lets the row leave out other fields, so a test that relies on one has to pass it in
  // `changes`.
  return { root, account_id: account, project_id: project, git_topology: 'main', ...changes } as WorkspaceRow;
}

/** A catalog of these folders, and of just the accounts and projects that they name. */
export function catalogOf(...workspaces: WorkspaceRow[]): ProjectCatalog {
  // Groups keep the order in which accounts first appear, and the Set merges repeated projects:
  // two Storefront folders give one project. Rows need both ids, as the assertions do not check
  // them.
  const accounts = [...Map.groupBy(workspaces, (row) => row.account_id!)].map(([name, rows]) => ({
    id: name,
    name,
    kind: name === 'Personal' ? 'personal' : 'team',
    feryl: false,
    projects: [...new Set(rows.map((row) => row.project_id!))].map((id) => ({
      id,
      name: id,
      kind: 'code',
      githubRepos: [],
      sources: [],
    })),
  }));
  // The first folder's account is the default, and a catalog without folders has none.
  return { defaultAccountId: accounts[0]?.id ?? null, accounts, workspaces };
}

/** A stable 1.0.0 on Windows. */
export function updateStateOf(changes: Partial<AppUpdateState> = {}): AppUpdateState {
  return {
    phase: 'current',
    currentVersion: '1.0.0',
    channel: 'stable',
    platform: 'win32',
    arch: 'x64',
    installMode: 'restart',
    automaticDownloadSupported: true,
    automaticDownloadEnabled: true,
    detail: '',
    downloadPage: '',
    ...changes,
  };
}
