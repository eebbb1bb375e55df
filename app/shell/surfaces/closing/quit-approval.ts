import type { Cancellable } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { DraftCloseGuard } from './draft-close-guard.ts';

type Guard = Pick<DraftCloseGuard, 'prepareClose' | 'approveNextClose'>;

/** Holds a quit back until every manager window has agreed to close. */
export class QuitApproval {
  readonly #listGuards: () => Guard[];
  readonly #quit: () => void;
  #pending = false;
  #approved = false;

  constructor(listGuards: () => Guard[], quit: () => void) {
    this.#listGuards = listGuards;
    this.#quit = quit;
  }

  handleBeforeQuit(event: Cancellable): void {
    if (this.#approved || this.#listGuards().length === 0) return;
    event.preventDefault();
    void this.requestQuit();
  }

  /**
   * Asks the windows, and quits when all agree. While they are being asked, another request does nothing.
   *
   * @param beforeQuit runs only when the quit is certain
   */
  async requestQuit(beforeQuit?: () => void): Promise<void> {
    if (this.#pending) return;
    this.#pending = true;
    try {
      if (!(await this.windowsAgree())) return;
      beforeQuit?.();
      this.quitWithoutAsking();
    } catch {
      this.#approved = false;
    } finally {
      this.#pending = false;
    }
  }

  /** Has every window save its draft or ask the user, and closes none. */
  async windowsAgree(): Promise<boolean> {
    const answers = await Promise.all(this.#listGuards().map((guard) => guard.prepareClose()));
    return !answers.includes(false);
  }

  /** Also for when the engine has stopped: no draft can be saved then, and a kept window would belong to a dead app. */
  quitWithoutAsking(): void {
    for (const guard of this.#listGuards()) guard.approveNextClose();
    this.#approved = true;
    this.#quit();
  }
}
