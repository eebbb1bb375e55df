/** What a model's task falls back on when the service fails it: the last selection for the same task and folder. */
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { isSha256Hex, sha256Hex } from '@tarrowind/shared/sha256.ts';
import { MAX_CONTEXT_DOCUMENTS } from '../../run-context/context-document.ts';
import type { InventorySelection } from '../../run-context/inventory-selection.ts';
import type { NativeRun } from '../run/run.ts';
import { type Boundary, boundaryOf, hasSameBoundary } from './frozen-context.ts';

/**
 * The stored copy carries its own boundary and task hash, so a reader can check that it belongs to
 * the run without trusting the key.
 */
interface CachedSelection extends Boundary, InventorySelection {
  taskHash: string;
  syncedAt: string;
}

const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;
/**
 * A timestamp may lie up to a minute in the future, for clocks that disagree slightly.
 */
const MAX_CLOCK_SKEW_MS = 60_000;
/** Every new task text leaves a copy of its documents, and no run owns it. */
const INDEX_KEY = 'context-inventory-keys';
const MAX_CACHED = 100;

const MAX_CAUSES = 5;
const NETWORK_CODES = new Set<unknown>([
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ETIMEDOUT',
  'ECONNRESET',
  'NATIVE_NETWORK_UNAVAILABLE',
]);

/** Whether the service could not answer, as opposed to having said no. */
export function isRetryableNetworkError(failure: unknown): boolean {
  // Follows the chain of causes, since a network code often sits below a wrapping error. The depth
  // limit also ends a chain that loops back on itself.
  let link = failure;
  for (let depth = 0; depth < MAX_CAUSES && isRecord(link); depth++) {
    // The first numeric status decides, whatever its causes say: 429 and 503 are retryable, 403 is
    // not.
    if (typeof link.status === 'number') return link.status === 429 || link.status >= 500;
    if (NETWORK_CODES.has(link.code) || link.name === 'TimeoutError') return true;
    link = link.cause;
  }
  return false;
}

export function isRecentEnough(timestamp: string): boolean {
  // An unreadable timestamp gives NaN, which fails both comparisons and so counts as too old.
  const age = serviceNow() - Date.parse(timestamp);
  return age <= MAX_AGE_MS && age >= -MAX_CLOCK_SKEW_MS;
}

export async function cachedSelection(run: NativeRun): Promise<InventorySelection | undefined> {
  const cached = await run.store.read<CachedSelection>(cacheKey(run));
  if (!cached || !hasSameBoundary(cached, run) || cached.taskHash !== sha256Hex(run.request.task)) return undefined;
  const { documents, manifestHash, inventoryRevision, inventoryPolicyHash } = cached;
  // The copy comes from storage, so its size, distinct ids and digests are checked again before
  // use.
  const isWhole =
    documents.length <= MAX_CONTEXT_DOCUMENTS &&
    areDistinct(documents.map(({ id }) => id)) &&
    [manifestHash, inventoryRevision, inventoryPolicyHash].every(isSha256Hex);
  return isWhole && isRecentEnough(cached.syncedAt) ? cached : undefined;
}

export function cacheSelection(run: NativeRun, selection: InventorySelection): Promise<void> {
  const { store } = run;
  const key = cacheKey(run);
  const stamp = { taskHash: sha256Hex(run.request.task), syncedAt: new Date(serviceNow()).toISOString() };
  return store.exclusive(INDEX_KEY, async () => {
    // Taking the key out and appending it again moves a refreshed selection to the recent end of
    // the list.
    const others = ((await store.read<string[]>(INDEX_KEY)) ?? []).filter((listed) => listed !== key);
    // Makes room for the new key. With 100 others, 100 + 1 - 100 = 1 is removed; with 40 the count
    // is negative, and splice removes nothing.
    for (const oldest of others.splice(0, others.length + 1 - MAX_CACHED)) await store.remove(oldest);
    // The index is written before the copy. If the second write fails, a listed key without a copy
    // does no harm, while an unlisted copy would never be cleared away.
    await store.write(INDEX_KEY, [...others, key]);
    await store.write(key, { ...boundaryOf(run), ...selection, ...stamp } satisfies CachedSelection);
  });
}

function cacheKey({ projectId, cwd, request }: NativeRun): string {
  return `context-inventory:${projectId}:${sha256Hex(cwd)}:${sha256Hex(request.task)}`;
}
