/** How much of what was planned may happen now, so that the edition's writes last until their period ends. */
import type { MemorySyncQuota, RowReason, RowState, SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import { memorySyncQuotas } from '../../consolidation/edition-limits.ts';
import { hasPassed, type PlannedWrite, type Run } from '../run-record.ts';

const NEW_ONLY_FROM = 800;
const NONE_FROM = 950;
const DAILY_SHARE = 0.7;
const [LEAST_A_DAY, MOST_A_DAY] = [3, 60];
const MINUTES_BETWEEN_UPLOADS = 10;
const MINUTES_BETWEEN_NOTE_VERSIONS = 60;
const DAY_MS = 24 * 60 * 60_000;

const COUNT_OF = { memory: 'files', plan: 'plans', skill: 'skills' } as const;

export interface Hold {
  state: RowState;
  reason?: RowReason;
}

export function autoGate(used: number): MemorySyncQuota['autoGate'] {
  if (used >= NONE_FROM) return 'none';
  return used >= NEW_ONLY_FROM ? 'new_only' : 'all';
}

/** Without a time of reset the period is taken to end with the month. */
export function dailyCap(used: number, resetsAt: string | null | undefined, now: number): number {
  const today = new Date(now);
  const end = Date.parse(resetsAt ?? '') || Date.UTC(today.getUTCFullYear(), today.getUTCMonth() + 1);
  const days = Math.max(1, Math.ceil((end - now) / DAY_MS));
  const share = Math.floor((Math.max(0, memorySyncQuotas.writes - used) / days) * DAILY_SHARE);
  return Math.min(Math.max(share, LEAST_A_DAY), MOST_A_DAY);
}

/** What one pass may still write and create. */
export class Allowance {
  readonly #run: Run;
  readonly #paced: boolean;
  /** Decided once, or the pass's own first write would hold back the rest. */
  readonly #rested: boolean;
  #leftInPeriod = Number.POSITIVE_INFINITY;
  #budget = Number.POSITIVE_INFINITY;
  readonly #room: Record<SyncKind, number> = { memory: Infinity, plan: Infinity, skill: Infinity };

  /** Also fills in the report's quota, and keeps it up with the pass's own writes. */
  constructor(run: Run) {
    const { quota, mode, trigger } = run.report;
    const { cadence } = run.state;
    this.#run = run;
    this.#paced = trigger === 'auto';
    this.#rested = hasPassed(run, MINUTES_BETWEEN_UPLOADS, cadence.lastUploadAt);
    quota.dailyUsed = cadence.dayWrites;
    if (mode !== 'feryl') return;

    const used = quota.writes ?? 0;
    quota.autoGate = autoGate(used);
    quota.dailyCap = dailyCap(used, run.status?.resets_at, run.now());
    quota.writesExhausted = used >= quota.limits.writes;
    this.#leftInPeriod = quota.limits.writes - used;
    this.#budget = Math.min(this.#leftInPeriod, this.#paced ? quota.dailyCap - cadence.dayWrites : Infinity);
    this.#room = {
      memory: quota.limits.files - (quota.files ?? 0),
      plan: quota.limits.plans - (quota.plans ?? 0),
      skill: quota.limits.skills - (quota.skills ?? 0),
    };
  }

  /** Why a write has to wait, if it has to. */
  holdOf(write: PlannedWrite): Hold | undefined {
    if (write.type === 'provenance') return undefined;
    if (this.#leftInPeriod <= 0) return { state: 'quota_writes' };
    const pause = this.#pauseOf(write);
    if (pause) return pause;
    if (this.#budget <= 0) return { state: 'quota_writes', reason: 'daily_cap' };
    return write.type === 'create' && this.#room[write.row.kind] <= 0 ? { state: 'quota_files' } : undefined;
  }

  /**
   * How many documents must go so that the new ones fit, after so many have gone anyway. Only those count that will be
   * written now: one that is archived for one that has to wait is missing until then. The writes come in order.
   *
   * @returns also how many of these would make room for none yet
   */
  placesToFree(kind: SyncKind, writes: readonly PlannedWrite[], goneAnyway: number) {
    const shut = this.#paced && (!this.#rested || this.#run.report.quota.autoGate === 'none');
    if (shut || this.#budget <= 0) return { needed: 0, inVain: 0 };
    const going = writes.filter((write) => write.type !== 'provenance' && !this.#pauseOf(write)).slice(0, this.#budget);
    const created = going.filter(({ type, row }) => type === 'create' && row.kind === kind).length;
    const tooMany = -goneAnyway - this.#room[kind];
    return { needed: Math.max(0, created + tooMany), inVain: Math.max(0, tooMany) };
  }

  countWrite({ type, row }: PlannedWrite): void {
    this.#leftInPeriod -= 1;
    this.#budget -= 1;
    if (type === 'create') this.#countDocuments(row.kind, 1);
    const { quota, mode } = this.#run.report;
    quota.dailyUsed += 1;
    if (mode !== 'feryl') return;
    if (quota.writes !== null) quota.writes += 1;
    quota.writesExhausted = this.#leftInPeriod <= 0;
  }

  countArchiving(kind: SyncKind): void {
    this.#countDocuments(kind, -1);
  }

  /** The service knows better than our own count. */
  noMoreWrites(): void {
    this.#budget = 0;
  }

  noMoreRoom(kind: SyncKind): void {
    this.#room[kind] = 0;
  }

  #countDocuments(kind: SyncKind, more: number): void {
    const { quota } = this.#run.report;
    const count = quota[COUNT_OF[kind]];
    if (count !== null) quota[COUNT_OF[kind]] = Math.max(0, count + more);
    this.#room[kind] -= more;
  }

  #pauseOf({ type, row }: PlannedWrite): Hold | undefined {
    if (!this.#paced) return undefined;
    if (!this.#rested) return { state: 'waiting', reason: 'upload_gap' };
    const gate = this.#run.report.quota.autoGate;
    if (gate === 'none' || (gate === 'new_only' && type === 'update')) {
      return { state: 'quota_writes', reason: `auto_gate_${gate}` as const };
    }
    const lastVersion = type === 'update' && row.kind === 'memory' ? this.#run.state.docs.memory[row.key] : undefined;
    if (hasPassed(this.#run, MINUTES_BETWEEN_NOTE_VERSIONS, lastVersion?.uploaded_at)) return undefined;
    return { state: 'waiting', reason: 'note_version_gap' };
  }
}
