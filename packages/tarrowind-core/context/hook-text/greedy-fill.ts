import type { BundleDocument, ResolvePayload } from '@tarrowind/shared/app-records/resolve-payload.ts';
import { countCodePoints, firstCodePoints } from '@tarrowind/shared/text/cut-text.ts';
import { PROVENANCE_ITEM_TOKENS, PROVENANCE_RENDER_TOKENS, provenanceFor } from '../bundle/blocks/provenance.ts';
import { pathLabel } from '../bundle/blocks/text-helpers.ts';
import { bundleDocuments, bundleItemIds } from '../bundle/bundle-items.ts';
import { hookRenderer, leastBytes, type Selection, truncationMarker } from './budget.ts';
import { stripToMandatory } from './reductions.ts';

const rankedLanes = ['primary_skill', 'supporting_skills', 'decisions', 'memory', 'schemas', 'goals'] as const;
const lanesByPriority = [...rankedLanes, 'session_working', 'open_threads', 'pack_context'] as const;

type Lane = (typeof lanesByPriority)[number];

/** No document renders shorter, in any lane or form: what this one adds to a render is markup alone. */
const BLANK_DOCUMENT: BundleDocument = {
  id: '',
  kind: '',
  title: '',
  body: '',
  similarity: 0,
  citation: { path: '', version_number: 0, updated_at: '', author_id: null },
  thread: { status: '' },
};

/** A payload and the UTF-8 size of its render. */
interface Measured {
  payload: ResolvePayload;
  bytes: number;
}

/**
 * Adds to the mandatory content each optional document that still fits, the most important first.
 * With `allowTruncation` the beginning of the first one that did not fit takes the room that is left.
 */
export function greedyFill(
  payload: ResolvePayload,
  task: string,
  host: string,
  budget: number,
  allowTruncation: boolean,
): Selection {
  const filling = new Filling(stripToMandatory(payload), task, host, budget);
  const visibleDocumentIds = bundleItemIds(filling.payload);
  let firstRejected: [Lane, BundleDocument] | undefined;

  for (const lane of lanesByPriority) {
    for (const document of [payload.bundle[lane] ?? []].flat()) {
      if (!filling.addWhole(lane, document)) firstRejected ??= [lane, document];
      else if (document.id) visibleDocumentIds.add(document.id);
    }
  }
  if (allowTruncation && firstRejected) filling.addBeginning(...firstRejected);
  return { payload: filling.payload, visibleDocumentIds };
}

/** A payload that grows within a budget, rendering only what has a chance to fit. */
class Filling {
  readonly #render: (payload: ResolvePayload) => string;
  readonly #host: string;
  readonly #budget: number;
  #payload: ResolvePayload;
  /** No document that needs more bytes than this can fit. */
  #room: number;
  /** The room less a lane's markup. Measured once a render was in vain, it spares those of thousands of tiny documents. */
  readonly #roomInLane = new Map<Lane, number>();

  constructor(start: ResolvePayload, task: string, host: string, budget: number) {
    this.#render = hookRenderer(start, task, host);
    this.#host = host;
    this.#budget = budget;
    this.#payload = start;
    this.#room = this.#roomBeside(this.#measure(start));
  }

  get payload(): ResolvePayload {
    return this.#payload;
  }

  addWhole(lane: Lane, document: BundleDocument): boolean {
    const grown = this.#tryWith(lane, document);
    if (grown) this.#keep(grown);
    return grown !== undefined;
  }

  /**
   * Searches over the whole body although only its first few thousand characters can fit: through the resume packet a
   * longer prefix can render shorter, so other midpoints could end at another cut.
   */
  addBeginning(lane: Lane, document: BundleDocument): void {
    const { body } = document;
    const longestPossible = this.#room + body.length - body.trimStart().length;
    let best: Measured | undefined;
    let low = 0;
    let high = countCodePoints(body);
    while (low <= high) {
      const middle = Math.floor((low + high) / 2);
      const grown =
        middle <= longestPossible &&
        this.#tryWith(lane, { ...document, body: firstCodePoints(body, middle) + truncationMarker });
      if (grown) {
        best = grown;
        low = middle + 1;
      } else {
        high = middle - 1;
      }
    }
    if (best) this.#keep(best);
  }

  #tryWith(lane: Lane, document: BundleDocument): Measured | undefined {
    if (leastOwnBytes(document, lane, this.#host) > (this.#roomInLane.get(lane) ?? this.#room)) return undefined;
    const grown = this.#measureWith(lane, document);
    if (grown.bytes <= this.#budget) return grown;
    if (!this.#roomInLane.has(lane)) {
      this.#roomInLane.set(lane, this.#roomBeside(this.#measureWith(lane, BLANK_DOCUMENT)));
    }
    return undefined;
  }

  #measureWith(lane: Lane, document: BundleDocument): Measured {
    const { bundle } = this.#payload;
    const content = lane === 'primary_skill' ? document : [...(bundle[lane] ?? []), document];
    return this.#measure({ ...this.#payload, bundle: { ...bundle, [lane]: content } });
  }

  #measure(payload: ResolvePayload): Measured {
    return { payload, bytes: Buffer.byteLength(this.#render(payload)) };
  }

  #keep(grown: Measured): void {
    this.#payload = grown.payload;
    this.#room = this.#roomBeside(grown);
    this.#roomInLane.clear();
  }

  /** A render only grows with a document, unless that one takes their long provenance notes from others. */
  #roomBeside({ payload, bytes }: Measured): number {
    const spent = { provenanceTokens: 0 };
    for (const document of bundleDocuments(payload.bundle)) provenanceFor(document, spent);
    const notesMayShrink = spent.provenanceTokens + PROVENANCE_ITEM_TOKENS > PROVENANCE_RENDER_TOKENS;
    // Three characters to a token, and as much again for the lines that carry the notes.
    return this.#budget - bytes + (notesMayShrink ? 6 * PROVENANCE_RENDER_TOKENS : 0);
  }
}

/** The bytes that a document takes beyond a blank one, at the least. Markdown leaves some texts out of some lanes. */
function leastOwnBytes(document: BundleDocument, lane: Lane, host: string): number {
  const { id, citation } = document;
  const tagged = host === 'claude-code';
  const idBytes = tagged || rankedLanes.some((ranked) => ranked === lane) ? id.length : 0;
  const timeBytes = tagged || lane !== 'pack_context' ? citation.updated_at.length : 0;
  return leastBytes(document) + pathLabel(citation).length + idBytes + timeBytes;
}
