/*
 * Holds back the opening of a window until its load has finished and its page has reported ready.
 * A close, the death of the page or the timeout ends the wait with a failure instead. Waits are
 * kept by window id, and settle compares no address, so requireAwaited has to be called before it.
 */
import type { DesktopWindow, Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { refuse } from '../gate/refusal.ts';

const READY_TIMEOUT_MS = 15_000;

/** The windows whose pages have yet to say that they are ready. */
export class PendingReadiness {
  readonly #waits = new Map<string, { address: string; settle(): void }>();

  /** Loads the window's page, and resolves when it has loaded and has reported from this very address. */
  async loadUntilReady(window: DesktopWindow, address: string): Promise<void> {
    const reported = Promise.withResolvers<void>();
    const failed = Promise.withResolvers<never>();
    const onClosed = () => failed.reject(new Failure(UNEXPLAINED, 'Destination closed before it was ready'));
    const onPageGone = (reason: string) =>
      failed.reject(new Failure(UNEXPLAINED, `Renderer exited before ready: ${reason}`));
    const timer = setTimeout(
      () => failed.reject(new Failure(UNEXPLAINED, 'Renderer readiness timed out')),
      READY_TIMEOUT_MS,
    );
    window.on('closed', onClosed).on('page-gone', onPageGone);
    // Entered before load() is called, because the page can report while its load is still
    // running.
    this.#waits.set(window.id, { address, settle: reported.resolve });
    try {
      await Promise.race([failed.promise, Promise.all([window.load(), reported.promise])]);
    } finally {
      clearTimeout(timer);
      window.off('closed', onClosed).off('page-gone', onPageGone);
      // After a failure this removes the wait, so that a late report is refused.
      this.#waits.delete(window.id);
    }
  }

  requireAwaited({ windowId, address }: Sender): void {
    // A window without a wait yields undefined here, which matches no address, so it is refused
    // too.
    if (this.#waits.get(windowId)?.address !== address) refuse('Unknown setup window.');
  }

  settle({ windowId }: Sender): void {
    this.#waits.get(windowId)?.settle();
    this.#waits.delete(windowId);
  }
}
