/*
 * Keeps the last places of the setup and manager windows in one JSON file. The file is loaded
 * once, by whichever read or write comes first, and from then on the loaded object in memory
 * answers reads and takes changes. A write alters that object first and then queues a replacement
 * of the whole file. Disk errors are swallowed at both ends, so callers see an unknown place at
 * worst.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { WindowSurface } from '../surface.ts';
import { normalizeWindowState, type WindowState } from './window-state.ts';

/**
 * A larger file counts as if nothing had been saved, and is not parsed at all.
 */
const MAX_FILE_BYTES = 65_536;

type SavedStates = Partial<Record<WindowSurface, WindowState | undefined>>;

/** Remembers where the setup and manager windows stood. A place is not worth a failure, so there is none. */
export class WindowStateStore {
  readonly #file: string;
  readonly #writes = new SerialQueue();
  #loading: Promise<SavedStates> | undefined;

  constructor(folder: string) {
    this.#file = join(folder, 'window-state.json');
  }

  async read(surface: WindowSurface): Promise<WindowState | undefined> {
    return normalizeWindowState((await this.#states())[surface]);
  }

  write(surface: WindowSurface, value: WindowState): void {
    const state = normalizeWindowState(value);
    if (surface === 'onboarding' || !state) return;
    // The change stays outside the queue, so a read that follows this call sees the new place even
    // while an earlier file write is still running.
    const changed = this.#states().then((states) => Object.assign(states, { [surface]: state }));
    this.#writes
      .run(async () => {
        // The shared object is turned into text only when its turn comes, so the file may already
        // include later changes.
        const text = JSON.stringify({ schemaVersion: 1, surfaces: await changed });
        await replaceFile(this.#file, text, { flush: false, temporary: `${this.#file}.${randomUUID()}.tmp` });
      })
      .catch(() => {});
  }

  /** Resolves when all is written. A window's last place is saved as it closes, so wait for this before exit. */
  settled(): Promise<void> {
    return this.#writes.settled();
  }

  #states(): Promise<SavedStates> {
    // A failed load becomes an empty object and is kept, so it is not tried again.
    this.#loading ??= readStates(this.#file).catch(() => ({}));
    return this.#loading;
  }
}

async function readStates(file: string): Promise<SavedStates> {
  const status = await linkStatus(file);
  const saved = status?.isFile() && status.size <= MAX_FILE_BYTES && (await readJsonFile(file));
  if (!isRecord(saved) || saved.schemaVersion !== 1 || !isRecord(saved.surfaces)) return {};
  return { manager: normalizeWindowState(saved.surfaces.manager), setup: normalizeWindowState(saved.surfaces.setup) };
}
