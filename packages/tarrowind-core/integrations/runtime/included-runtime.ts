import type { ManagedRuntimeStatus } from '../../engine/start-options.ts';
import { fileStamp } from '../files/file-stamp.ts';

/** Verifies the Node that the app carries, and installs it anew if need be. Never fails. */
export type ManagedRuntime = () => Promise<ManagedRuntimeStatus>;

/** The app's own Node. A verification reads all of it and starts it, which is too much for every inspection. */
export class IncludedRuntime {
  readonly #ensure: ManagedRuntime;
  #verified: { executable: string; stamp: string } | undefined;

  constructor(ensure: ManagedRuntime) {
    this.#ensure = ensure;
  }

  /** Verifies it now. */
  async status(): Promise<ManagedRuntimeStatus> {
    const status = await this.#ensure();
    const stamp = status.state === 'ready' && (await fileStamp(status.executable));
    this.#verified = stamp ? { executable: status.executable, stamp } : undefined;
    return status;
  }

  /** Its program, if it is ready; verified again only when the file was touched since the last time. */
  async executable(): Promise<string | undefined> {
    const known = this.#verified;
    if (known && (await fileStamp(known.executable)) === known.stamp) return known.executable;
    const status = await this.status();
    return status.state === 'ready' ? status.executable : undefined;
  }
}
