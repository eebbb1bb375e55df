/** Sends an agent's own memory, in batches when it has many files. */
import type { AccountOption, ApiRequests } from '../requests.ts';

export interface MemoryIngest {
  memory_index_md: string;
  satellites: readonly { name: string; content: string }[];
  satellite_files?: readonly string[] | undefined;
  project_id?: string | null | undefined;
  cwd?: string | undefined;
}

/**
 * Both the result's type and `sumOf` are drawn from this list, so a new counter needs adding only
 * here.
 */
const COUNTERS = [
  'entries_parsed',
  'satellites_received',
  'proposals_built',
  'proposals_persisted',
  'proposals_corroborated',
  'proposals_auto_promoted',
  'proposals_auto_activated',
  'proposals_reconciled',
] as const;

export interface MemoryIngestResult extends Partial<Record<(typeof COUNTERS)[number], number>> {
  run_id?: string | null;
  proposal_ids?: string[];
  skipped?: boolean;
  reason?: string;
}

const BATCH_SIZE = 20;
/**
 * With 65 files there are batches of 20, 20, 20 and 5, sent as a wave of three and a wave of one.
 */
const BATCHES_AT_ONCE = 3;
const TIMEOUT_MS = 90_000;
/** The real index goes with the first batch only, so that its entries are proposed once. */
const LATER_BATCH_INDEX = '# Native memory satellite batch\n';

/**
 * Cuts the files into batches, sends these wave by wave and adds up the replies. A failure throws
 * even though earlier batches have been taken in.
 */
export async function ingestNativeMemory(
  api: ApiRequests,
  ingest: MemoryIngest,
  options?: AccountOption,
): Promise<MemoryIngestResult> {
  const send = (batch: MemoryIngest) =>
    api.request<MemoryIngestResult>('POST', '/memory/ingest-native', batch, {
      ...options,
      requestTimeoutMs: TIMEOUT_MS,
    });
  // Up to 20 files, or none at all, go as one request. Its reply is returned as it came, so
  // counters it lacks stay missing, whereas a sum has them all.
  if (ingest.satellites.length <= BATCH_SIZE) return send(ingest);

  const replies: MemoryIngestResult[] = [];
  for (const wave of groupsOf(BATCHES_AT_ONCE, batchesOf(ingest))) {
    // `allSettled` waits for the whole wave, so no request is left running when this throws.
    // Outcomes keep the order of the batches, so the error is that of the first failed batch, not
    // of the quickest.
    for (const outcome of await Promise.allSettled(wave.map(send))) {
      if (outcome.status === 'rejected') throw outcome.reason;
      replies.push(outcome.value);
    }
    // Tested after the wave, so its other replies still count in the sum; only the waves after it
    // are not sent.
    if (replies.some((reply) => reply.skipped)) break;
  }
  return sumOf(replies);
}

function batchesOf(ingest: MemoryIngest): MemoryIngest[] {
  // Every batch names all the files, not just its own. The set drops duplicates and keeps the
  // first place of each name, with the listed files ahead of the sent ones.
  const names = [...new Set([...(ingest.satellite_files ?? []), ...ingest.satellites.map(({ name }) => name)])];
  return groupsOf(BATCH_SIZE, ingest.satellites).map((satellites, index) => ({
    ...ingest,
    satellites,
    satellite_files: names,
    memory_index_md: index === 0 ? ingest.memory_index_md : LATER_BATCH_INDEX,
  }));
}

function groupsOf<T>(size: number, items: readonly T[]): T[][] {
  // For 65 items and a size of 20, 3.25 rounds up to 4 groups, and the last slice, 60 to 80,
  // simply ends at 65. No items give no groups.
  return Array.from({ length: Math.ceil(items.length / size) }, (_, n) => items.slice(n * size, (n + 1) * size));
}

function sumOf(replies: MemoryIngestResult[]): MemoryIngestResult {
  // The run is the first with an id that isn't empty, and null if there is none.
  const sum: MemoryIngestResult = {
    run_id: replies.find((reply) => reply.run_id)?.run_id ?? null,
    proposal_ids: replies.flatMap((reply) => reply.proposal_ids ?? []),
  };
  for (const counter of COUNTERS) {
    // Anything but a number counts as 0, so a malformed counter can't turn the sum into text.
    sum[counter] = replies.reduce((total, { [counter]: count }) => total + (typeof count === 'number' ? count : 0), 0);
  }
  const skipped = replies.find((reply) => reply.skipped);
  return skipped ? { ...sum, skipped: true, reason: skipped.reason ?? 'skipped' } : sum;
}
