/** The step that takes the legacy wiring away. It deletes nothing: each item waits beside its place for the commit. */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { flushFolder, rename } from '@tarrowind/shared/files/disk.ts';
import { readSeenFile } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { moveUnlessTaken } from '@tarrowind/shared/files/move-unless-taken.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { writeFlushedFile } from '@tarrowind/shared/files/writing/write-new-file.ts';
import { failedStep } from '../../../failures.ts';
import {
  assertDirectoryIdentity,
  assertPathAbsent,
  identityOf,
  isSameIdentity,
} from '../../../files/entry-identity.ts';
import { describeBytes } from '../../../files/file-contents.ts';
import { assertTreeMatches, manifestEntries } from '../../../files/file-trees.ts';
import { holdingSiblingPath, resolveAntigravityLegacyPath } from '../../../files/home-paths.ts';
import { PathFailure } from '../../../files/path-failure.ts';
import { type CommandResult, successResult } from '../../../runtime/command-runner.ts';
import type { LegacyConfigFile } from '../wiring/config-files.ts';
import type { LegacyDirectory } from '../wiring/owned-folders.ts';
import type { AntigravityLegacySnapshot } from '../wiring/snapshot.ts';
import { writeAntigravityLegacyBackup } from './backup.ts';
import type { AntigravityLegacyMutation, AntigravityTransactionJournal } from './journal.ts';
import { writeAntigravityJournal } from './journal-file.ts';
import { isOriginal } from './roll-back.ts';

type LegacyItem = LegacyConfigFile | LegacyDirectory;

const HOLDING = 'Antigravity legacy holding path';

/** Leaves the journal "committed" if it succeeds. Either way the caller then settles it. */
export async function applyAntigravityLegacyMigration(
  snapshot: AntigravityLegacySnapshot,
  journal: AntigravityTransactionJournal,
): Promise<CommandResult> {
  const { id, realHome } = snapshot;
  const moves = [...snapshot.files, ...snapshot.directories].map((item, index) => {
    const mutation = mutationOf(item, holdingSiblingPath(item.relativeHomePath, id, index));
    return { item, mutation, holding: join(realHome, mutation.holdingRelativeHome) };
  });
  const record = (phase: AntigravityTransactionJournal['phase'], count: number) =>
    writeAntigravityJournal(realHome, {
      ...journal,
      phase,
      mutations: moves.slice(0, count).map(({ mutation }) => mutation),
    });

  let backup: string | undefined;
  try {
    for (const { item } of moves) await assertUnchanged(realHome, item);
    backup = await writeAntigravityLegacyBackup(snapshot);
    for (const [index, { item, holding }] of moves.entries()) {
      await assertPathAbsent(holding, HOLDING);
      await record('legacy-mutating', index + 1);
      await moveToHolding(realHome, item, holding);
      if ('original' in item && item.migrated) await writeReplacement(item, item.migrated);
    }
    for (const { item, mutation, holding } of moves) {
      await assertHeld(item, holding);
      // An edit is its owner's. But where Antigravity has written its old file back, nothing has been migrated.
      if (await isOriginal(item.absolutePath, mutation)) {
        throw new PathFailure('Migrated Antigravity legacy wiring is back', item.absolutePath);
      }
    }
    await record('committed', moves.length);
    return successResult(`Backed up legacy Antigravity integration at ${backup}`);
  } catch (error) {
    const stdout = backup ? `Legacy backup retained at ${backup}` : '';
    return { ...failedStep(error, 'LEGACY_MIGRATION_FAILED'), stdout };
  }
}

function mutationOf(item: LegacyItem, holdingRelativeHome: string): AntigravityLegacyMutation {
  const paths = { sourceRelativeHome: item.relativeHomePath, holdingRelativeHome };
  if ('files' in item) {
    return {
      kind: 'directory',
      ...paths,
      originalFile: null,
      originalTree: manifestEntries(item.files),
      replacement: null,
    };
  }
  const replacement = item.migrated && describeBytes(item.migrated);
  return { kind: 'file', ...paths, originalFile: describeBytes(item.original), originalTree: null, replacement };
}

async function assertUnchanged(realHome: string, item: LegacyItem): Promise<void> {
  const refusal = (what: string) => new PathFailure(`Legacy Antigravity ${what}`, item.absolutePath);
  const seen = await resolveAntigravityLegacyPath(realHome, item.relativeHomePath);
  const isSame = seen && isSameIdentity(identityOf(seen), item.identity);
  if ('files' in item) {
    if (!isSame || !seen.isDirectory()) throw refusal('directory changed after preview');
    return assertTreeMatches(item.absolutePath, item.files, 'Legacy Antigravity directory');
  }
  if (!isSame || !seen.isFile() || Number(seen.size) !== item.original.length)
    throw refusal('file changed after preview');
  const bytes = await readSeenFile(item.absolutePath, seen);
  if (!bytes) throw refusal('file changed immediately before migration');
  if (!bytes.equals(item.original)) throw refusal('file contents changed after preview');
}

async function moveToHolding(realHome: string, item: LegacyItem, holding: string): Promise<void> {
  await assertUnchanged(realHome, item);
  await assertPathAbsent(holding, HOLDING);
  await rename(item.absolutePath, holding);
  await flushFolder(dirname(holding));
  await assertHeld(item, holding);
}

async function assertHeld(item: LegacyItem, holding: string): Promise<void> {
  if ('files' in item) {
    await assertDirectoryIdentity(holding, item.identity, 'Moved Antigravity legacy path');
    return assertTreeMatches(holding, item.files, 'Moved Antigravity legacy path');
  }
  const refusal = (what: string) => new Error(`Moved Antigravity legacy file ${what}: ${holding}`);
  const seen = await linkStatus(holding);
  if (!seen?.isFile()) throw refusal('is unsafe');
  if (!isSameIdentity(identityOf(seen), item.identity)) throw refusal('identity changed');
  const bytes = Number(seen.size) === item.original.length ? await readSeenFile(holding, seen) : null;
  if (!bytes?.equals(item.original)) throw refusal('changed');
}

/** Never over a file that Antigravity has written since the original was moved away. */
async function writeReplacement({ absolutePath, mode }: LegacyConfigFile, bytes: Buffer): Promise<void> {
  const temporary = join(dirname(absolutePath), `.${basename(absolutePath)}.${randomUUID()}.tmp`);
  try {
    await writeFlushedFile(temporary, bytes, mode || 0o600);
    if (!(await moveUnlessTaken(temporary, absolutePath))) {
      throw new PathFailure('Legacy Antigravity file changed immediately before migration', absolutePath);
    }
  } catch (error) {
    await removeFile(temporary).catch(() => {});
    throw error;
  }
  await flushFolder(dirname(absolutePath));
}
