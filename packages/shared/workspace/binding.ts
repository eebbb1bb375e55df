/** The file `.vextal/config.json` that binds a folder, and all below it, to an account and a project. */
import { randomUUID } from 'node:crypto';
import { access, constants, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { UNEXPLAINED } from '../failures/app.ts';
import { Failure } from '../failures/failure.ts';
import { projectFailures } from '../failures/projects.ts';
import { ensureFolder } from '../files/ensure-folder.ts';
import { linkStatus } from '../files/link-status.ts';
import { isSameOrInside } from '../files/paths.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { realpathOrResolved } from '../files/real-path.ts';
import { removeFile } from '../files/removing/remove-file.ts';
import { replaceFile } from '../files/writing/replace-file.ts';
import { isRecord, textOrNull } from '../json.ts';
import { clearAllAuthRefusals } from './auth-refusals.ts';
import { realFolder } from './chosen-folder.ts';
import { foldersUpward } from './folders-upward.ts';
import { resolveGitWorkspaceIdentity } from './git-identity.ts';
import { keepOutOfGit, MAX_FILE_BYTES } from './keep-out-of-git.ts';

export const WORKSPACE_DIR_NAME = '.vextal';
export const WORKSPACE_BINDING_FILE = 'config.json';

export interface WorkspaceBinding {
  account_id: string;
  project_id: string | null;
  account_name?: string;
}

export interface FoundWorkspaceBinding {
  binding: WorkspaceBinding;
  /** The folder that holds `.vextal`: absolute, its symbolic links not resolved. */
  workspaceRoot: string;
}

export function workspaceBindingPath(root: string): string {
  return join(root, WORKSPACE_DIR_NAME, WORKSPACE_BINDING_FILE);
}

/**
 * The binding that governs a folder: the nearest at or above it. A linked git worktree without one of its own follows
 * its main checkout, not the folder it happens to lie in. Never fails.
 */
export async function findWorkspaceBinding(folder: string): Promise<FoundWorkspaceBinding | undefined> {
  const [nearest, git] = await Promise.all([findBindingUpward(folder), resolveGitWorkspaceIdentity(folder)]);
  if (git.state !== 'worktree') return nearest;
  if (nearest && isSameOrInside(await realpathOrResolved(nearest.workspaceRoot), git.checkout_root)) return nearest;
  return findBindingUpward(git.repository_root);
}

/** Whether a folder is the home folder or above it, where a binding would cover every project of the user. */
export async function isTooBroadForWorkspaceBinding(folder: string): Promise<boolean> {
  const [homes, real] = await Promise.all([homePaths(), realpathOrResolved(folder)]);
  return isHomeOrAbove(resolve(folder), homes) || isHomeOrAbove(real, homes);
}

/** The path of a binding file that lookups pass over because it lies in the home folder or above. */
export async function findIgnoredBroadWorkspaceBinding(): Promise<string | undefined> {
  for (const folder of (await homePaths()).flatMap((home) => foldersUpward(home))) {
    if (await readBindingIn(folder)) return workspaceBindingPath(folder);
  }
  return undefined;
}

/** Binds a folder and gives the path of its binding file. A failure leaves the earlier binding as it was. */
export async function writeWorkspaceBinding(
  root: string,
  binding: { account_id: string; project_id?: string | null | undefined; account_name?: string | undefined },
): Promise<string> {
  const { account_id, project_id = null, account_name } = binding;
  if (!isAccountId(account_id)) throw new Failure(UNEXPLAINED, 'Workspace binding account_id is required.');
  const realRoot = await realFolder(root);
  await refuseUnbindable(realRoot);
  const folder = join(realRoot, WORKSPACE_DIR_NAME);
  await ensureFolder(folder);
  await keepBindingOutOfGit(realRoot);

  const path = workspaceBindingPath(realRoot);
  const text = `${JSON.stringify({ account_id, project_id, account_name }, null, 2)}\n`;
  await replaceFile(path, text, { temporary: join(folder, `.config.${randomUUID()}.tmp`) });
  if (!(await linkStatus(path))?.isFile())
    throw new Failure(UNEXPLAINED, `Workspace binding verification failed at ${path}`);
  await clearAllAuthRefusals();
  return path;
}

/** Outside Git, the folder gets no new file for it. */
export async function keepBindingOutOfGit(root: string): Promise<void> {
  if ((await resolveGitWorkspaceIdentity(root)).state === 'none') return;
  const folder = join(root, WORKSPACE_DIR_NAME);
  await refuseUnsafeFolder(folder);
  await keepOutOfGit(folder);
}

/** Fails for a folder that can't be bound. To be asked before anything else is made for it, such as its project. */
export async function refuseUnbindable(realRoot: string): Promise<void> {
  if (await isTooBroadForWorkspaceBinding(realRoot)) {
    throw new Failure(
      projectFailures.folderTooBroad,
      `Refusing to link ${realRoot}: it is your home folder or above it, so the link would cover every project inside it. Run this from inside the project folder instead.`,
    );
  }
  const folder = join(realRoot, WORKSPACE_DIR_NAME);
  await refuseUnsafeFolder(folder);
  const path = workspaceBindingPath(realRoot);
  await refuseUnsafeFile(path, 'replace');
  // Whoever may not write here can still keep the link that the folder has.
  if (!(await linkStatus(path))) await access((await linkStatus(folder)) ? folder : realRoot, constants.W_OK);
}

/** Removes the binding stored directly in a folder, never an inherited one, and tells whether there was one. */
export async function clearWorkspaceBinding(root: string): Promise<boolean> {
  const realRoot = await realFolder(root);
  await refuseUnsafeFolder(join(realRoot, WORKSPACE_DIR_NAME));
  const path = workspaceBindingPath(realRoot);
  await refuseUnsafeFile(path, 'remove');
  if (!(await removeFile(path))) return false;
  await clearAllAuthRefusals();
  return true;
}

async function findBindingUpward(start: string): Promise<FoundWorkspaceBinding | undefined> {
  const homes = await homePaths();
  for (const folder of foldersUpward(resolve(start))) {
    if (isHomeOrAbove(folder, homes)) break;
    const binding = await readBindingIn(folder);
    if (binding) return { binding, workspaceRoot: folder };
  }
  return undefined;
}

async function readBindingIn(folder: string): Promise<WorkspaceBinding | undefined> {
  const path = workspaceBindingPath(folder);
  // A cloned repository can bring a link to a device or a pipe, whose reading would never end.
  const status = await stat(path).catch(() => undefined);
  const isReadable = status?.isFile() && status.size > 0 && status.size <= MAX_FILE_BYTES;
  const stored = isReadable ? await readJsonFile(path) : undefined;
  if (!isRecord(stored) || !isAccountId(stored.account_id)) return undefined;
  const { account_id, project_id, account_name } = stored;
  return { account_id, project_id: textOrNull(project_id), ...(typeof account_name === 'string' && { account_name }) };
}

function isAccountId(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/** The home folder as the system names it and, when that differs, as it really is. */
async function homePaths(): Promise<string[]> {
  const home = homedir();
  return home ? [...new Set([resolve(home), await realpathOrResolved(home)])] : [];
}

function isHomeOrAbove(folder: string, homes: string[]): boolean {
  return homes.some((home) => isSameOrInside(home, folder));
}

async function refuseUnsafeFolder(folder: string): Promise<void> {
  const status = await linkStatus(folder);
  if (!status || status.isDirectory()) return;
  throw new Failure(projectFailures.linkFileBlocked, `Refusing an unsafe Vextal workspace directory at ${folder}`);
}

async function refuseUnsafeFile(path: string, action: 'replace' | 'remove'): Promise<void> {
  const status = await linkStatus(path);
  if (!status || status.isFile()) return;
  throw new Failure(projectFailures.linkFileBlocked, `Refusing to ${action} an unsafe workspace binding at ${path}`);
}
