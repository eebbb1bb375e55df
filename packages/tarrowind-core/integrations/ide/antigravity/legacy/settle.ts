/** Commits or undoes the migration that a journal describes. Every part of it can be cut short and run again. */
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { namePath } from '../../../files/path-failure.ts';
import { leaveToOwner } from '../../proven-removal.ts';
import { commitLegacyMutation, commitNativeBackup } from './commit.ts';
import type { AntigravityTransactionJournal } from './journal.ts';
import { readAntigravityJournal, removeAntigravityJournal } from './journal-file.ts';
import { rollbackLegacyMutation, rollbackNativePlugin } from './roll-back.ts';

/** The journal stays until every item is settled. */
export async function recoverAntigravityTransaction(realHome: string): Promise<void> {
  const journal = await readAntigravityJournal(realHome);
  if (!journal) return;
  const errors = await settleEveryItem(realHome, journal);
  if (errors.length > 0) {
    throw new AggregateError(
      errors,
      `Antigravity transaction recovery needs attention: ${errors.map(errorMessage).join('; ')}`,
    );
  }
  await removeAntigravityJournal(realHome);
}

/** An item that cannot be settled holds up no other. Each error names its path. */
async function settleEveryItem(realHome: string, journal: AntigravityTransactionJournal): Promise<Error[]> {
  const errors: Error[] = [];
  async function attempt(relativeHome: string, work: Promise<void>): Promise<void> {
    await work.catch(namePath(join(realHome, relativeHome))).catch((error) => errors.push(error));
  }

  if (journal.phase === 'committed') {
    for (const mutation of journal.mutations) {
      await attempt(mutation.sourceRelativeHome, commitLegacyMutation(realHome, mutation).catch(leaveToOwner));
    }
    await attempt(journal.nativeBackupRelativeHome, commitNativeBackup(realHome, journal));
  } else {
    for (const mutation of journal.mutations.toReversed()) {
      await attempt(mutation.sourceRelativeHome, rollbackLegacyMutation(realHome, mutation));
    }
    await attempt(journal.nativeDestinationRelativeHome, rollbackNativePlugin(realHome, journal));
  }
  return errors;
}
