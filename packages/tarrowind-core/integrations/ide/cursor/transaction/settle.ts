/** Ends a transaction, open or interrupted. The journal decides the direction, and keeps it until all is done. */
import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { assertNoCommandRunning } from '../../running-command.ts';
import { recoverCursorManagedInstall } from '../install/recover-install.ts';
import { CURSOR_BACKUPS } from '../legacy/snapshot.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import type { CursorOuterJournal } from './journal.ts';
import { type CursorTransactionHandle, readCursorOuterJournal } from './journal-file.ts';
import { rollBackCursorOuterJournal } from './roll-back.ts';
import { commitCursorOuterJournal } from './roll-forward.ts';

/** Asks Cursor for the old extension. */
type ExtensionQuery = () => Promise<string | null>;

/** Settles the `open` transaction, or else one that is found on the disk. */
export async function recoverCursorOuterTransaction(session: IntegrationSession, open?: CursorTransactionHandle) {
  await open?.journal.restore();
  const handle = open ?? (await readCursorOuterJournal(session.home));
  if (!handle) return;
  const { realHome, journal } = handle;
  await assertNoCommandRunning(join(realHome, CURSOR_BACKUPS), 'cursor');
  try {
    await recoverCursorManagedInstall(session.home, true, () => journal.assertUnchanged());
  } catch (cause) {
    await journal.restore().catch((second) => {
      const trouble = `Cursor outer transaction journal repair failed: ${errorMessage(second)}`;
      throw new Error(`${errorMessage(cause)}; ${trouble}`, { cause });
    });
    throw cause;
  }
  await settleCursorOuterJournal(handle, () => queryCursorLegacyVsixIdentity(session, { afterRemoval: true }));
}

async function settleCursorOuterJournal(handle: CursorTransactionHandle, query: ExtensionQuery): Promise<void> {
  const { journal } = handle;
  const reached = journal.record.phase;
  const phase = await decide(journal.record, query);
  // No legacy item has moved by then. So none must come back, not even one that its owner has deleted since.
  const hasNothingToBringBack = reached === 'prepared' || reached === 'native-installed';
  if (phase === reached) await journal.assertUnchanged();
  else await journal.update({ phase, ...(hasNothingToBringBack && { mutations: [] }) });

  if (phase === 'committed') {
    await assertExpectedExtensionGone(journal.record, query);
    await commitCursorOuterJournal(handle);
    await assertExpectedExtensionGone(journal.record, query);
  } else {
    await rollBackCursorOuterJournal(handle);
  }
  await journal.remove();
}

/** Backwards, unless the extension has gone: that cannot be brought back, and the old wiring is useless without it. */
async function decide({ phase, legacyVsixIdentity, legacyVsixExpected }: CursorOuterJournal, query: ExtensionQuery) {
  if (phase === 'committed' || phase === 'rollback-required') return phase;
  if (phase !== 'vsix-uninstalling' && phase !== 'vsix-uninstalled') return 'rollback-required';
  if (legacyVsixExpected) return (await query()) === null ? 'committed' : 'rollback-required';
  if (!legacyVsixIdentity) return 'rollback-required';
  return phase === 'vsix-uninstalled' || (await query()) !== legacyVsixIdentity ? 'committed' : 'rollback-required';
}

/** An older journal does not say which extension was approved, so any at all may be that one. */
async function assertExpectedExtensionGone({ legacyVsixExpected }: CursorOuterJournal, query: ExtensionQuery) {
  if (!legacyVsixExpected || (await query()) === null) return;
  throw new Error(
    'Committed schema-1 Cursor transaction still has legacy VSIX ownership; Tarrowind preserved its journal and verified native files',
  );
}
