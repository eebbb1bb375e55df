/** The image operations of one identity in its agent store. */
import { isDeepStrictEqual } from 'node:util';
import type { AgentStore } from '../store/agent-store.ts';
import { type ImageOperationRecord, type ImageScope, imageRefusal, scopeOf } from './operation-record.ts';

export const INDEX_KEY = 'image-operations';

const MAX_RETAINED = 64;

type BeforeCommit = () => Promise<void>;

export function recordKey(requestId: string): string {
  return `image:${requestId}`;
}

/** Null when there is none; one that was prepared by another login or in another folder is refused. */
export async function findRecord(owner: ImageScope & { store: AgentStore }, requestId: string) {
  const record = await owner.store.read<ImageOperationRecord>(recordKey(requestId));
  if (!record) return null;
  const isOwn = record.request.requestId === requestId && isDeepStrictEqual(record.scope, scopeOf(owner));
  if (record.version !== 1 || !isOwn) throw imageRefusal();
  return record;
}

export function writeRecord(store: AgentStore, record: ImageOperationRecord, beforeCommit?: BeforeCommit) {
  return store.write(recordKey(record.request.requestId), record, beforeCommit);
}

/** Call it inside the index's exclusive section. The index is written first, so that no record is ever unlisted. */
export async function addRecord(store: AgentStore, record: ImageOperationRecord, beforeCommit: BeforeCommit) {
  const { requestId } = record.request;
  const listed = (await store.read<string[]>(INDEX_KEY)) ?? [];
  if (!Array.isArray(listed)) throw noRoom();
  if (listed.includes(requestId)) throw imageRefusal();
  const kept = listed.length < MAX_RETAINED ? listed : await dropOldestSaved(store, listed);
  await store.write(INDEX_KEY, [...kept, requestId], beforeCommit);
  await writeRecord(store, record, beforeCommit);
}

/** A saved image is safe in the Library, and an id without a record is what a crash left. All others may have been paid for. */
async function dropOldestSaved(store: AgentStore, listed: string[]): Promise<string[]> {
  for (const id of listed) {
    const record = await store.read<ImageOperationRecord>(recordKey(id));
    if (record && record.state !== 'saved') continue;
    await store.remove(recordKey(id));
    return listed.filter((other) => other !== id);
  }
  throw noRoom();
}

function noRoom(): Error {
  return new Error('Review retained image operations before creating more.');
}
