/*
 * Takes out of the full payload what the fast phase has already delivered. It gathers the fast
 * bodies by document id and passes the sections of the full bundle through one filter, which drops
 * a document shown whole, shortens one shown in part and leaves the others. The sections are
 * replaced in a copy of the bundle, so `full` keeps its own.
 */
import type {
  BundleDocument,
  RequiredCoreReceipt,
  ResolvePayload,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { bundleDocuments, bundleItemSections } from '../bundle/bundle-items.ts';
import { truncationMarker } from './budget.ts';

const CONTINUATION = '[CONTINUATION — the fast phase delivered the beginning of this document.]';

/** The full payload without what the fast phase showed whole, and with the rest of what it showed in part. */
export function omitFastDelivered(
  full: ResolvePayload,
  fast: ResolvePayload | null,
  visibleIds: Iterable<string>,
): ResolvePayload {
  const visible = new Set(visibleIds);
  // Returns `full` itself here, not a copy.
  if (!fast || visible.size === 0) return full;

  const delivered = deliveredBodies(fast);
  const unseen = (documents: BundleDocument[]) =>
    documents.flatMap((document) => {
      // A body that was delivered but is not among the visible ids counts as unseen and stays
      // whole.
      const shown = visible.has(document.id) ? delivered.get(document.id) : undefined;
      if (!shown) return document;
      return shown.includes(document.body) ? [] : { ...document, body: continuationBody(document, shown) };
    });

  const bundle = { ...full.bundle };
  const { primary_skill: primary, claim_guardrails: claims } = bundle;
  if (primary) bundle.primary_skill = unseen([primary])[0] ?? null;
  for (const lane of bundleItemSections) {
    const documents = bundle[lane];
    if (documents) bundle[lane] = unseen(documents);
  }
  if (claims) {
    bundle.claim_guardrails = {
      ...claims,
      approved: unseen(claims.approved),
      blocked: unseen(claims.blocked),
      competitor_facts: unseen(claims.competitor_facts),
    };
  }
  // The status is dropped only when no core document is left in the bundle and the fast receipt
  // covers the expected ids.
  if (!bundle.required_core?.length && deliveredWholeCore(fast.bundle.required_core_status)) {
    delete bundle.required_core_status;
  }
  return { ...full, bundle };
}

/** The bodies under each id: one document can stand in several lanes, cut differently. */
function deliveredBodies(fast: ResolvePayload): Map<string, string[]> {
  const bodies = new Map<string, string[]>();
  for (const { id, body } of bundleDocuments(fast.bundle)) {
    if (id) bodies.set(id, [...(bodies.get(id) ?? []), body]);
  }
  return bodies;
}

/**
 * If 'Hello wor' and the marker were shown of 'Hello world', 'ld' follows the continuation line. A
 * body that no longer starts with a shown part is given whole.
 */
function continuationBody({ body }: BundleDocument, shownBodies: string[]): string {
  const beginning = shownBodies
    .filter((shown) => shown.endsWith(truncationMarker))
    .map((shown) => shown.slice(0, -truncationMarker.length))
    .find((shown) => body.length > shown.length && body.startsWith(shown));
  if (beginning === undefined) return body;
  // Where the service cut inside a character, the rest begins with that character whole.
  return `${CONTINUATION}\n${body.slice(firstUnits(body, beginning.length).length)}`;
}

/**
 * `complete` alone is not enough: with a and b expected and only a delivered, the answer is false.
 * Extra delivered ids do no harm.
 */
function deliveredWholeCore(receipt: RequiredCoreReceipt | undefined): boolean {
  return receipt?.complete === true && new Set(receipt.expected_ids).isSubsetOf(new Set(receipt.delivered_ids));
}
