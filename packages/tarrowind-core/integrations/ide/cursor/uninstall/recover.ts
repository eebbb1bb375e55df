/** Ends a removal by its journal: a committed one stays, every other is taken back. May be interrupted and run again. */

import { join } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { namePath } from '../../../files/path-failure.ts';
import { nameArchive, removeCursorUninstallArchive } from './archive.ts';
import { type CursorUninstallHandle, JOURNAL_LABEL, LAUNCHER_PATH, readCursorUninstallJournal } from './journal.ts';
import { restoreCursorLauncherFromArchive } from './restore-launcher.ts';
import { restoreCursorPluginFromArchive, verifyRestoredCursorPlugin } from './restore-plugin.ts';

/** To run before anything else reads or changes Cursor's plugin. Writes nothing where no removal was interrupted. */
export async function recoverCursorUninstallTransaction(home: string): Promise<void> {
  const removal = await readCursorUninstallJournal(home);
  if (removal) await settleCursorUninstall(removal);
}

/** After a failure the journal says what it last said, for the next attempt. */
export async function settleCursorUninstall(removal: CursorUninstallHandle): Promise<void> {
  const { journal } = removal;
  try {
    // Once committed, the archive is the user's.
    if (journal.record.phase !== 'committed') await rollBackCursorUninstall(removal);
    await journal.remove();
  } catch (cause) {
    await journal.restore().catch((second) => {
      throw new Error(`${errorMessage(cause)}; ${JOURNAL_LABEL} repair failed: ${errorMessage(second)}`, { cause });
    });
    throw cause;
  }
}

async function rollBackCursorUninstall(removal: CursorUninstallHandle): Promise<void> {
  const { launcher, pluginRelativeHome } = removal.journal.record;
  const namePlugin = namePath(join(removal.realHome, pluginRelativeHome));
  const identity = await restoreCursorPluginFromArchive(removal).catch(namePlugin);
  if (identity && launcher) {
    await restoreCursorLauncherFromArchive(removal, launcher).catch(namePath(join(removal.realHome, LAUNCHER_PATH)));
    // The archive is the only other copy, so the plugin is proven last thing before it goes.
    await verifyRestoredCursorPlugin(removal, identity).catch(namePlugin);
  }
  await removal.journal.assertUnchanged();
  await removeCursorUninstallArchive(removal).catch(nameArchive(removal));
}
