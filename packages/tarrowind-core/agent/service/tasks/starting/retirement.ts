import type { AgentStore } from '../../../store/agent-store.ts';
import type { Ground } from '../../access/ground.ts';
import { followUpKey } from '../../records/continuable.ts';
import { tasksOwingUsage } from '../../records/owed-usage.ts';
import {
  MAX_INDEXED_RUNS,
  MAX_RETIRED_IDS,
  RETIRED_IDS,
  readRetiredIds,
  readRunIndex,
} from '../../records/run-index.ts';
import type { ListedRun, TaskSummaries } from '../../records/task-summaries.ts';
import { runKey, type SavedRun } from '../../run/run.ts';

/** Those that have ended make way for new ones, oldest first. One that needs attention does so only when no other is left. */
export function makesWay({ executing, parked, summary }: ListedRun): boolean {
  return !executing && !parked && summary.state !== 'needs_attention';
}

/** Removes old runs to make room for new ones. Call it inside the section of the run index. */
export class Retirement {
  readonly #ground: Pick<Ground, 'runs' | 'directory'>;
  readonly #summaries: TaskSummaries;

  constructor(ground: Pick<Ground, 'runs' | 'directory'>, summaries: TaskSummaries) {
    this.#ground = ground;
    this.#summaries = summaries;
  }

  /**
   * The index, with room for one more. It is not written: an id whose record is gone is dropped the next time.
   * @param continued the task that the new one goes on from
   */
  async indexWithRoom(store: AgentStore, continued: string | undefined): Promise<string[]> {
    const index = await readRunIndex(store, 'Reconcile saved native runs before starting more work');
    if (index.length < MAX_INDEXED_RUNS) return index;
    const retiring = await this.#choose(store, index, continued);
    await this.#retire(store, retiring);
    return index.filter((id) => id !== retiring);
  }

  async #choose(store: AgentStore, index: string[], continued: string | undefined): Promise<string> {
    const { runs, directory } = this.#ground;
    // Nor does one that is still needed to report what it used.
    const owing = await tasksOwingUsage(directory);
    // The window shows a task at work under what it goes on from.
    const needed = runs.active().map(({ localAgent }) => localAgent?.conversation?.parentRunId);
    let oldestLeft: string | undefined;
    for (const id of index) {
      if (id === continued || needed.includes(id)) continue;
      const run = await this.#summaries.of(store, id);
      if (!run || (makesWay(run) && !owing.has(id))) return id;
      if (!run.executing && !run.parked) oldestLeft ??= id;
    }
    if (!oldestLeft) throw new Error('Reconcile saved native runs before starting more work');
    return oldestLeft;
  }

  /** The id is noted first and the record goes last, so that a death in between leaves it to be retired again. */
  async #retire(store: AgentStore, id: string): Promise<void> {
    const retired = await readRetiredIds(store);
    if (!retired.includes(id)) await store.write(RETIRED_IDS, [...retired, id].slice(-MAX_RETIRED_IDS));
    // The other records of a damaged run are not known, and stay.
    const run = await store.read<SavedRun>(runKey(id)).catch(() => null);
    for (const key of [...(run?.artifacts ?? []), followUpKey(id), runKey(id)]) await store.remove(key);
    this.#ground.runs.forget(id);
    this.#summaries.forget(store, id);
  }
}
