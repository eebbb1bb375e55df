/** What the hosted resolver selected, accepted only when its receipt proves that everything mandatory is there. */
import type { ResolveBundle } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { ContextKind } from './context-document.ts';
import { demand, isContextKind, isIdList, isVersionNumber } from './reply-checks.ts';

export interface DeliveredDocument {
  id: string;
  kind: ContextKind;
  body: string;
  version_number: number;
  updated_at: string;
  required: boolean;
}

/** Each document once, in the order in which the lanes first name it. */
export function deliveredDocuments(bundle: ResolveBundle | undefined): DeliveredDocument[] {
  demand(isRecord(bundle), 'The resolver delivered no bundle');
  // The receipt is proven before any document is looked at, since the set of mandatory ids decides
  // how strictly repeated documents are compared below.
  const mandatory = provenMandatoryIds(bundle);
  const documents = new Map<string, DeliveredDocument>();
  for (const item of itemsOf(bundle)) {
    demand(isRecord(item) && isRecord(item.citation), 'A delivered document has no citation');
    const { id, kind, body } = item;
    const { version_number, updated_at } = item.citation;
    const isWhole = isUuid(id) && isContextKind(kind) && typeof body === 'string' && isVersionNumber(version_number);
    demand(isWhole, 'A delivered document is malformed');
    // The first delivery of an id is the one that is kept; later ones are only compared with it.
    const first = documents.get(id) ?? { id, kind, body, version_number, updated_at, required: mandatory.has(id) };
    const agrees = first.kind === kind && first.version_number === version_number;
    // Kind and version must agree for every repeated document, but the body only for a mandatory
    // one. An optional document may come with two different bodies, and the first is used.
    demand(agrees && (!first.required || first.body === body), 'A document was delivered in two forms');
    // Setting a key that a `Map` already holds does not move it, so the order of first naming
    // survives.
    documents.set(id, first);
  }
  return [...documents.values()];
}

function provenMandatoryIds({ required_core_status: receipt, required_core, pinned }: ResolveBundle): Set<string> {
  demand(receipt?.complete === true, 'The required context is incomplete');
  // The flag `complete` is not enough: each of these lists must also be there and be empty. A
  // missing list fails like a filled one.
  const { errors, missing_ids, pin_missing_ids } = receipt;
  const isEmpty = (list: unknown) => Array.isArray(list) && list.length === 0;
  demand([errors, missing_ids, pin_missing_ids].every(isEmpty), 'The required context is incomplete');

  const core = idSet(receipt.expected_ids);
  const pins = idSet(receipt.pin_expected_ids);
  // An absent lane counts as empty, but a lane that names an id twice is refused by `idSet`.
  const inCoreLane = idSet((required_core ?? []).map(({ id }) => id));
  const inPinnedLane = idSet((pinned ?? []).map(({ id }) => id));
  // Equal size and one-way inclusion together mean that the sets are equal.
  const areSame = (a: Set<string>, b: Set<string>) => a.size === b.size && a.isSubsetOf(b);
  const hasCore = areSame(core, idSet(receipt.delivered_ids)) && areSame(core, inCoreLane);
  // Core ids must match their lane exactly, whereas a pin may arrive in either lane. With pins A
  // and B, a core lane of A and a pinned lane of B are accepted.
  const hasPins = areSame(pins, idSet(receipt.pin_delivered_ids)) && pins.isSubsetOf(inCoreLane.union(inPinnedLane));
  // The last condition refuses a document in the pinned lane that the receipt does not expect as a
  // pin.
  demand(hasCore && hasPins && inPinnedLane.isSubsetOf(pins), 'The receipt does not match the delivered documents');
  return core.union(pins);
}

function idSet(ids: unknown): Set<string> {
  // Receipt lists have no fallback, so an absent one fails here, as does a list with a repeated id
  // or with something that is not a UUID.
  demand(isIdList(ids), 'The receipt holds a malformed list');
  return new Set(ids);
}

function itemsOf(bundle: ResolveBundle) {
  const { claim_guardrails: claims, primary_skill } = bundle;
  // The order matters: for an id in several lanes, the earliest lane sets its position and its
  // body. Lanes without a fallback must be present, or the check below fails.
  const lanes = [
    bundle.required_core ?? [],
    bundle.pinned ?? [],
    bundle.supporting_skills,
    bundle.memory,
    bundle.goals,
    bundle.schemas,
    bundle.decisions ?? [],
    bundle.open_threads ?? [],
    bundle.session_working ?? [],
    bundle.pack_context ?? [],
    claims?.approved ?? [],
    claims?.blocked ?? [],
    claims?.competitor_facts ?? [],
    primary_skill ? [primary_skill] : [],
  ];
  demand(lanes.every(Array.isArray), 'A lane of the bundle is not a list');
  return lanes.flat();
}
