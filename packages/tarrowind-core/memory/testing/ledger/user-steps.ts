/** What the user does on the memory-sync screen and on the service's site. */
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { type Ledger, wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import type { Scene } from './scene.ts';

export async function leavesOut(scene: Scene, machine: Machine, shown: FerylSyncReport): Promise<string> {
  const row = anyRow(scene, shown);
  if (!row) return 'has nothing to leave out';
  const words = await wordsOf(machine, row.item_keys);
  await banning(scene.ledger, scene.ledger.leftOut(machine), words, () =>
    machine.app.setItemPick(row.item_keys, 'exclude'),
  );
  return `leaves out ${row.key} (${words})`;
}

export async function includesAgain({ dice, ledger }: Scene, machine: Machine): Promise<string> {
  const { items: picks } = await machine.computer.state();
  const item = dice.any((await machine.items()).filter(({ item_key }) => picks[item_key]));
  if (!item) return 'has nothing to include';
  for (const word of wordsIn(item.body)) ledger.sharesAgain(machine, word);
  await machine.app.setItemPick(item.item_key, dice.oneOf('include', null)).catch(() => {});
  return `includes ${item.item_key}`;
}

export async function forgets(scene: Scene, machine: Machine, shown: FerylSyncReport): Promise<string> {
  const { dice, ledger } = scene;
  const row = anyRow(scene, shown);
  if (!row) return 'has nothing to forget';
  const { kind, key, document_id } = row;
  const reason = dice.oneOf('forget', 'stop_sharing', 'delete');
  if (document_id && reason !== 'stop_sharing') ledger.edits.delete(document_id);
  if (document_id && reason === 'delete') ledger.stored.delete(document_id);
  const words = await wordsOf(machine, row.item_keys);
  if (!document_id || reason === 'delete') for (const word of words) ledger.knownByHash.add(word);
  await banning(ledger, ledger.forgotten, words, () =>
    machine.app.forget({ kind, key, reason, deleteDocument: reason === 'delete' }),
  );
  return `says "${reason}" to ${key} (${words})`;
}

export async function answers({ dice, ledger }: Scene, machine: Machine, shown: FerylSyncReport) {
  const suggestion = dice.any(shown.suggestions);
  if (!suggestion) return 'has nothing to answer';
  const action = dice.oneIn(3) ? 'dismiss' : suggestion.reason === 'source_drift' ? 'resume' : 'include_again';
  if (action === 'resume') {
    // The answer stands until the source has been written, whatever the document has come to hold by then.
    ledger.edits.delete(suggestion.document_id ?? '');
    ledger.resumed.add(suggestion.document_id ?? '');
  }
  if (action === 'include_again') {
    for (const words of [ledger.forgotten, ledger.reworded]) {
      for (const word of words) ledger.unsure.add(word);
      words.clear();
    }
    ledger.knownByHash.clear();
  }
  await machine.app.resolveSuggestion({ action, suggestion }).catch(() => {});
  return `answers "${action}" about ${suggestion.key ?? suggestion.item_key}`;
}

export async function editsOnTheService({ dice, ledger, service }: Scene): Promise<string> {
  const documents = await service.documents({ status: 'active' });
  const document = dice.any(documents.filter(({ kind }) => kind !== 'skill'));
  if (!document) return 'has nothing to edit';
  const word = ledger.newWord();
  await service.standIn.update('documents', document.id, { body: `My own wording, ${word}` });
  if (!ledger.resumed.has(document.id)) ledger.edits.set(document.id, word);
  // The document is in the user's hands now, title and all.
  for (const one of wordsIn(document.title)) ledger.releases(one);
  return `edits ${document.path} on the service to ${word}`;
}

function anyRow({ dice }: Scene, { notes, plans }: FerylSyncReport): MemorySyncRow | undefined {
  return dice.any(
    [...notes, ...plans].filter(({ state, reason }) => state !== 'archived' && reason !== 'archive_pending'),
  );
}

async function wordsOf(machine: Machine, itemKeys: string[]): Promise<string[]> {
  const items = (await machine.items()).filter(({ item_key }) => itemKeys.includes(item_key));
  return items.flatMap(({ body }) => wordsIn(body));
}

/** Only an action that said it succeeded has promised anything. */
async function banning({ unsure }: Ledger, banned: Set<string>, words: string[], action: () => Promise<unknown>) {
  const outcome = await action().then(
    () => banned,
    () => unsure,
  );
  for (const word of words) outcome.add(word);
}
