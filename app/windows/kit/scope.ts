import { batch, type Signal, signal } from '@preact/signals';

/**
 * What belongs to one request, one folder or one open dialog ends together: its state, and the answers still to come.
 *
 * @example
 * const isCurrent = loads.next();
 * const catalog = await bridge.getProjectCatalog();
 * if (isCurrent()) projectCatalog.value = catalog;
 */
export class Scope {
  readonly #turn = signal(0);
  readonly #resets: (() => void)[] = [];

  /** A signal that goes back to its first value whenever the scope ends. */
  state<T>(first: () => T): Signal<T> {
    const held = signal(first());
    this.#resets.push(() => {
      held.value = first();
    });
    return held;
  }

  /** For before a request. The function given holds until the scope ends, and what is drawn from it follows. */
  ask(): () => boolean {
    const turn = this.#turn.peek();
    return () => turn === this.#turn.value;
  }

  end(): void {
    batch(() => {
      this.#turn.value = this.#turn.peek() + 1;
      for (const reset of this.#resets) reset();
    });
  }

  /** For a request that overtakes all before it: ends the scope and asks anew. */
  next(): () => boolean {
    this.end();
    return this.ask();
  }
}
