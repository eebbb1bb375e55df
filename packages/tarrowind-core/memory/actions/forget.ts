import type { FerylSyncReport, ForgetRequest, SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { ForgetResult } from '@tarrowind/shared/app-records/memory-sync-actions.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import type { ListedDocument } from '../../engine/api/operations/documents.ts';
import { readItems } from '../agents/read-items.ts';
import type { Suppression } from '../consolidation/suppressions.ts';
import type { HostItem } from '../host-files/host-items.ts';
import { contentHash } from '../host-files/text-identity.ts';
import { readMemorySyncMode } from '../store/edition-mode.ts';
import { holdText } from '../store/held-texts.ts';
import { memorySyncErrorCode } from '../store/service-refusals.ts';
import type { MemorySyncDocRecord, MemorySyncState } from '../store/state.ts';
import { readMemorySyncState, updateMemorySyncState } from '../store/state-file.ts';
import { customText, documentSources, isKnownHost } from '../sync/document-metadata.ts';
import { documentPath } from '../sync/report.ts';
import type { ActionContext } from './action-context.ts';

/** The note, plan or skill to forget, as this computer and the service know it. */
interface Target {
  kind: SyncKind;
  key: string;
  record: MemorySyncDocRecord | undefined;
  document: ListedDocument | undefined;
  /** The live documents of the others. */
  others: ListedDocument[];
}

/**
 * Holds back the sources of a note, plan or skill, unless it is only archived, and then takes its document away. In that
 * order, so that a failure in between never lets the next pass bring it back.
 *
 * @param shown the report that the user is looking at; that of a dry pass is not in the state
 */
export async function forgetSyncedItem(
  context: ActionContext,
  request: ForgetRequest,
  shown?: FerylSyncReport | null,
): Promise<ForgetResult> {
  const { api } = context;
  const { kind = 'memory', key, reason = 'forget', items = [] } = request;
  const { mode, status } = await readMemorySyncMode(api);
  const project_id = status?.project_id;
  if (mode === 'unknown' || !project_id) throw new Failure(memoryFailures.cannotForget);

  const state = await readMemorySyncState(context);
  state.lastReport = shown ?? state.lastReport;
  const documents = key && kind !== 'skill' ? await api.listDocuments({ kinds: [kind], project_id }) : [];
  const itemKeys = key && items.length === 0 ? itemKeysOf(state, kind, key) : items.map(({ item_key }) => item_key);
  // The sources may have changed since the last pass; what the user forgets is what they say now.
  const present = await readItems(context.home, context.ferylRoot, itemKeys);
  const target = key ? findTarget(state, documents, { kind, key, present }) : undefined;

  const gathers = target && reason !== 'archive' && items.length === 0;
  const sources = (gathers ? sourcesOf(target, itemKeys, present) : items).filter(({ host }) => isKnownHost(host));
  if (present.length > 0 && (gathers || items.length > 0)) {
    await updateMemorySyncState(context, (latest) => {
      for (const item of present) holdText(latest, item);
    });
  }
  for (const { host, item_key, content_hash } of sources) {
    await api.ferylSuppress({ project_id, host, item_key, content_hash, note_key: key?.slice(0, 256), reason });
  }

  const fate = target ? await takeAway(context, target, request.deleteDocument) : 'kept';
  if (target && fate !== 'kept') {
    await updateMemorySyncState(context, (state) => {
      const { docs } = state;
      const record = docs[kind][target.key];
      // What is forgotten is no more archived: else it would stay away when the user shares it again.
      state.archivedNotes = state.archivedNotes.filter(({ document_id }) => document_id !== record?.document_id);
      // Nothing holds back its sources, so without the record the next pass would make it again.
      if (record && kind !== 'skill' && fate === 'archived' && sources.length === 0) {
        record.archived_by_user = true;
        if (kind === 'memory') state.archivedNotes.push(record);
      } else delete docs[kind][target.key];
    });
  }
  return { suppressed: sources.length, archived: fate === 'archived', deleted: fate === 'deleted' };
}

function findTarget(
  state: MemorySyncState,
  documents: ListedDocument[],
  { kind, key, present }: { kind: SyncKind; key: string; present: HostItem[] },
): Target {
  const record = state.docs[kind][key];
  const path = record?.path ?? documentPath(kind, key);
  // An archived document with the same path or key was another memory's, and so is a live one that says something else than
  // the memory of that name here.
  const live = documents.filter(({ status }) => status !== 'archived');
  const isOwn = (listed: ListedDocument) =>
    present.length === 0 || present.some(({ content_hash }) => content_hash === sourceHashOf(listed));
  const own = live.filter(isOwn);
  const document =
    documents.find(({ id }) => id === record?.document_id) ??
    own.find((listed) => listed.path === path) ??
    own.find(({ custom }) => custom?.vextal_note_key === key);
  return { kind, key, record, document, others: live.filter((listed) => listed !== document) };
}

function sourcesOf(target: Target, itemKeys: string[], present: HostItem[]): Suppression[] {
  const { record, document } = target;
  const hashes = new Map(present.map(({ item_key, content_hash }) => [item_key, content_hash]));
  const textHash = document ? sourceHashOf(document) : record?.content_hash;

  const here = itemKeys.flatMap((item_key) => {
    const content_hash = hashes.get(item_key) ?? textHash;
    return content_hash ? [{ host: hostOf(item_key), item_key, content_hash }] : [];
  });
  // A document goes on naming a file whose text has a document of its own by now: that is another memory.
  const ofOthers = new Set(target.others.map((other) => customText(other, 'vextal_content_hash')));
  const named = document ? sourcesNamedBy(document, target.kind) : [];
  return [...here, ...named.filter(({ content_hash: hash }) => hash === textHash || !ofOthers.has(hash))];
}

/** Of the text that a document stands for, though the user may have edited it since. */
function sourceHashOf(document: ListedDocument): string {
  return customText(document, 'vextal_content_hash') ?? contentHash(document.content);
}

function itemKeysOf({ lastReport, keys }: MemorySyncState, kind: SyncKind, key: string): string[] {
  const rows = { memory: lastReport?.notes, plan: lastReport?.plans, skill: [] }[kind];
  const mapped = Object.entries(keys[kind === 'plan' ? 'plan' : 'memory']).filter(([, became]) => became === key);
  return [...new Set([...(rows?.find((row) => row.key === key)?.item_keys ?? []), ...mapped.map(([item]) => item)])];
}

/** These may lie on other computers, whose item keys this one doesn't know. */
function sourcesNamedBy(document: ListedDocument, kind: SyncKind): Suppression[] {
  return documentSources(document).flatMap(({ h, p, c }) =>
    typeof c === 'string' ? [{ host: h, item_key: `web:${kind}:${p}`.slice(0, 512), content_hash: c }] : [],
  );
}

async function takeAway({ api }: ActionContext, { kind, record, document }: Target, deletes = false) {
  if (deletes && kind === 'memory' && document) {
    try {
      await api.deleteFerylMemory(document.id, document.version_number);
      return 'deleted';
    } catch (failure) {
      // Someone has just changed it, and the user has not seen that text.
      if (memorySyncErrorCode(failure) === 'feryl_version_conflict') return 'kept';
      throw failure;
    }
  }
  const id = document?.id ?? record?.document_id;
  if (!id) return 'kept';
  await api.setDocumentStatus(id, 'archive');
  return 'archived';
}

function hostOf(itemKey: string): string {
  return itemKey.split(':', 1)[0] ?? '';
}
