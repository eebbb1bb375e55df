/** On the service's site the user forgets a path, a document's or a source's, since item keys are not known there. */
import type { Suppression } from '../../consolidation/suppressions.ts';
import type { HostItem } from '../../host-files/host-items.ts';
import { sharesItsFile } from '../../host-files/item-keys.ts';
import { lastSourceHash } from '../../store/state.ts';
import { documentPath } from '../report.ts';
import type { Run } from '../run-record.ts';

export function suppressionsForItems({ suppressions = [], state }: Run, items: readonly HostItem[]): Suppression[] {
  const byKey = Map.groupBy(suppressions, ({ item_key }) => item_key);
  if (!byKey.keys().some((key) => key.startsWith('web:'))) return [];

  const byHash = Map.groupBy(suppressions, ({ content_hash }) => content_hash);
  return items.flatMap(({ host, kind, item_key, content_hash, displayPath }) => {
    if (kind === 'skill') return [];
    const key = state.keys[kind][item_key];
    const record = key ? state.docs[kind][key] : undefined;
    const ofDocument = key ? (byKey.get(`web:${kind}:${record?.path ?? documentPath(kind, key)}`) ?? []) : [];
    // A path says nothing about the other memories of its file, nor about another text that has come there since.
    const isPart = sharesItsFile(item_key);
    const ofSource = (byKey.get(`web:${kind}:${displayPath}`) ?? []).filter(
      (web) => web.host === host && (!isPart || (record && lastSourceHash(record) === web.content_hash)),
    );
    const hasStoodHere = (hash: string) => hash in state.heldTexts && !state.heldTexts[hash]?.elsewhere;
    const isOther = (web: Suppression) => hasStoodHere(web.content_hash) && !(content_hash in state.heldTexts);
    const ofPath = [...ofDocument, ...ofSource].filter((web) => !isOther(web));
    // Our own wording yielded to the document's, which therefore does not name it among its sources.
    const ofYieldedTo = (record?.source_hash && byHash.get(record.content_hash)) || [];
    const known = (web: Suppression) => isPart && { forgotten_as: web.forgotten_as ?? web.item_key };
    return [...ofPath, ...ofYieldedTo].map((web) => ({ ...web, host, item_key, ...known(web) }));
  });
}
