import { realpath } from 'node:fs/promises';
import { tellingWhatHoldsUp } from '../../hosts/attention-path.ts';
import { assertNoCommandRunning } from '../running-command.ts';
import { journalStatus, transactionFolder } from './legacy/journal-place.ts';
import { recoverAntigravityManagedInstall } from './recover-install.ts';

/** Ends whatever is unfinished in Antigravity's folders. Comes before every read and change of the two roots. */
export async function recoverAntigravityOuterTransaction(home: string): Promise<void> {
  await assertNoCommandRunning(await transactionFolder(home, false), 'antigravity');
  // A swap lies inside the migration, and could not be judged any more once that has taken its plugin away.
  await recoverAntigravityManagedInstall(home, false);
  const realHome = await realpath(home);
  if (!(await journalStatus(realHome))) return;
  const { recoverAntigravityTransaction } = await import('./legacy/settle.ts');
  await recoverAntigravityTransaction(realHome).catch(tellingWhatHoldsUp('antigravity', home));
  await recoverAntigravityManagedInstall(home, false);
}
