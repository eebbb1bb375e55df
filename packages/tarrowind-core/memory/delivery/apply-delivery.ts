/** Carries out a delivery plan. Every file is judged anew, since it may have changed since the planning. */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, parse, posix, resolve } from 'node:path';
import type { DeliveryResult } from '@tarrowind/shared/app-records/memory-sync.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { lockedIndex, openElsewhere } from '@tarrowind/shared/failures/memory.ts';
import { toByteText } from '@tarrowind/shared/memory-section/byte-text.ts';
import { saysTheSame } from '@tarrowind/shared/memory-section/index-body.ts';
import {
  hasManagedSection,
  stripManagedSections,
  upsertManagedSection,
} from '@tarrowind/shared/memory-section/managed-section.ts';
import { type DeliveryOp, type DeliveryPlan, isWrite } from './delivery-plan.ts';
import { type Edit, type EditOutcome, editFile, IN_USE, removeUnfinishedEdits } from './edit-file.ts';
import { probeDeliveryPath, statusOf } from './file-text.ts';
import { IGNORED_PATHS, updateExcludeBlock } from './git-exclude.ts';
import {
  type ExcludeLocation,
  hasUncommittedMemories,
  isAgentsMdOurs,
  locateGitExclude,
  textInIndex,
} from './git-queries.ts';
import { findHidingRepository, forgetRelease, mayHaveAgentsMd, noteRelease } from './hiding-repository.ts';
import {
  AGENTS_FILE,
  bearsOwnedMarker,
  hasUnsafeParent,
  isOwnedIndexFile,
  OWNED_PATHS,
  readerOf,
} from './owned-files.ts';
import { planImportRemoval, planIndexDelivery } from './plan-delivery.ts';

const NOT_OWNED = { skipped: 'file is not owned by Vextal Feryl' };
const UNSAFE_PARENT = { skipped: 'parent is not a plain directory' };
const NOT_IGNORED = { skipped: 'Git does not ignore it yet' };
const NOT_PERMITTED = { skipped: 'file may not be changed' };

/** So long may somebody pause between lines that they append: the next would be lost in the file that was replaced. */
const PAUSE_MS = 500;

/** A release amid a delivery would publish what that writes next, so each of the two takes its turn here. */
export const deliveryTurns = new SerialQueue();

/** A failure of the file system passes on; what was done before it stays done. */
export async function applyIndexDelivery({ ferylRoot, ops, excludePaths }: DeliveryPlan): Promise<DeliveryResult> {
  const result: DeliveryResult = { written: [], removed: [], unchanged: [], skipped: [], excludeUpdated: false };
  const [exclude] = await Promise.all([locateGitExclude(ferylRoot), tidyWorkspace(ferylRoot)]);
  const exclusions: EditOutcome[] = [];
  let refusal: unknown;
  /** Root may own `.git`. That is told only once the files are up to date, and only if Git might see one. */
  const noteRefusal = (failure: unknown) => {
    refusal = failure;
    return NOT_PERMITTED;
  };
  const isOurs = exclude !== null && (await isAgentsMdOurs(exclude.roots));
  const ignored = excludePaths.filter((path) => path !== AGENTS_FILE || isOurs);
  if (exclude) {
    await removeUnfinishedEdits(dirname(exclude.file));
    // First, so that Git ignores a new file before it exists.
    exclusions.push(await updateExcludeBlock(exclude, { added: ignored }).catch(noteRefusal));
    if (excludePaths.includes(AGENTS_FILE)) await forgetRelease(exclude);
  }

  /** By a `.gitignore` of ours, which is written first. */
  const isHidden = (path: string) =>
    [...result.written, ...result.unchanged].includes(posix.join(posix.dirname(path), '.gitignore'));
  // Git would see no more than it does now of a file that has memories.
  const withIndex = exclude && refusal ? await filesWithIndex(ferylRoot, exclude) : [];
  const hasToWait = (path: string) =>
    ignored.includes(path) &&
    (exclusions.includes(IN_USE) ||
      (exclusions.includes(NOT_PERMITTED) && !withIndex.includes(path) && !isHidden(path)));

  for (const op of ops) {
    const { path } = op.target;
    const edit = async () =>
      editFile(join(ferylRoot, path), await editFor(op, ferylRoot)).catch((failure) => {
        throw withFile(failure, path);
      });
    let outcome: EditOutcome;
    if (await hasUnsafeParent(ferylRoot, path)) outcome = UNSAFE_PARENT;
    else if (isWrite(op) && hasToWait(path)) outcome = NOT_IGNORED;
    // A worktree that was removed meanwhile would come back.
    else if (!(await statusOf(ferylRoot))) break;
    else outcome = await edit();
    if (outcome === 'changed') result[isWrite(op) ? 'written' : 'removed'].push(path);
    else if (outcome !== 'unchanged') result.skipped.push({ path, reason: outcome.skipped });
    else if (isWrite(op)) result.unchanged.push(path);
  }

  if (exclude) {
    const look = (root: string) => filesWithIndex(root, exclude).catch(() => IGNORED_PATHS);
    const stillThere = (await Promise.all(exclude.roots.map(look))).flat();
    const removed = IGNORED_PATHS.filter((path) => !stillThere.includes(path));
    exclusions.push(await updateExcludeBlock(exclude, { removed, added: ignored }).catch(noteRefusal));
    for (const other of exclude.roots.slice(1)) await removeFormerImport(other);
  }
  if (refusal && !(ignored.every(isHidden) && sentenceOf(refusal) === appFailures.notPermitted)) throw refusal;
  result.excludeUpdated = exclusions.includes('changed');
  if (exclusions.includes(IN_USE)) result.skipped.push({ path: '.git/info/exclude', reason: IN_USE.skipped });
  return result;
}

/**
 * Lets Git see each AGENTS.md again in which a person has written, in the whole repository of a folder, and the first that
 * they make once none is left. It was hidden in every worktree, so the memories leave them all first, and again when they
 * come back. Tells whether a person has written in one.
 */
export async function releaseAgentsMd(folder: string): Promise<boolean> {
  const repository = await findHidingRepository(folder);
  if (!repository) return false;
  let hasReleased = false;
  for (const exclude of repository.workspaces) {
    const { isReleased, roots } = exclude;
    const isOurs = !isReleased && (await isAgentsMdOurs(roots));
    if (isOurs && (await mayHaveAgentsMd(repository, exclude))) continue;
    for (const root of roots) {
      if (!(await hasUncommittedMemories(root))) continue;
      const file = join(root, AGENTS_FILE);
      const outcome = await editFile(file, await withoutSection(file), PAUSE_MS);
      if (outcome === IN_USE) throw new Failure(openElsewhere.of({ path: AGENTS_FILE }));
    }
    if (isReleased) continue;
    await noteRelease(exclude);
    await updateExcludeBlock(exclude, { removed: [AGENTS_FILE] });
    hasReleased ||= !isOurs;
  }
  return hasReleased;
}

/** Which file of the project is locked, nobody would guess. */
function withFile(failure: unknown, path: string): unknown {
  if (sentenceOf(failure) !== appFailures.notPermitted) return failure;
  return new Failure(lockedIndex.of({ file: basename(path), agent: readerOf(path) }), errorMessage(failure), {
    cause: failure,
  });
}

/** Takes every section and every file of ours out of a workspace. */
export async function removeIndexDelivery(ferylRoot: string): Promise<DeliveryResult> {
  const plan = await planIndexDelivery({ ferylRoot, detectedHosts: [], agentsMdDelivery: false, paid: true });
  return applyIndexDelivery(plan);
}

async function editFor(op: DeliveryOp, root: string): Promise<Edit> {
  const mayReplace = (current: string | null) => current === null || isOwnedIndexFile(current);
  switch (op.op) {
    case 'upsert_section':
      return (current) => upsertManagedSection(current ?? '', op.content);
    case 'write_owned':
      return (current) => {
        const next = toByteText(op.content);
        if (!mayReplace(current)) return NOT_OWNED;
        return saysTheSame(current ?? '', next) ? current : next;
      };
    case 'remove_section':
      return withoutSection(join(root, op.target.path));
    case 'remove_owned':
      return (current) => (mayReplace(current) ? null : NOT_OWNED);
  }
}

/**
 * From a checkout where no agent works: it keeps Claude Code from reading AGENTS.md in all worktrees below, and Git from
 * removing this one. What can't be changed waits for a later pass. Only a save that may be lost has to be told.
 */
async function removeFormerImport(root: string): Promise<void> {
  try {
    for (const op of await planImportRemoval(root, false))
      await editFile(join(root, op.target.path), await editFor(op, root));
  } catch (failure) {
    if (failure instanceof Failure) throw failure;
  }
}

/** Only Git knows whether the file was there, but empty, and whether the last line above the section had an end. */
async function withoutSection(file: string): Promise<Edit> {
  const inLines = (byteText: string) => byteText.replaceAll('\r\n', '\n');
  const committed = await textInIndex(file);
  return (current) => {
    const rest = stripManagedSections(current ?? '');
    const unended = rest.replace(/\r?\n$/, '');
    const isCommitted = committed != null && inLines(unended) === inLines(toByteText(committed));
    return current && (isCommitted ? unended : rest || null);
  };
}

async function tidyWorkspace(root: string): Promise<void> {
  await removeUnfinishedEdits(root);
  for (const path of OWNED_PATHS) {
    if (await hasUnsafeParent(root, path)) continue;
    await removeUnfinishedEdits(dirname(join(root, path)));
    await removeCopies(join(root, path));
  }
}

/**
 * A cloud makes one, such as "vextal-shared-memory 2.mdc", when two computers write the file at once. It would tell the
 * agents for good what has been forgotten since, and Git doesn't ignore it.
 */
async function removeCopies(path: string): Promise<void> {
  const { dir, base, name, ext } = parse(path);
  const names = await readdir(dir).catch(() => []);
  for (const copy of names.filter((one) => one !== base && one.startsWith(name) && one.endsWith(ext)))
    await editFile(join(dir, copy), (text) => (text && isOwnedIndexFile(text) ? null : text));
}

/** Also one that a person has made their own: the memories in it are still not for the repository. */
async function filesWithIndex(root: string, { prefix }: ExcludeLocation): Promise<string[]> {
  // Where the folder around a worktree is missing too, its drive may be away, with all that it has.
  if (!(await statusOf(resolve(root, prefix.replace(/[^/]+/g, '..'), '..')))) return IGNORED_PATHS;
  const found = await Promise.all(IGNORED_PATHS.map((path) => probeDeliveryPath(join(root, path))));
  const hasIndex = (text: string) => bearsOwnedMarker(text) || hasManagedSection(text);
  return IGNORED_PATHS.filter((_, at) => found[at]?.kind === 'file' && hasIndex(found[at].text));
}
