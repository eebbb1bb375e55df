import { randomUUID } from 'node:crypto';
import type { Cancellable } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { isRecord } from '@tarrowind/shared/json.ts';

const FLUSH_TIMEOUT_MS = 5000;

export interface GuardedWindow {
  /** The id of the window; only it may acknowledge. */
  sender: string;
  requestFlush(requestId: string): void;
  /** The window or its page is gone, and any draft with it. */
  isDestroyed(): boolean;
  close(): void;
  /** Asks the user; true means close and discard the draft. */
  confirmDiscard(): Promise<boolean>;
}

/** Lets a manager window close only after its page has confirmed the draft as saved, or the user has given it up. */
export class DraftCloseGuard {
  readonly #window: GuardedWindow;
  #preparation: Promise<boolean> | undefined;
  #ticket: { requestId: string; end(saved: boolean): void } | undefined;
  #approved = false;
  #closeIssued = false;
  #disposed = false;

  constructor(window: GuardedWindow) {
    this.#window = window;
  }

  /** Whether this is the awaited answer. Any other changes nothing. */
  acknowledge(sender: string, answer: unknown): boolean {
    if (sender !== this.#window.sender || !isRecord(answer) || !this.#ticket) return false;
    const { requestId, saved, ...others } = answer;
    if (requestId !== this.#ticket.requestId || typeof saved !== 'boolean' || Object.keys(others).length) return false;
    this.#ticket.end(saved);
    return true;
  }

  /** Whether the window may close. Callers who come while this is being found out share the one question. */
  async prepareClose(): Promise<boolean> {
    if (this.#isGone()) return true;
    this.#preparation ??= this.#findOut().finally(() => {
      this.#preparation = undefined;
    });
    return this.#preparation;
  }

  approveNextClose(): void {
    this.#approved = true;
  }

  /** Closes the window without asking again. */
  closePrepared(): void {
    if (this.#closeIssued || this.#isGone()) return;
    this.approveNextClose();
    this.#window.close();
  }

  handleClose(event: Cancellable): void {
    if (this.#approved) {
      this.#approved = false;
      this.#closeIssued = true;
      return;
    }
    event.preventDefault();
    void this.prepareClose().then((mayClose) => mayClose && this.closePrepared());
  }

  dispose(): void {
    this.#disposed = true;
    this.#ticket?.end(false);
  }

  async #findOut(): Promise<boolean> {
    if ((await this.#flush()) || this.#isGone()) return true;
    const discard = await this.#window.confirmDiscard().catch(() => false);
    // The question ends with its window, and then there is nothing left to keep open.
    return discard || this.#isGone();
  }

  async #flush(): Promise<boolean> {
    const { promise: saved, resolve: end } = Promise.withResolvers<boolean>();
    const timer = setTimeout(end, FLUSH_TIMEOUT_MS, false);
    const requestId = randomUUID();
    this.#ticket = { requestId, end };
    try {
      this.#window.requestFlush(requestId);
      return await saved;
    } catch {
      return false;
    } finally {
      clearTimeout(timer);
      this.#ticket = undefined;
    }
  }

  #isGone(): boolean {
    return this.#disposed || this.#window.isDestroyed();
  }
}
