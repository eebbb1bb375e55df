/** The context of a model's task, or the answer to a lookup in its course, chosen here from the service's inventory. */
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { textOrNull } from '@tarrowind/shared/json.ts';
import { compareCodeUnits, compareTexts } from '@tarrowind/shared/text/compare-texts.ts';
import type { ServiceDocument } from '../../engine/api/operations/documents.ts';
import { type ContextDocument, MAX_CONTEXT_DOCUMENTS } from './context-document.ts';
import {
  type ContextInventory,
  checkInventory,
  type InventoryDigests,
  type InventoryEntry,
} from './context-inventory.ts';
import { checkIdentity, type ReadingScope, readBack } from './read-back.ts';
import { demand } from './reply-checks.ts';
import { readResearchSources } from './research-sources.ts';
import { normalizeSourceCurrency, UNAVAILABLE_SOURCE_CURRENCY } from './source-currency.ts';
import { describeTaskOrigin } from './task-origin.ts';
import { scoreEntries } from './term-score.ts';
import { isDocumentVisible } from './visibility.ts';

/**
 * `chooseForLookup` tells the two forms apart by the presence of the key `documentId`, so an
 * object with both keys is treated as a lookup by id.
 */
export type Lookup = { query: string } | { documentId: string };

export interface SelectionRequest extends ReadingScope {
  task: string;
  /**
   * Its presence switches the whole selection: without it the task text is scored and mandatory
   * documents are added, with it only the lookup decides.
   */
  lookup?: Lookup | undefined;
  inventory(): Promise<unknown>;
}

export interface InventorySelection extends InventoryDigests {
  documents: ContextDocument[];
}

/**
 * Limits scored matches only. Mandatory documents of a task come on top of it.
 */
const MAX_MATCHES = 12;

/** Its own failures are plain ones; `diagnostic` is left at the stage in which one happened. */
export async function selectFromInventory(request: SelectionRequest): Promise<InventorySelection> {
  const { lookup, diagnostic } = request;
  await checkIdentity(request);
  // Set after the identity check, because `checkIdentity` leaves the stage at "identity".
  diagnostic.stage = 'list';
  const reply = await unlessAborted(request.inventory(), request.signal);
  // Listing takes time, so the identity is checked again before the reply is used.
  await checkIdentity(request);
  const inventory = checkInventory(reply, lookup !== undefined, request);
  diagnostic.stage = 'selection';
  const chosen = await (lookup ? chooseForLookup(inventory, lookup) : chooseForTask(inventory, request.task));
  // `readBack` has already compared id, account, project, kind and version number when it calls
  // this. What is added here is the version id and whether the document may still be offered. One
  // failed demand rejects the whole selection; the document is not just dropped.
  const documents = await readBack(request, chosen, (entry, document) => {
    const isOffered = isOpenToTask(document) && isLive(document, inventory, lookup !== undefined);
    demand(document.version_id === entry.version_id && isOffered, 'The document changed after it was listed');
    return contextDocument(entry, document, inventory, lookup !== undefined);
  });
  return { documents, ...inventory.digests };
}

async function chooseForTask({ entries, mandatory }: ContextInventory, task: string): Promise<InventoryEntry[]> {
  // Mandatory documents skip the scoring and come first, in id order, even if no term of the task
  // matches them.
  const always = entries.filter(({ id }) => mandatory.has(id)).sort((a, b) => compareCodeUnits(a.id, b.id));
  const others = entries.filter(({ id }) => !mandatory.has(id));
  // Equal scores fall back on the id, so the same inventory and task give the same order.
  const matches = (await scoreEntries(others, task)).sort((a, b) => b.score - a.score || compareTexts(a.id, b.id));
  // Matches get the room that mandatory documents leave. With 3 mandatory ones, 12 matches fit
  // only if the context limit is at least 15.
  return [...always, ...matches.slice(0, Math.min(MAX_MATCHES, MAX_CONTEXT_DOCUMENTS - always.length))];
}

async function chooseForLookup({ entries }: ContextInventory, lookup: Lookup): Promise<InventoryEntry[]> {
  // An id that the inventory does not list gives an empty choice, and so a selection without
  // documents instead of a failure.
  if ('documentId' in lookup) return entries.filter(({ id }) => id === lookup.documentId);
  // Mandatory entries get no preference here. Equal scores put the greater `updated_at` first,
  // then the lower id.
  return (await scoreEntries(entries, lookup.query))
    .sort((a, b) => b.score - a.score || compareTexts(b.updated_at, a.updated_at) || compareTexts(a.id, b.id))
    .slice(0, MAX_MATCHES);
}

/** That a project, if it has one, is the task's has been checked before. */
function isOpenToTask({ locked_to_owners, scope, project_id }: ServiceDocument): boolean {
  const isInScope = scope === 'personal' || scope === 'team' || (scope === 'project' && project_id !== null);
  // Compared with `false` itself, so a document whose lock is missing from the reply is refused.
  return locked_to_owners === false && isInScope;
}

/** A pin holds for as long as its document is active, whatever else would hide it. */
function isLive({ id, kind, status, metadata }: ServiceDocument, { pinned }: ContextInventory, isLookup: boolean) {
  // A missing metadata status counts as active, but "background" or "proposed" does not, so
  // neither can be held by a pin.
  const isActive = status !== 'archived' && (metadata?.status ?? 'active') === 'active';
  // The inventory and the document's own metadata must both name the pin. A pinned goal that is
  // not yet approved passes here, though `isDocumentVisible` would refuse it.
  if (pinned.has(id) && metadata?.pinned === true && isActive) return true;
  const marks = {
    metadataStatus: textOrNull(metadata?.status),
    metadataSupersededBy: textOrNull(metadata?.superseded_by),
  };
  // Background documents are open to lookups of memories only, not to the selection for a task. A
  // missing status becomes an empty one, which hides a goal or skill for want of approval but not
  // a memory.
  return isDocumentVisible(
    { id, kind, status: status ?? '', ...marks },
    { includeBackground: isLookup && kind === 'memory' },
  );
}

function contextDocument(
  { id, version_id, kind, version_number, updated_at }: InventoryEntry,
  { title, content, path, metadata }: ServiceDocument,
  inventory: ContextInventory,
  isLookup: boolean,
): ContextDocument {
  const taskOrigin = describeTaskOrigin(metadata, version_number);
  // Only a lookup reports on sources, and only for a document that cites a complete one. If the
  // inventory's report is absent or malformed, the "unavailable" one takes its place, so the
  // reader is still warned.
  const citesSources = isLookup && readResearchSources(metadata).length > 0;
  return {
    id,
    versionId: version_id,
    kind,
    title,
    body: content,
    path,
    version: version_number,
    updatedAt: updated_at,
    required: inventory.mandatory.has(id),
    referenceOnly: metadata?.status === 'background',
    ...(taskOrigin && { taskOrigin }),
    ...(citesSources && {
      sourceCurrency: normalizeSourceCurrency(inventory.sourceCurrency[id]) ?? UNAVAILABLE_SOURCE_CURRENCY,
    }),
  };
}
