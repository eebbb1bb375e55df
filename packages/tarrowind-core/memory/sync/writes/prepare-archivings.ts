/**
 * Which documents are to go. Only those that this computer's records name: another computer would make its own
 * again, to be archived again.
 */
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import { lastSourceHash, type MemorySyncDocRecord } from '../../store/state.ts';
import { customOf, documentHosts, documentSources, isFrozenDocument } from '../document-metadata.ts';
import type { LiveDocument } from '../live-documents.ts';
import { markRow, newRow } from '../report.ts';
import { itemsRead, type Run } from '../run-record.ts';
import { planChecklist } from './prepare-notes-and-plans.ts';

export async function prepareNoteArchivings(run: Run): Promise<void> {
  const { docs, keys } = run.state;
  const current = new Set([...run.notes, ...run.notesOverCap].map(({ note_key }) => note_key));
  const abandoned = Object.keys(docs.memory).filter((key) => !current.has(key));
  await archiveLeftOut(run, 'memory', abandoned);
  for (const key of abandoned.sort(compareTexts)) {
    const itemKeys = docs.memory[key]?.item_keys ?? [];
    const noteKeys = itemKeys.map((itemKey) => keys.memory[itemKey] ?? key);
    if (noteKeys.length > 0 && noteKeys.every((other) => current.has(other)))
      archiveText(run, 'memory', key, 'merged', itemKeys);
  }
  archiveStopped(run, abandoned);
  for (const { note_key: key } of run.notesOverCap.toReversed()) {
    const document = claimToArchive(run, 'memory', key);
    if (document) run.archivings.push({ kind: 'memory', key, document_id: document.id, why: 'over_cap' });
  }
  for (const note of run.notesOverCap) {
    await restWhenDue();
    const row = newRow('memory', note.note_key, note);
    markRow(row, 'quota_files', 'over_cap');
    run.report.notes.push(row);
  }
}

export async function preparePlanArchivings(run: Run): Promise<void> {
  const { docs, keys, heldTexts, items: picks } = run.state;
  const current = new Set([...run.plans, ...run.plansOverCap].map(({ plan_key }) => plan_key));
  const abandoned = Object.entries(docs.plan).flatMap(([key, record]) => {
    const document = run.documents.get(record.document_id);
    if (current.has(key) || !document || isRestored(record, document)) return [];
    // Of two plans with the same outline one may be kept, which says something else and may be out of sight for now.
    const isKept = (itemKey: string) => keys.plan[itemKey] === key && picks[itemKey] !== 'exclude';
    const tellsKept = !heldTexts[document.recordedHash]?.left_out && record.item_keys?.some(isKept);
    return tellsKept ? [] : key;
  });
  if (run.planReads.length > 0) await archiveLeftOut(run, 'plan', abandoned);
  for (const plan of run.plansOverCap) {
    const key = plan.plan_key;
    const record = docs.plan[key];
    const live = run.documents.get(record?.document_id);
    const row = newRow('plan', key, plan);
    row.document_id = record?.document_id ?? null;
    row.checklist = planChecklist(plan.checklist, live);
    row.frozen = live !== undefined && isFrozenDocument(live);
    row.state = row.frozen ? 'frozen' : 'archived';
    run.report.plans.push(row);
    const document = claimToArchive(run, 'plan', key);
    if (document) run.archivings.push({ kind: 'plan', key, document_id: document.id, why: 'over_cap', row });
    else if (record && run.pulled && !live) record.archived = true;
  }
}

/** An agent may have changed the text since it was uploaded, so the items that became the document tell too. */
async function archiveLeftOut(run: Run, kind: 'memory' | 'plan', abandoned: readonly string[]): Promise<void> {
  const { heldTexts, items: picks } = run.state;
  const [docs, keys] = [run.state.docs[kind], run.state.keys[kind]];
  const isLeftOut = (itemKey: string) => picks[itemKey] === 'exclude';
  const becameOne = Map.groupBy(Object.keys(picks).filter(isLeftOut), (itemKey) => keys[itemKey]);
  await restWhenDue();
  for (const key of abandoned.toSorted()) {
    const record = docs[key] as MemorySyncDocRecord;
    const { item_keys = [] } = record;
    const leftOut = [...(becameOne.get(key) ?? []), ...item_keys.filter(isLeftOut)];
    if (leftOut.length === 0 && !heldTexts[lastSourceHash(record)]?.left_out) continue;
    if (tellsWhatIsShared(run, record, leftOut)) continue;
    const stillThere = item_keys.filter((itemKey) => keys[itemKey] === key);
    archiveText(run, kind, key, 'left_out', [...new Set([...stillThere, ...leftOut])].sort());
  }
}

/**
 * What was not to be shared any more, the previous version left live. It goes once: one that has been away is there because
 * the user restored it.
 */
function archiveStopped(run: Run, abandoned: readonly string[]): void {
  const { documents, state, suppressions = [] } = run;
  const stopped = new Set(suppressions.flatMap((one) => (one.reason === 'stop_sharing' ? one.content_hash : [])));
  if (!run.pulled || stopped.size === 0) return;
  for (const key of abandoned) {
    const record = state.docs.memory[key];
    const document = documents.get(record?.document_id);
    if (!record || !stopped.has(document?.recordedHash ?? lastSourceHash(record))) continue;
    if (document && !isRestored(record, document)) archiveText(run, 'memory', key, 'stopped', record.item_keys ?? []);
    else delete state.docs.memory[key];
  }
}

/** Whether it is back although it had to go before, here or on another computer. */
export function isRestored({ archived }: MemorySyncDocRecord, document: LiveDocument | undefined): boolean {
  return archived ?? 'vextal_deleted' in customOf(document ?? {});
}

/** Its text may be that of another source by now: one in another checkout, or of an agent that is switched off. */
function tellsWhatIsShared(run: Run, record: MemorySyncDocRecord, leftOut: readonly string[]): boolean {
  const document = run.documents.get(record.document_id);
  if (!document) return false;
  const { recordedHash: told } = document;
  if (run.state.heldTexts[told]?.left_out) return false;
  const items = itemsRead(run);
  if (items.some(({ content_hash }) => content_hash === told)) return true;
  // It was told from here, and is gone.
  if (lastSourceHash(record) === told) return false;
  const files = items.flatMap(({ item_key, displayPath }) => (leftOut.includes(item_key) ? displayPath : []));
  const tellers = documentSources(document).filter(({ c }) => c === told);
  return tellers.length > 0 && !tellers.some(({ p }) => files.includes(p));
}

function archiveText(
  run: Run,
  kind: 'memory' | 'plan',
  key: string,
  why: 'left_out' | 'stopped' | 'merged',
  item_keys: string[],
): void {
  const document = claimToArchive(run, kind, key);
  if (!document) return;
  const row = newRow(kind, key, {
    title: document.title,
    vextal_hosts: documentHosts(document),
    sources_total: documentSources(document).length,
    agents_disagree: false,
    item_keys,
  });
  row.document_id = document.id;
  row.path = document.path ?? row.path;
  markRow(row, 'archived', why === 'stopped' ? 'left_out' : why);
  run.report[kind === 'plan' ? 'plans' : 'notes'].push(row);
  run.archivings.push({ kind, key, document_id: document.id, why, row });
}

/** Unless it is another text's, or the user has had a hand in it. */
export function claimToArchive(
  { documents, state }: Run,
  kind: 'memory' | 'plan',
  key: string,
): LiveDocument | undefined {
  const document = documents.get(state.docs[kind][key]?.document_id);
  if (!document || isFrozenDocument(document) || document.textHash !== document.recordedHash) return undefined;
  return documents.claim([document]);
}
