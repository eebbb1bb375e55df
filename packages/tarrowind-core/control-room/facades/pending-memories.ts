import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';

export interface Memory {
  text: string;
  /** Absent: the user's default account at the time of sending. */
  accountId?: string;
  projectId?: string;
}

export interface QueuedMemory extends Memory {
  id: string;
  queuedAt: string;
  /** The subject of whoever was signed in and wrote it. Without one it goes out for the next who signs in. */
  subject?: string;
  /** For whom the service refused it for good. It is kept for its text, and could still go out for somebody else. */
  refusedFor?: string;
  /** Who has heard that their account's edition takes no notes. It goes out should that change. */
  gatedFor?: string;
}

/** The memories that could not be saved yet. This file is the only copy of the user's words. */
export class PendingMemoryQueue {
  readonly #path = userConfigPath('pending-memories.json');
  readonly #changes = new SerialQueue();

  async readAll(): Promise<QueuedMemory[]> {
    return entriesOf(await readFile(this.#path, 'utf8').catch(() => '')) ?? [];
  }

  async enqueue(memory: Memory, subject?: string): Promise<QueuedMemory> {
    const entry = { ...memory, ...(subject && { subject }), id: randomUUID(), queuedAt: new Date().toISOString() };
    await this.#change((entries) => [...entries, entry]);
    return entry;
  }

  async remove(ids: ReadonlySet<string>): Promise<void> {
    if (ids.size > 0) await this.#change((entries) => entries.filter(({ id }) => !ids.has(id)));
  }

  async markRefused(id: string, refusal: Partial<QueuedMemory>): Promise<void> {
    await this.#change((entries) => entries.map((entry) => (entry.id === id ? { ...entry, ...refusal } : entry)));
  }

  #change(apply: (entries: QueuedMemory[]) => QueuedMemory[]): Promise<void> {
    return this.#changes.run(async () => {
      const entries = apply(await this.#readForChange());
      await replaceFile(this.#path, JSON.stringify({ entries }, null, 2));
    });
  }

  /** What cannot be read is not written over, and what cannot be parsed is set aside first. */
  async #readForChange(): Promise<QueuedMemory[]> {
    const text = await readFile(this.#path, 'utf8').catch((error) => {
      if (errorCode(error) === 'ENOENT') return '';
      throw error;
    });
    const entries = entriesOf(text);
    if (!entries && text !== '') await replaceFile(`${this.#path}.damaged-${Date.now()}`, text);
    return entries ?? [];
  }
}

function entriesOf(text: string): QueuedMemory[] | undefined {
  const file = parseJson(text);
  if (!isRecord(file) || !Array.isArray(file.entries)) return undefined;
  return file.entries.filter((entry) => isRecord(entry) && typeof entry.text === 'string');
}
