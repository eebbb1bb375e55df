/*
 * Reads the contract of a workspace root and pairs it with the account and project that the root's
 * binding file names. A missing contract, a missing binding or a record without ids gives
 * `undefined`, while anything ambiguous or malformed throws. The contract is read last, once
 * binding and record agree on the ids, so no text is returned for a project in doubt.
 */
import { isUtf8 } from 'node:buffer';
import { lstat, readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { WORKSPACE_DIR_NAME, workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { liesDirectlyIn, readContainedFile } from './contained-file.ts';

/** A contract file with the project that its own root is bound to. The content is not redacted yet. */
export interface WorkspaceContract {
  root: string;
  accountId: string;
  projectId: string;
  content: string;
}

const FILE_NAMES = ['CONTRACT.md', 'contract.md'];
/**
 * Counts bytes, not characters, and holds for the binding file as well as the contract.
 */
const MAX_BYTES = 65_536;
const MAX_TITLE_LENGTH = 256;

/** Undefined when there is nothing to push yet. Fails when it is in doubt what would be sent, or to whom. */
export async function readWorkspaceContract(record: WorkspaceRecord): Promise<WorkspaceContract | undefined> {
  const root = resolve(record.root);
  // The listing gives the names as they are stored. Trying both names would find one file twice
  // where the file system ignores case.
  const [name, rival] = (await readdir(root)).filter((entry) => FILE_NAMES.includes(entry));
  if (!name) return undefined;
  if (rival) throw new Error('both CONTRACT.md and contract.md exist; contract source is ambiguous');
  // Comes after the search for the file, so a blocked workspace without a contract is passed over
  // and not reported.
  if (record.hazard === 'block') throw new Error('workspace registry has a blocking account-binding hazard');

  const binding = await readOwnBinding(root);
  if (!binding) return undefined;
  const { accountId, projectId } = pinnedIds(binding);
  // A malformed binding has already failed by now, even for a record that is not resolved yet.
  if (!record.account_id || !record.project_id) return undefined;
  if (record.account_id !== accountId || record.project_id !== projectId) {
    throw new Error(
      'workspace registry account/project does not match the exact .vextal binding; resolve the workspace before syncing',
    );
  }
  return { root, accountId, projectId, content: await readContractText(root, name) };
}

/** The first heading of the first level. */
export function contractTitle(text: string): string {
  // Spaces and tabs only, since `\s+` would run over the line end and make 'text' the heading of
  // '#\ntext'.
  const heading = /^\uFEFF?#[ \t]+(\S.*)$/m.exec(text)?.[1];
  return firstUnits(heading?.trim() ?? 'Workspace contract', MAX_TITLE_LENGTH);
}

/** Only the root's own binding counts, not one that it inherits. */
async function readOwnBinding(root: string): Promise<Buffer | undefined> {
  const folder = join(root, WORKSPACE_DIR_NAME);
  try {
    // `lstat` does not follow links, so a link to a folder is refused here.
    if (!(await lstat(folder)).isDirectory()) throw new Error('.vextal must be a regular, non-symlink directory');
    if (!(await liesDirectlyIn(folder, root)))
      throw new Error('.vextal resolves outside the registered workspace root');
    return await readContainedFile(workspaceBindingPath(root), folder, MAX_BYTES);
  } catch (cause) {
    // A missing folder and a missing file both mean no binding. Other failures are wrapped, and
    // `cause` keeps their code within the caller's reach.
    if (errorCode(cause) === 'ENOENT') return undefined;
    throw new Error(`.vextal/config.json is unsafe or invalid: ${errorMessage(cause)}`, { cause });
  }
}

function pinnedIds(binding: Buffer): { accountId: string; projectId: string } {
  const stored = parseJson(strictText(binding) ?? '');
  if (stored === undefined) throw new Error('.vextal/config.json is not valid JSON');
  // A value that is not a string counts as missing. Spaces around an id are dropped before it is
  // compared with the record.
  const [accountId, projectId] = ['account_id', 'project_id'].map((key) =>
    isRecord(stored) && typeof stored[key] === 'string' ? stored[key].trim() : '',
  );
  if (!accountId || !projectId)
    throw new Error('.vextal/config.json must pin non-empty account_id and project_id values');
  if (!isUuid(accountId) || !isUuid(projectId)) {
    throw new Error('.vextal/config.json account_id and project_id must be UUIDs');
  }
  return { accountId, projectId };
}

async function readContractText(root: string, name: string): Promise<string> {
  const bytes = await readContainedFile(join(root, name), root, MAX_BYTES).catch((cause) => {
    throw new Error(`${name} is unsafe or invalid: ${errorMessage(cause)}`, { cause });
  });
  const text = strictText(bytes);
  if (text === undefined) throw new Error(`${name} is not valid UTF-8`);
  // Trims only for the test: the text is returned with its outer spaces and line ends.
  if (!text.trim()) throw new Error(`${name} must not be empty`);
  return text;
}

/** Without a byte-order mark; undefined for bytes that are not UTF-8. */
function strictText(bytes: Buffer): string | undefined {
  // The decoder would replace bad bytes with U+FFFD and not fail, so they are checked first.
  return isUtf8(bytes) ? new TextDecoder().decode(bytes) : undefined;
}
