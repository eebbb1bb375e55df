/*
 * Keeps one small JSON file per identity, named by a hash of that identity. Each call captures the
 * identity at once, waits its turn in a serial queue, and compares the identity again around its
 * file access. The same folder check guards what is written and what is read back, so an altered
 * file yields null and not a bad path.
 */
import { randomUUID } from 'node:crypto';
import { isAbsolute, join } from 'node:path';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { refuse } from '../gate/refusal.ts';

/**
 * A written file fits: a UTF-16 unit takes at most 6 bytes in JSON, so 4096 units need 24,576 plus
 * the short frame.
 */
const MAX_FILE_BYTES = 32_768;
const MAX_FOLDER_LENGTH = 4096;
const MAX_IDENTITY_LENGTH = 16_384;
const IDENTITY_CHANGED = 'Signed-in identity changed. Choose the project again.';

/**
 * An empty string fails as well, since it is not absolute. The length counts UTF-16 units, not
 * bytes.
 */
export function isValidProjectFolder(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_FOLDER_LENGTH && isAbsolute(value) && !/\p{Cc}/u.test(value);
}

/**
 * Remembers, for each signed-in identity, the project folder chosen for agent tasks. An operation belongs to the
 * identity that was signed in when it was called, and fails if another has signed in before it ends.
 */
export class WorkspacePreferenceStore {
  readonly #folder: string;
  readonly #provideIdentity: () => string | Promise<string>;
  readonly #operations = new SerialQueue();

  constructor(folder: string, provideIdentity: () => string | Promise<string>) {
    this.#folder = folder;
    this.#provideIdentity = provideIdentity;
  }

  read(): Promise<string | null> {
    return this.#enqueue(async (caller) => {
      const identity = await caller;
      await this.#confirm(identity);
      const cwd = await readPreference(this.#fileOf(identity));
      // Another identity may have signed in during the file read, and must not be handed this
      // one's folder.
      await this.#confirm(identity);
      return cwd;
    });
  }

  /**
   * A caller that showed its choice to a particular identity can pass it as expectedIdentity;
   * without it, the identity at the time of the call is used.
   */
  write(cwd: string, expectedIdentity?: string): Promise<void> {
    return this.#enqueue(async (caller) => {
      if (!isValidProjectFolder(cwd)) refuse('Choose a valid absolute project folder.');
      const identity = await caller;
      if (expectedIdentity !== undefined && expectedIdentity !== identity) refuse(IDENTITY_CHANGED);
      await this.#confirm(identity);
      const file = this.#fileOf(identity);
      await replaceFile(file, JSON.stringify({ version: 1, cwd }), {
        temporary: `${file}.${randomUUID()}.tmp`,
        // Writing takes time, so the identity is checked once more; a rejection here leaves the
        // old preference in place.
        beforeCommit: () => this.#confirm(identity),
      });
    });
  }

  #enqueue<Result>(operation: (caller: Promise<string>) => Promise<Result>): Promise<Result> {
    // Taken before queueing. Inside the operation it would be the identity of whoever is signed in
    // when the turn comes.
    const caller = this.#identity();
    // The operation reports this failure when its turn comes; until then it must not count as unhandled.
    caller.catch(() => {});
    return this.#operations.run(() => operation(caller));
  }

  async #identity(): Promise<string> {
    const identity = await this.#provideIdentity();
    if (identity.trim() === '' || identity.length > MAX_IDENTITY_LENGTH) {
      refuse('Sign in before choosing a project.');
    }
    // Returned untrimmed, so identities that differ only in outer spaces have separate files.
    return identity;
  }

  /**
   * If nobody is signed in by now, this fails with the sign-in message instead, because #identity
   * refuses first.
   */
  async #confirm(identity: string): Promise<void> {
    if ((await this.#identity()) !== identity) refuse(IDENTITY_CHANGED);
  }

  /**
   * Hashing gives a name of fixed length without path separators, whatever characters the identity
   * holds.
   */
  #fileOf(identity: string): string {
    return join(this.#folder, `${sha256Hex(identity)}.json`);
  }
}

async function readPreference(path: string): Promise<string | null> {
  const file = await readBoundedFileNoFollow(path, MAX_FILE_BYTES);
  const saved = file.kind === 'ok' ? parseJson(file.text) : undefined;
  return isRecord(saved) && saved.version === 1 && isValidProjectFolder(saved.cwd) ? saved.cwd : null;
}
