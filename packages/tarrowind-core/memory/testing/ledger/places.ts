/** Who gets the few places that the edition has for notes and plans. */
import { dirname } from 'node:path';
import { expect } from 'vitest';
import { hasNameOf } from '../../host-files/item-keys.ts';
import { documentSources } from '../../sync/document-metadata.ts';
import { wordsIn } from './ledger.ts';
import type { Machine } from './machine.ts';
import type { Scene } from './scene.ts';

/** What a pass has archived stands in no file here, in whichever checkout, unless its report says why. */
export async function checkArchivings({ ledger, service }: Scene, machine: Machine): Promise<void> {
  const archived = machine.archived.splice(0);
  if (archived.length === 0) return;
  const documents = await service.documents();
  const items = await machine.items();
  for (const [id, place] of archived) {
    const { notes = [], plans = [], overCap } = machine.reports[place] ?? {};
    const isTold = [...notes, ...plans].some(
      ({ document_id, state }) => document_id === id && ['archived', 'error'].includes(state),
    );
    const document = documents.find((one) => one.id === id);
    if (isTold || !document) continue;
    const beyondCap = overCap?.overflow.flatMap(({ item_keys }) => item_keys) ?? [];
    const unwanted = items.flatMap(({ item_key, body }) => (beyondCap.includes(item_key) ? wordsIn(body) : []));
    const words = wordsIn(document.body).filter((word) => !unwanted.includes(word));
    // Of two that were merged, one may stand there in other words by now, which have a document of their own.
    const [first = [], ...others] = words.map((word) => ledger.filesWith(machine, [word]));
    expect(
      first.filter((name) => others.every((names) => names.includes(name))),
      `where ${machine.name} has ${words}, though it has archived ${document.path}`,
    ).toEqual([]);
  }
}

/**
 * Once all is quiet, no deleted text keeps a place for which another one waits, and none of this machine is missing only
 * because the other one had deleted it.
 */
export async function checkPlaces({ ledger, machines, service }: Scene, machine: Machine): Promise<void> {
  const { docs, keys, lastReport } = await machine.computer.state();
  const present = (await machine.items()).map(({ item_key }) => item_key);
  const folders = new Set(ledger.filesWith(machine).map((name) => `~/${dirname(name)}`));
  const live = await service.documents({ status: 'active' });
  const madeRoom = (await service.documents({ status: 'archived' })).filter(({ custom }) => custom?.vextal_deleted);
  const missing = (lastReport?.plans ?? []).filter(
    ({ key, reason }) =>
      reason === 'archived_in_vextal' && madeRoom.some(({ id }) => id === docs.plan[key]?.document_id),
  );
  expect(missing, `plans of ${machine.name} that the other machine archived`).toEqual([]);
  for (const kind of ['memory', 'plan'] as const) {
    const rows = lastReport?.[kind === 'plan' ? 'plans' : 'notes'] ?? [];
    if (!rows.some(({ state, reason }) => state === 'quota_files' && reason !== 'over_cap')) continue;
    const inVain = Object.entries(docs[kind]).flatMap(([key, { document_id, content_hash, item_keys = [] }]) => {
      const document = live.find(({ id }) => id === document_id);
      const isInUse =
        rows.some((row) => row.document_id === document_id) ||
        item_keys.some((itemKey) => present.includes(itemKey)) ||
        document?.custom?.vextal_frozen === true;
      if (!document || isInUse) return [];
      const had = Object.keys(keys[kind]).filter((itemKey) => keys[kind][itemKey] === key);
      // A folder that seems empty may only be away, and a file that never had it here is the other machine's.
      const isAway = documentSources(document).some(
        ({ p }) => !folders.has(dirname(p)) || !had.some((itemKey) => hasNameOf(itemKey, p)),
      );
      // What a pass wrote just before it died may as well be the other machine's.
      const isUnknown = machine.hasLostTrack && document.custom?.vextal_content_hash !== content_hash;
      const stands = machines.some((one) => ledger.filesWith(one, wordsIn(document.body)).length > 0);
      return isAway || isUnknown || stands ? [] : document.body;
    });
    expect(inVain, `deleted on ${machine.name}, where another ${kind} waits for a place`).toEqual([]);
  }
}

/** Nor does a document tell what was left out, unless the user has edited it, or another text or machine tells the same. */
export async function checkLeftOut({ ledger, machines, service }: Scene, machine: Machine): Promise<void> {
  const { heldTexts } = await machine.computer.state();
  const byFate = Map.groupBy(await machine.items(), ({ content_hash }) => heldTexts[content_hash]?.left_out ?? false);
  const wordsOf = (isLeftOut: boolean) => new Set(byFate.get(isLeftOut)?.flatMap(({ body }) => wordsIn(body)));
  const isElsewhere = (word: string) => machines.some((one) => one !== machine && ledger.hasHad(one, word));
  const leftOut = [...wordsOf(true).difference(wordsOf(false))].filter((word) => !isElsewhere(word));
  const live = (await service.documents({ status: 'active' })).filter(({ id }) => !ledger.edits.has(id));
  expect(
    live.filter(({ kind, body }) => kind !== 'skill' && leftOut.some((word) => body.includes(word))),
    `what is shared though it was left out on ${machine.name}`,
  ).toEqual([]);
}
