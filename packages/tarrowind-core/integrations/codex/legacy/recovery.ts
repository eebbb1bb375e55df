import { FileSwap } from './file-swap.ts';
import { type CodexLegacyTransaction, readCodexLegacyJournal } from './journal.ts';

/**
 * Runs before Codex's files are read: completes a migration that was committed and undoes any other that had begun.
 * One that is only approved stays waiting. When this fails, the journal stays for the next attempt.
 */
export async function recoverCodexLegacyMigration(home: string): Promise<void> {
  const transaction = await readCodexLegacyJournal(home);
  if (transaction) await settleCodexLegacyMigration(transaction);
}

export async function settleCodexLegacyMigration(transaction: CodexLegacyTransaction): Promise<void> {
  const { phase, mutations } = transaction.journal.record;
  if (phase === 'native-pending') return;
  const swaps = mutations.map((mutation) => new FileSwap(transaction, mutation));
  if (phase === 'committed') for (const swap of swaps) await swap.commitCodexMutation();
  else for (const swap of swaps.reverse()) await swap.rollBackCodexMutation();
  await transaction.journal.remove();
}
