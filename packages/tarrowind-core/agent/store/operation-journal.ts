import type { AgentStore } from './agent-store.ts';

/** Two operations are the same only if all three match. */
export interface JournalOperation {
  id: string;
  kind: string;
  digest: string;
}

/** "waiting": for the user's approval, so nothing was begun. Earlier versions take it for pending. */
export type JournalEntry =
  | { operation: JournalOperation; state: 'waiting' | 'pending' }
  | { operation: JournalOperation; state: 'completed'; result: unknown };

/** "pending": it was registered before, and may or may not have been performed. */
export type PreparedOperation = { state: 'new' } | { state: 'pending' } | { state: 'completed'; result: unknown };

export function journalKey(runId: string, operationId: string): string {
  return `journal:${runId}:${operationId}`;
}

/** Notes each outward operation of a run before it is performed and its result after, so that none happens twice. */
export class OperationJournal {
  readonly #store: AgentStore;
  readonly #runId: string;

  constructor(store: AgentStore, runId: string) {
    this.#store = store;
    this.#runId = runId;
  }

  prepare(operation: JournalOperation): Promise<PreparedOperation> {
    return this.#withEntry(operation, async (entry, write) => {
      if (entry?.state === 'completed') return { state: 'completed', result: entry.result };
      if (entry && entry.state !== 'waiting') return { state: 'pending' };
      await write({ operation, state: 'pending' });
      return { state: 'new' };
    });
  }

  /** The same result again is accepted; another one is a conflict. */
  complete(operation: JournalOperation, result: unknown): Promise<void> {
    return this.#withEntry(operation, async (entry, write) => {
      if (!entry) throw conflict();
      if (entry.state !== 'completed') await write({ operation, state: 'completed', result });
      else if (JSON.stringify(entry.result) !== JSON.stringify(result)) throw conflict();
    });
  }

  /** Asks the user about a prepared operation. Only from a "yes" on may it have been begun. */
  async awaitApproval(operationId: string, ask: () => Promise<boolean>): Promise<boolean> {
    await this.#mark(operationId, 'waiting');
    const isApproved = await ask();
    if (isApproved) await this.#mark(operationId, 'pending');
    return isApproved;
  }

  #mark(operationId: string, state: 'waiting' | 'pending'): Promise<void> {
    const key = journalKey(this.#runId, operationId);
    return this.#store.exclusive(key, async () => {
      const entry = await this.#store.read<JournalEntry>(key);
      if (!entry || entry.state === 'completed') throw conflict();
      await this.#store.write(key, { operation: entry.operation, state });
    });
  }

  #withEntry<T>(
    { id, kind, digest }: JournalOperation,
    work: (entry: JournalEntry | null, write: (entry: JournalEntry) => Promise<void>) => Promise<T>,
  ): Promise<T> {
    const key = journalKey(this.#runId, id);
    return this.#store.exclusive(key, async () => {
      const entry = await this.#store.read<JournalEntry>(key);
      if (entry && (entry.operation.kind !== kind || entry.operation.digest !== digest)) throw conflict();
      return work(entry, (next) => this.#store.write(key, next));
    });
  }
}

function conflict(): Error {
  return new Error('Agent operation conflict');
}
