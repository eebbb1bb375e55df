/** Finishes or discards a write of a journal that was interrupted. It may itself be interrupted and run again. */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, posix } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { MAX_JOURNAL_BYTES, readTextWithIdentity } from '../bounded-reads.ts';
import { syncFile } from '../durable-writes.ts';
import { assertSameIdentity, type FileIdentity, identityOf } from '../entry-identity.ts';
import { resolveStoredPath } from '../home-paths.ts';
import { PathFailure } from '../path-failure.ts';
import { writeGuardedFile } from './journal-file.ts';
import {
  assertParentUnchanged,
  holdsText,
  type JournalPlace,
  linkPinned,
  type PinnedFile,
  rewriteFileInPlace,
  unlinkPinned,
} from './journal-folder.ts';
import { onDeviceOfToday } from './stored-records.ts';
import { parseStagingName, parseWriteAheadName, type WriteIntent, writeAheadPrefix } from './write-ahead-names.ts';

/** Takes a journal's parsed JSON and gives its transaction's id; fails on what is no such journal. */
export type JournalParser = (value: unknown) => { id: string };

interface Sibling extends PinnedFile {
  text: string;
}

/**
 * Runs before every reading of a journal, and leaves nothing beside it. A write-ahead file always wins, because it was
 * whole before it got that name. Refuses, and changes nothing, where it finds names that no write could have left.
 */
export async function recoverWriteAhead(place: JournalPlace, parse: JournalParser): Promise<void> {
  const { path, label } = place;
  await assertParentUnchanged(place);
  const names = await readdir(dirname(path));
  const [published, second] = names.filter((name) => name.startsWith(writeAheadPrefix(path)));
  const [staged, secondStaged] = names.filter((name) => name.startsWith(`.${writeAheadPrefix(path)}`));
  if (second) throw new Error(`${label} has ambiguous write-ahead recovery files`);
  if (!published && secondStaged) throw new Error(`${label} has ambiguous write-ahead staging files`);
  const name = published ?? (staged && (await settleStaging(place, staged, parse)));
  if (name) await rollForward(place, name, parse);
}

/** The same for a journal named from the home. Gives its place, or null when even its folder is missing. */
export async function recoverHomeWriteAhead(
  realHome: string,
  relativePath: string,
  parse: JournalParser,
  label: string,
): Promise<JournalPlace | null> {
  const [owner = label] = label.split(' ');
  const parent = await resolveStoredPath(realHome, posix.dirname(relativePath), owner);
  if (!parent) return null;
  if (!parent.isDirectory()) throw new Error(`${label} parent is unsafe`);
  const place = { path: join(realHome, relativePath), label, parentIdentity: identityOf(parent) };
  await recoverWriteAhead(place, parse);
  return place;
}

/** Makes a journal hold exactly `text` again, whatever a failed write has left. Gives its identity. */
export async function restoreJournalText(
  place: JournalPlace,
  pinned: FileIdentity,
  id: string,
  text: string,
  parse: JournalParser,
): Promise<FileIdentity> {
  await recoverWriteAhead(place, parse);
  const identity = await journalIdentity(place, `${place.label} is unsafe`);
  if (!identity) return writeGuardedFile(place, id, text);
  assertSameIdentity(identity, pinned, place.label);
  return (await holdsText(place.path, text)) ? pinned : writeGuardedFile(place, id, text, pinned);
}

/** Removes a staging file that stands alone, or gives it its write-ahead name and returns that. */
async function settleStaging(place: JournalPlace, name: string, parse: JournalParser): Promise<string | undefined> {
  const { path, label } = place;
  const { staging, writeAheadName, intent } = await readStaging(place, name, parse);
  if (!intent || (await isUntouchedByRewrite(place, intent, parse))) {
    await unlinkPinned(place, staging);
    return undefined;
  }
  // Its writer may have died between writing and flushing it.
  await syncFile(staging.path);
  const whenTaken = `${label} write-ahead file appeared during staging recovery`;
  await linkPinned(place, staging, join(dirname(path), writeAheadName), whenTaken);
  return writeAheadName;
}

/** A file that is empty or half-written has no intent: it was never published, and nothing depends on it. */
async function readStaging(place: JournalPlace, name: string, parse: JournalParser) {
  const label = `${place.label} write-ahead staging`;
  const path = join(dirname(place.path), name);
  const writeAheadName = parseStagingName(name) ?? '';
  const named = parseWriteAheadName(place.path, writeAheadName);
  if (!named || !(await linkStatus(path))?.isFile()) throw new Error(`${label} file is unsafe`);
  const staging = await readSibling(path, label);
  const isWhole = staging.text.endsWith('\n') && parseJson(staging.text) !== undefined;
  return { staging, writeAheadName, intent: isWhole ? confirmIntent(place, named, staging, parse, label) : undefined };
}

async function isUntouchedByRewrite(place: JournalPlace, { id, target }: WriteIntent, parse: JournalParser) {
  const { path, label } = place;
  const identity = target && (await journalIdentity(place, `${label} is unsafe during staged rewrite recovery`));
  if (!identity) return false;
  assertSameIdentity(identity, target, label);
  const journal = await readTextWithIdentity(path, MAX_JOURNAL_BYTES);
  if (!journal) throw new Error(`${label} disappeared during staged rewrite recovery`);
  assertSameIdentity(journal, target, label);
  let found: string;
  try {
    found = parse(JSON.parse(journal.text)).id;
  } catch {
    return false;
  }
  if (found !== id) throw new Error(`${label} has a different valid transaction than its write-ahead staging file`);
  return true;
}

async function rollForward(place: JournalPlace, name: string, parse: JournalParser): Promise<void> {
  const { path, label } = place;
  const named = parseWriteAheadName(path, name);
  if (!named) throw new Error(`${label} write-ahead recovery name is invalid`);
  const writeAhead = await readSibling(join(dirname(path), name), `${label} write-ahead recovery`);
  const { target } = confirmIntent(place, named, writeAhead, parse, `${label} write-ahead recovery`);

  const during = `during ${target ? 'rewrite' : 'create'} recovery`;
  const identity = await journalIdentity(place, `${label} is unsafe ${during}`);
  if (!identity) {
    await linkPinned(place, writeAhead, path, `${label} appeared ${during}`);
  } else if (identity.inode !== writeAhead.identity.inode) {
    // Otherwise the journal is the write-ahead file itself: an earlier attempt had linked it.
    assertSameIdentity(identity, target ?? writeAhead.identity, label);
    await rewriteFileInPlace(place, identity, writeAhead.text);
  }
  await removeStagingAliases(place, writeAhead, parse);
  await unlinkPinned(place, writeAhead);
}

async function removeStagingAliases(place: JournalPlace, { path }: PinnedFile, parse: JournalParser): Promise<void> {
  const aliases = async () => (await readdir(dirname(path))).filter((name) => name.startsWith(`.${basename(path)}.`));
  const found = await aliases();
  for (const name of found) await unlinkPinned(place, (await readStaging(place, name, parse)).staging);
  if (found.length > 0 && (await aliases()).length > 0) {
    throw new Error(`${place.label} write-ahead staging alias cleanup did not complete`);
  }
}

async function readSibling(path: string, label: string): Promise<Sibling> {
  const read = await readTextWithIdentity(path, MAX_JOURNAL_BYTES);
  if (!read) throw new Error(`${label} file disappeared`);
  const { text, ...identity } = read;
  return { path, identity, text, label: `${label} file` };
}

/** What a sibling's name says, once its text has proven to be a journal of that very transaction. */
function confirmIntent(
  place: JournalPlace,
  named: WriteIntent,
  { text }: Sibling,
  parse: JournalParser,
  label: string,
) {
  let record: unknown;
  let id: string;
  try {
    record = JSON.parse(text);
    id = parse(record).id;
  } catch (cause) {
    throw new Error(`${label} is invalid: ${errorMessage(cause)}`, { cause });
  }
  if (id !== named.id) throw new Error(`${label} has a different transaction identity`);
  return onDeviceOfToday({ named, record }, place.parentIdentity.device).named;
}

async function journalIdentity({ path }: JournalPlace, whenUnsafe: string): Promise<FileIdentity | undefined> {
  const status = await linkStatus(path);
  if (status && !status.isFile()) throw new PathFailure(whenUnsafe, path);
  return status && identityOf(status);
}
