/** Lets the many checks of one request share a lookup, without each step handing it to the next. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { ageOf } from '../age.ts';

const REQUEST_REUSE_MS = 3000;
const READING_REUSE_MS = 15_000;

interface Entry {
  answer: Promise<unknown>;
  /** How long it counts once it has come. Until then all wait for it. */
  kept?: { since: number; forMs: number };
}

interface Scope {
  entries: Map<string, Entry>;
  /** The entries belong to a `ReadingMemo`, and outlive the scope. */
  reading: boolean;
  /** Work that the request left running still finds the scope, but must not use it. */
  closed: boolean;
}

const scopes = new AsyncLocalStorage<Scope>();

/** Runs work in a memo scope; inside one that is open, in that one. */
export function withRequestMemo<T>(work: () => Promise<T>): Promise<T> {
  const outer = scopes.getStore();
  return outer && !outer.closed && !outer.reading ? work() : inScope(new Map(), false, work);
}

/** Runs work that outlives the request, or must not rely on what the request saw, outside its scope. */
export function outsideRequestMemo<T>(work: () => T): T {
  return scopes.exit(work);
}

/** In a scope, one call of `make` serves a key while it runs and for 3 s after. The key names all that decides the answer. */
export function memoized<T>(key: string, make: () => Promise<T>): Promise<T> {
  const scope = scopes.getStore();
  if (!scope || scope.closed) return make();
  const kept = scope.entries.get(key);
  if (kept && isGood(kept)) return kept.answer as Promise<T>;

  const answer = make();
  const entry: Entry = { answer };
  scope.entries.set(key, entry);
  const keepFor = (forMs: number) => () => {
    entry.kept = { since: Date.now(), forMs };
  };
  if (scope.reading) answer.then(keepFor(READING_REUSE_MS), keepFor(-1));
  else answer.then(keepFor(REQUEST_REUSE_MS), keepFor(REQUEST_REUSE_MS));
  return answer;
}

function isGood({ kept }: Entry): boolean {
  return !kept || ageOf(kept.since) <= kept.forMs;
}

/** A memo for the requests that only look and come every other second: they share each success for 15 s. */
export class ReadingMemo {
  #entries = new Map<string, Entry>();

  run<T>(work: () => Promise<T>): Promise<T> {
    for (const [key, entry] of this.#entries) if (!isGood(entry)) this.#entries.delete(key);
    return inScope(this.#entries, true, work);
  }

  /** Something has changed that the kept answers may not know. */
  forget(): void {
    this.#entries = new Map();
  }

  /** Gives the test of whether nothing was forgotten since this call. */
  watch(): () => boolean {
    const entries = this.#entries;
    return () => entries === this.#entries;
  }
}

async function inScope<T>(entries: Scope['entries'], reading: boolean, work: () => Promise<T>): Promise<T> {
  const scope = { entries, reading, closed: false };
  try {
    return await scopes.run(scope, work);
  } finally {
    scope.closed = true;
    scope.entries = new Map();
  }
}
