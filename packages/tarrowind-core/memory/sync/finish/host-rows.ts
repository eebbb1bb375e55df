/** One line of the report for each agent: how its memories were read, uploaded and delivered. */
import type {
  DeliveryResult,
  HostDeliveryStatus,
  HostSyncStatus,
  MemorySyncHostRow,
  MemorySyncRow,
  RowState,
} from '@tarrowind/shared/app-records/memory-sync.ts';
import { mapWithRests } from '@tarrowind/shared/async/rest.ts';
import { FERYL_HOST_ORDER, type PreviewHost, type SyncedHost } from '@tarrowind/shared/memory-agents.ts';
import type { HostReadResult } from '../../host-files/host-items.ts';
import { isHostIncluded } from '../../store/state.ts';
import { isSelected } from '../consolidate.ts';
import type { Run } from '../run-record.ts';
import { passedOverNotes, skipsOf } from './passed-over.ts';

/**
 * Rows in these states count as synced in the agent's numbers: 'frozen' and 'provenance' do so
 * too, while 'waiting' or 'settling' rows do not.
 */
const IN_STEP: RowState[] = ['synced', 'created', 'updated', 'provenance', 'frozen'];
/** These say more than where the index went. */
const TROUBLES: HostSyncStatus[] = ['needs_attention', 'quota_files', 'quota_writes', 'format_unsupported'];

export async function addHostRows(run: Run, deliveryHosts: readonly SyncedHost[]): Promise<void> {
  const { state, report } = run;
  for (const host of FERYL_HOST_ORDER) {
    const read = run.memories.get(host as PreviewHost);
    const items = read?.items ?? [];
    const selected = await mapWithRests(items, (item) => isSelected(state, item));
    const included = isHostIncluded(state, host);
    const rows = report.notes.filter(({ hosts }) => hosts.includes(host));
    // An agent gets no line if it receives no delivery, had nothing read and stands in no row. One
    // of the three is enough to list it, so an agent with rows but no items still shows up.
    if (!deliveryHosts.includes(host) && items.length === 0 && rows.length === 0) continue;
    const planned = report.delivery.hosts.find((status) => status.host === host) ?? null;
    // A skipped index drops the planned delivery: the row then carries null, and withDelivery
    // leaves alone what the rows and the reading say.
    const delivery = wasLeftOut(planned, report.delivery.result) ? null : planned;
    const delivered = report.delivery.result?.written.some((path) => path === delivery?.index?.path) ?? false;
    const ofRows = statusOfRows(rows, delivered);
    const status = withDelivery(read ? withReading(ofRows, read, included, rows.length > 0) : ofRows, delivery);
    report.hosts.push({
      host,
      status: status === 'synced' && report.blocked === 'pull_failed' ? 'waiting' : status,
      reader_status: read?.status ?? null,
      flags: read?.flags ?? [],
      included,
      previewed: state.hosts[host as PreviewHost]?.previewedAt !== undefined,
      experimental: read?.experimental ?? false,
      items: {
        found: items.length,
        synced: rows.filter((row) => IN_STEP.includes(row.state)).length,
        skipped: (read?.skipped.length ?? 0) + selected.filter((isWanted) => !isWanted).length,
        over_cap: run.notesOverCap.filter(({ vextal_hosts }) => vextal_hosts.includes(host)).length,
        suppressed: run.suppressed.filter((item) => item.host === host).length,
      },
      notes: [...(read?.notes ?? []), ...passedOverNotes(skipsOf(run, host))],
      delivery,
    });
  }
}

/** Whether the file with the agent's index could not be written in this pass. */
function wasLeftOut(planned: HostDeliveryStatus | null, result: DeliveryResult | null): boolean {
  return !!result?.skipped.some(({ path }) => path === planned?.index?.path);
}

/**
 * The first match wins, so one row in conflict outweighs full quotas, and those outweigh waiting
 * rows. Without rows nothing matches and the answer is 'synced'.
 */
function statusOfRows(rows: readonly MemorySyncRow[], indexWritten: boolean): HostSyncStatus {
  const states = new Set(rows.map(({ state }) => state));
  const any = (...wanted: RowState[]) => wanted.some((state) => states.has(state));
  if (any('error', 'conflict')) return 'needs_attention';
  if (any('quota_files')) return 'quota_files';
  if (any('quota_writes')) return 'quota_writes';
  if (any('waiting', 'settling', 'too_large')) return 'waiting';
  return indexWritten && any('created', 'updated') ? 'delivered_next_session' : 'synced';
}

function withReading(
  ofRows: HostSyncStatus,
  read: HostReadResult,
  included: boolean,
  hasRows: boolean,
): HostSyncStatus {
  // An 'unscoped' reading passes as good once the agent is included and has rows. In the other
  // cases the reader's own status replaces that of the rows.
  const readWell = read.status === 'waiting' || (read.status === 'unscoped' && included && hasRows);
  if (!readWell) return read.status;
  const status = included ? ofRows : 'waiting';
  // Troubles outrank the shadowed index: with a full quota the row says 'quota_files', although
  // the reader raised the flag.
  return read.flags.includes('shadowed_by_override') && !TROUBLES.includes(status) ? 'shadowed_by_override' : status;
}

/**
 * The delivery speaks last. Its 'shadowed_by_override' or 'search_only' replaces whatever is no
 * trouble, but its 'needs_attention' replaces just the two good statuses, so a 'waiting' agent
 * still reads 'waiting'.
 */
function withDelivery(status: HostSyncStatus, delivery: MemorySyncHostRow['delivery']): HostSyncStatus {
  if (!delivery || TROUBLES.includes(status)) return status;
  if (delivery.status === 'shadowed_by_override' || delivery.status === 'search_only') return delivery.status;
  const looksWell = status === 'synced' || status === 'delivered_next_session';
  return delivery.status === 'needs_attention' && looksWell ? 'needs_attention' : status;
}
