/** The only way by which the words of the owner's own conversations leave this computer. */
import { RemoteControlHttpError, wasAnswered } from '../service-requests.ts';
import type { ExistingTasksHost } from './host.ts';

const WARNING_PAUSE_MS = 300_000;

export interface OutletTexts {
  path: string;
  /** Logged once, when the service doesn't know the path. */
  unsupported: string;
  notShared: string;
  /** Stands for every failure that is not the service's answer: their own texts may hold paths and ids. */
  localReason: string;
}

export class Outlet {
  readonly #host: ExistingTasksHost;
  readonly #texts: OutletTexts;
  #isUnsupported = false;
  #warnedAt = -Infinity;

  constructor(host: ExistingTasksHost, texts: OutletTexts) {
    this.#host = host;
    this.#texts = texts;
  }

  /** Ask before any work, too: in Private mode nothing is read, and no program is started. */
  async isOpen(signal: AbortSignal): Promise<boolean> {
    if (this.#isUnsupported) return false;
    const isPrivate = await this.#host.isPrivate().catch((failure) => {
      this.warn(failure, signal);
      return true;
    });
    return !isPrivate && !signal.aborted;
  }

  /** The service's reply; nothing when the outlet has closed meanwhile. The body is made at the last moment. */
  async send(signal: AbortSignal, body: () => object): Promise<Record<string, unknown> | undefined> {
    // The second look at the signal leaves no turn of the loop in which another identity could take over.
    if (!(await this.isOpen(signal)) || signal.aborted) return undefined;
    try {
      return await this.#host.post(this.#texts.path, { host_id: this.#host.hostId(), ...body() });
    } catch (failure) {
      if (!wasAnswered(failure, 404, 405)) throw failure;
      this.#isUnsupported = true;
      this.#host.log.info(this.#texts.unsupported);
      return undefined;
    }
  }

  warn(failure: unknown, signal: AbortSignal): void {
    const now = this.#host.now();
    if (signal.aborted || now - this.#warnedAt < WARNING_PAUSE_MS) return;
    this.#warnedAt = now;
    const { notShared, localReason } = this.#texts;
    this.#host.log.warn(`${notShared}: ${failure instanceof RemoteControlHttpError ? failure.message : localReason}`);
  }
}
