/** The swap journal in Cursor's folder, as an install and its recovery work with it. */
import { dirname, join } from 'node:path';
import type { FileIdentity } from '../../../files/entry-identity.ts';
import type { JournalPlace } from '../../../files/journal/journal-folder.ts';
import type { OpenJournal } from '../../../files/journal/open-journal.ts';
import type { ManagedPluginPaths } from '../../managed-roots.ts';
import type { Guard, RecordedTree } from '../../recorded-tree.ts';
import type { TransactionalSwapJournal } from '../../swap-journal.ts';
import type { PublishJournal } from '../publication/publish-file.ts';

export type InstallJournal = OpenJournal<TransactionalSwapJournal>;

export function swapJournalPlace({ journal }: ManagedPluginPaths, parentIdentity: FileIdentity): JournalPlace {
  return { path: journal, label: 'Cursor recovery journal', parentIdentity };
}

export function stageOf({ place, record }: InstallJournal): RecordedTree {
  return { root: join(dirname(place.path), record.stageName), identity: record.stageIdentity, files: record.files };
}

/** `outer` is asked before every write; the journal looks at itself then anyway. */
export function publishJournalOf(journal: InstallJournal, outer: Guard | undefined): PublishJournal {
  return {
    parent: dirname(journal.place.path),
    parentIdentity: journal.place.parentIdentity,
    token: journal.record.transactionId,
    async record(publishTemp) {
      await outer?.();
      await journal.update({ publishTemp });
    },
  };
}

/** The check between two steps: first that of the transaction around the install, then the journal's own. */
export function guardOf(journal: { assertUnchanged: Guard }, outer: Guard | undefined): Guard {
  return async () => {
    await outer?.();
    await journal.assertUnchanged();
  };
}
