/** Which document of the service is a note's or a plan's own. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import type { ClusterSummary } from '../../consolidation/clusters.ts';
import { plansSimilar } from '../../consolidation/plans.ts';
import { safeNoteKey } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { documentPath } from '../report.ts';
import type { Run } from '../run-record.ts';
import { indexNoteDocuments } from './alike-notes.ts';

export type Matches = Map<ClusterSummary, LiveDocument>;

interface Keyed {
  key: string;
  text: ClusterSummary;
}

/** A note whose key is another memory's on the service gets the next free one. */
export async function matchNotes(run: Run): Promise<Matches> {
  const notes = run.notes.map((note) => ({ key: note.note_key, text: note }));
  const matches = await match(run, 'memory', notes, indexNoteDocuments);
  const freeKey = freeKeys(run, 'memory', () => [...run.notes, ...run.notesOverCap].map(({ note_key }) => note_key));
  for (const [index, note] of run.notes.entries()) {
    if (matches.has(note)) continue;
    note.note_key = freeKey(note.note_key);
    const listed = run.report.overCap?.fits[index];
    if (listed) listed.key = note.note_key;
  }
  return matches;
}

export async function matchPlans(run: Run): Promise<Matches> {
  const plans = run.plans.map((plan) => ({ key: plan.plan_key, text: plan }));
  const matches = await match(run, 'plan', plans, async (documents) => ({ key, text }) => {
    // Plans are alike by their outline alone, which is too little to go by unless they began under one key.
    const stem = documentPath('plan', key).replace(/(-\d+)*\.md$/, '');
    return documents.filter(
      ({ path, title, content, textHash }) =>
        path?.replace(/(-\d+)*\.md$/, '') === stem &&
        plansSimilar(text, { title, body: content, content_hash: textHash }),
    );
  });
  const freeKey = freeKeys(run, 'plan', () => [...run.plans, ...run.plansOverCap].map(({ plan_key }) => plan_key));
  for (const plan of run.plans) if (!matches.has(plan)) plan.plan_key = freeKey(plan.plan_key);
  return matches;
}

/** By this computer's record, else by the same text, else by a like one. A name alone proves nothing. */
async function match(
  { documents, state }: Run,
  kind: 'memory' | 'plan',
  all: Keyed[],
  prepareAlike: (free: LiveDocument[]) => Promise<(wanted: Keyed) => LiveDocument[]>,
): Promise<Matches> {
  const matches: Matches = new Map();
  const free = () => documents.all(kind).filter((document) => documents.isFree(document));

  async function round(candidatesOf: (wanted: Keyed) => (LiveDocument | undefined)[]): Promise<void> {
    for (const wanted of all) {
      if (matches.has(wanted.text)) continue;
      await restWhenDue();
      const candidates = candidatesOf(wanted);
      const named = documents.named(kind, documentPath(kind, wanted.key), safeNoteKey(wanted.key));
      const document = documents.claim([...named.filter((one) => candidates.includes(one)), ...candidates]);
      if (document) matches.set(wanted.text, document);
    }
  }

  await round(({ key }) => [documents.get(state.docs[kind][key]?.document_id)]);
  const byText = Map.groupBy(free(), ({ textHash }) => textHash);
  const byRecord = Map.groupBy(free(), ({ recordedHash }) => recordedHash);
  await round(({ text }) => [...(byText.get(text.content_hash) ?? []), ...(byRecord.get(text.content_hash) ?? [])]);
  if (matches.size < all.length) await round(await prepareAlike(free()));
  return matches;
}

/** Gives a key back unless a document has it; then "key-2", "key-3". */
function freeKeys({ documents, state }: Run, kind: 'memory' | 'plan', ownKeys: () => string[]) {
  const onService = (key: string) => documents.named(kind, documentPath(kind, key), safeNoteKey(key)).length > 0;
  let own: Set<string> | undefined;
  return (plain: string): string => {
    if (!onService(plain)) return plain;
    own ??= new Set([...ownKeys(), ...Object.values(state.keys[kind])]);
    let number = 2;
    while (onService(`${plain}-${number}`) || own.has(`${plain}-${number}`)) number++;
    own.add(`${plain}-${number}`);
    return `${plain}-${number}`;
  };
}
