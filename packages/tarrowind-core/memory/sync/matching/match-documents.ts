/** Which document of the service is a note's or a plan's own. */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import type { ClusterSummary } from '../../consolidation/clusters.ts';
import { plansSimilar } from '../../consolidation/plans.ts';
import { keptTokenSet, tokenSet } from '../../consolidation/similarity.ts';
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
    return documents.filter((document) => {
      const { path, title, content: body, textHash: content_hash } = document;
      if (path?.replace(/(-\d+)*\.md$/, '') !== stem) return false;
      return plansSimilar(text, { title, body, content_hash }) && hasPlanText(document, text);
    });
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
  const isLeftOut = ({ recordedHash }: LiveDocument) => state.heldTexts[recordedHash]?.left_out;
  const free = () => documents.all(kind).filter((one) => documents.isFree(one) && !isLeftOut(one));

  async function round(candidatesOf: (wanted: Keyed) => LiveDocument[]): Promise<void> {
    for (const wanted of all) {
      if (matches.has(wanted.text)) continue;
      await restWhenDue();
      const candidates = candidatesOf(wanted);
      const named = documents.named(kind, documentPath(kind, wanted.key), safeNoteKey(wanted.key));
      const document = documents.claim([...named.filter((one) => candidates.includes(one)), ...candidates]);
      if (document) matches.set(wanted.text, document);
    }
  }

  await round(({ key, text }) => {
    const { document_id, source_hash, item_keys = text.item_keys } = state.docs[kind][key] ?? {};
    const document = documents.get(document_id);
    if (!document) return [];
    // A plan's key is made of its title, which a new file may share with a deleted one.
    const isOwn = kind === 'memory' || text.item_keys.some((itemKey) => item_keys.includes(itemKey));
    // What has yielded to the left-out text, or waits for the user, would not replace it.
    const isStuck = source_hash === text.content_hash || text.content_hash in state.undecided;
    return (isLeftOut(document) ? isOwn && !isStuck : isOwn || hasPlanText(document, text)) ? [document] : [];
  });
  const byText = Map.groupBy(free(), ({ textHash }) => textHash);
  const byRecord = Map.groupBy(free(), ({ recordedHash }) => recordedHash);
  await round(({ text }) => [...(byText.get(text.content_hash) ?? []), ...(byRecord.get(text.content_hash) ?? [])]);
  if (matches.size < all.length) await round(await prepareAlike(free()));
  return matches;
}

/**
 * Whether a document may hold an earlier form of a plan: at least half of the shorter one's words are in both. Those of
 * the titles don't count, since any new plan may be called "Implementation Plan".
 */
function hasPlanText(document: LiveDocument, plan: ClusterSummary): boolean {
  const titles = tokenSet(`${document.title} ${plan.title}`);
  const theirs = keptTokenSet(document.content, document.textHash).difference(titles);
  const own = keptTokenSet(plan.body, plan.content_hash).difference(titles);
  return own.intersection(theirs).size >= Math.max(1, Math.min(own.size, theirs.size) / 2);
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
