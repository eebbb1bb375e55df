/** After the last step: makes sure that the new plugin is whole and Cursor's only one, and commits. */
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { IntegrationSession } from '../../../hosts/integration-session.ts';
import { queryCursorLegacyVsixIdentity } from '../owners/legacy-extension.ts';
import { readCursorMarketplaceInventory } from '../owners/marketplace-cache.ts';
import { assertCursorCompatibilityCacheSet } from '../owners/retired-imports.ts';
import { retiredImportHoldingPaths } from './journal.ts';
import type { CursorTransactionHandle } from './journal-file.ts';
import { verifyNewPlugin } from './moves.ts';
import { recoverCursorOuterTransaction } from './settle.ts';

/** What to tell the user, depending on the direction that is left. */
interface Objection {
  /**
   * Told when the transaction can still be undone and the previous plugin brought back.
   */
  back: string;
  /**
   * Told once the old extension is gone, when the new plugin is kept.
   */
  forward: string;
}

/** After a failure the transaction is still open, and the caller's to settle. */
export async function finalizeCursorOuterTransaction(session: IntegrationSession, handle: CursorTransactionHandle) {
  const { journal } = handle;
  const objection = await findObjection(session, handle);
  if (objection) {
    // The old extension has been uninstalled in this phase, and the journal holds no way to
    // install it again. So the phase stays as it is and no rollback is asked for.
    if (journal.record.phase === 'vsix-uninstalled') throw new Error(objection.forward);
    // Recorded before the throw, so that even if the process ends here the next settling finds
    // that it must go back.
    await journal.update({ phase: 'rollback-required' });
    throw new Error(objection.back);
  }
  // The commit is this one phase change. Clearing up comes after it, and a crash in between leaves
  // a committed journal for the next settling to finish.
  await journal.update({ phase: 'committed' });
  await recoverCursorOuterTransaction(session, handle);
}

/**
 * Looks for reasons against the commit, and the first one found decides the message. The checks
 * read and change nothing here, since the choice of direction belongs to the caller.
 */
async function findObjection(
  session: IntegrationSession,
  handle: CursorTransactionHandle,
): Promise<Objection | undefined> {
  const extension = await queryCursorLegacyVsixIdentity(session);
  if (extension) {
    return {
      back: 'A legacy Vextal Cursor extension appeared before commit; Tarrowind is rolling back the native update',
      forward: `Cursor ownership became unresolved after the approved Vextal VSIX ID was verified absent (${extension} appeared). Tarrowind is preserving the verified native plugin.`,
    };
  }
  // Retired imports that this transaction moved aside still lie in Cursor's plugin cache. They are
  // passed to both cache checks so as not to be taken for another owner.
  const holdings = retiredImportHoldingPaths(handle.journal.record);
  const inventory = await readCursorMarketplaceInventory(session.home, holdings);
  if (inventory.native || inventory.legacyCompatibilityState !== 'absent') {
    return {
      back: 'Cursor ownership evidence appeared before commit; Tarrowind is restoring the previous native plugin',
      forward:
        'Cursor ownership evidence appeared after the approved Vextal VSIX ID was verified absent. Tarrowind is preserving the verified native plugin and leaving ownership unresolved.',
    };
  }
  try {
    await assertCursorCompatibilityCacheSet(session.home, [], holdings);
  } catch (error) {
    return {
      back: `${errorMessage(error)}; Tarrowind is restoring the native plugin`,
      forward: `${errorMessage(error)}; the approved Vextal VSIX ID was verified absent, so Tarrowind is preserving the verified native plugin and leaving ownership unresolved`,
    };
  }
  try {
    // Comes last, so the check of the plugin's files is the one closest to the commit.
    await verifyNewPlugin(handle, 'Cursor native plugin at final commit');
  } catch (error) {
    return {
      back: `${errorMessage(error)}; Tarrowind is restoring the previous native plugin`,
      forward: `${errorMessage(error)}; the approved Vextal VSIX ID was verified absent, so Tarrowind preserved the native transaction for automatic recovery`,
    };
  }
  return undefined;
}
