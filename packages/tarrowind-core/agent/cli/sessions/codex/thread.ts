import { CodexUsageTracker } from '../usage.ts';

/** Remembers the newest ids only. */
export class RecentIds {
  readonly #ids = new Set<unknown>();
  readonly #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  has(id: unknown): boolean {
    return this.#ids.has(id);
  }

  all(): unknown[] {
    return [...this.#ids];
  }

  add(id: unknown): void {
    if (typeof id === 'string') this.#ids.add(id);
    if (this.#ids.size > this.#limit) this.#ids.delete(this.#ids.values().next().value);
  }
}

/** What a session has learnt of its thread. */
export class CodexThread {
  id: string | undefined;
  /** The threads of the agents that this one has started. */
  readonly subAgents = new RecentIds(500);
  readonly completedTurns = new RecentIds(500);
  /** The last turn that Codex said it had begun. */
  startedTurn: string | null = null;
  configuredModel: string | null = null;
  reportedEffort: string | null = null;
  usageTracker = new CodexUsageTracker();
  models = new Set<string>();

  countAnew(): void {
    this.usageTracker = new CodexUsageTracker();
    this.models = new Set(this.configuredModel ? [this.configuredModel] : []);
  }
}
