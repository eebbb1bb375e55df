/** The service's list of a project's context, checked at the door. */
import { isPlainObject, isRecord, jsonBytes } from '@tarrowind/shared/json.ts';
import { isSha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { type ContextKind, MAX_CONTEXT_DOCUMENTS } from './context-document.ts';
import type { ReadingScope } from './read-back.ts';
import { demand, isContextKind, isIdList, isVersionNumber } from './reply-checks.ts';

/**
 * Field names are the service's own, because checked entries are passed on as they came and not
 * copied into another shape.
 */
export interface InventoryEntry {
  id: string;
  version_id: string;
  version_number: number;
  kind: ContextKind;
  title: string;
  path: string | null;
  updated_at: string;
}

/**
 * Checked for the form of a SHA-256 hash only; nothing here recomputes them from the entries.
 */
export interface InventoryDigests {
  manifestHash: string;
  inventoryRevision: string;
  inventoryPolicyHash: string;
}

export interface ContextInventory {
  digests: InventoryDigests;
  entries: InventoryEntry[];
  /** Required or pinned. */
  mandatory: Set<string>;
  pinned: Set<string>;
  /**
   * Only the outer object is checked, so whoever reads a value must check it first. If the service
   * sends no plain object, this is empty and the inventory still counts.
   */
  sourceCurrency: Record<string, unknown>;
}

const MIB = 1024 * 1024;
const TASK_LIMITS = { bytes: 4 * MIB, entries: 20_000 };
const LOOKUP_LIMITS = { bytes: 16 * MIB, entries: 50_000 };

export function checkInventory(reply: unknown, isLookup: boolean, scope: ReadingScope): ContextInventory {
  const { accountId, projectId, diagnostic } = scope;
  const limits = isLookup ? LOOKUP_LIMITS : TASK_LIMITS;
  // The stage is set before the demands it belongs to, because a failing demand throws and the
  // caller then reads the stage from the shared marker. A check moved elsewhere would be reported
  // under the wrong stage.
  diagnostic.stage = 'shape';
  // The size is that of the whole reply, so fields that nobody reads count as well.
  demand(isRecord(reply) && jsonBytes(reply) <= limits.bytes, 'The inventory is malformed');
  // Anything but `search`, even a missing mode, counts as a task's inventory.
  demand((reply.recall_mode === 'search') === isLookup, 'The inventory is of the other kind');

  diagnostic.stage = 'boundary';
  demand(reply.account_id === accountId && reply.project_id === projectId, 'The inventory is another project’s');

  diagnostic.stage = 'resolveReceipt';
  const { manifest_hash, inventory_revision, inventory_policy_hash, required_ids, pinned_ids, documents } = reply;
  const hasDigests =
    isSha256Hex(manifest_hash) && isSha256Hex(inventory_revision) && isSha256Hex(inventory_policy_hash);
  const hasLists = isIdList(required_ids) && isIdList(pinned_ids);
  demand(reply.complete === true && hasDigests && hasLists, 'The inventory is incomplete');
  // A document both required and pinned counts once towards the limit.
  const mandatory = new Set([...required_ids, ...pinned_ids]);

  diagnostic.stage = 'contextLimit';
  // The count is checked before the entries are, so an overlong list is refused without a look at
  // each one.
  const fits = Array.isArray(documents) && documents.length <= limits.entries;
  demand(fits && mandatory.size <= MAX_CONTEXT_DOCUMENTS, 'The inventory is too large');

  diagnostic.stage = 'shape';
  demand(documents.every(isEntry), 'The inventory lists a malformed document');
  const listed = new Set(documents.map(({ id }) => id));
  // The set drops repeated ids: two entries with one id give a size of 1 against a length of 2.
  demand(listed.size === documents.length, 'The inventory lists a document twice');

  diagnostic.stage = 'resolveReceipt';
  // Without this, a task could start while lacking a document it must not run without, and nobody
  // would notice.
  demand(mandatory.isSubsetOf(listed), 'The inventory lacks a mandatory document');
  return {
    digests: {
      manifestHash: manifest_hash,
      inventoryRevision: inventory_revision,
      inventoryPolicyHash: inventory_policy_hash,
    },
    entries: documents,
    mandatory,
    pinned: new Set(pinned_ids),
    sourceCurrency: isPlainObject(reply.source_currency) ? reply.source_currency : {},
  };
}

/**
 * The date must be one that `Date.parse` understands: `soon` gives NaN, and one such entry fails
 * the whole inventory.
 */
function isEntry(value: unknown): value is InventoryEntry {
  return (
    isRecord(value) &&
    isUuid(value.id) &&
    isUuid(value.version_id) &&
    isVersionNumber(value.version_number) &&
    isContextKind(value.kind) &&
    typeof value.title === 'string' &&
    (value.path === null || typeof value.path === 'string') &&
    typeof value.updated_at === 'string' &&
    !Number.isNaN(Date.parse(value.updated_at))
  );
}
