import { join } from 'node:path';
import { tellingWhatHoldsUp } from '../../hosts/attention-path.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { mayHoldUnfinishedWork } from '../unfinished-work.ts';
import { CURSOR_BACKUPS } from './legacy/snapshot.ts';

/**
 * Finishes or undoes whatever an earlier run left open in Cursor. It comes before every inspection, preview and
 * change: one made beside an open journal would be undone by it later, or keep it from ever being settled.
 */
export async function settleCursor(session: IntegrationSession): Promise<void> {
  if (!(await mayHoldUnfinishedWork(join(session.home, CURSOR_BACKUPS)))) return;
  const { recoverCursorUninstallTransaction } = await import('./uninstall/recover.ts');
  const { recoverCursorOuterTransaction } = await import('./transaction/settle.ts');
  await recoverCursorUninstallTransaction(session.home)
    .then(() => recoverCursorOuterTransaction(session))
    .catch(tellingWhatHoldsUp('cursor', session.home));
}
