import { randomBytes } from 'node:crypto';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { errorCode } from '@tarrowind/shared/errors.ts';
import { openNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { openValue, sealValue } from './envelope.ts';
import { forgetStoreKey, storeKey } from './store-key.ts';

const MAX_FILE_BYTES = 16_000_000;
const LOCKED = 'TARROWIND_PROTECTED_STORAGE_UNAVAILABLE';
const LARGE_VALUE = 100_000;
const VALUE_FILE = /^[0-9a-f]{64}\.json$/;

/**
 * The encrypted key-value store of one identity: a JSON value for each key, each in a file of its own. Sections order
 * work within one object only, so keep one object for each scope.
 */
export class AgentStore {
  readonly directory: string;
  readonly #vault: SecretVault;
  readonly #scope: string;
  readonly #sections = new KeyedQueue();

  constructor(root: string, vault: SecretVault, scope: string) {
    this.directory = join(root, sha256Hex(scope));
    this.#vault = vault;
    this.#scope = scope;
  }

  /** Null when the key has no value. The type is the writer's promise: only who has the store key can have written it. */
  async read<Value = unknown>(key: string): Promise<Value | null> {
    try {
      const text = await readValueFile(this.#pathOf(key));
      if (text === undefined) return null;
      return openValue(await storeKey(this.#vault, this.#scope), `${this.#scope}:${key}`, text) as Value;
    } catch (error) {
      // The user can unlock a keyring, or bring back an earlier one, if that is what they are told.
      const code = isLocked(error) ? LOCKED : 'TARROWIND_PROTECTED_STORAGE_UNREADABLE';
      throw codedError(code, 'Agent storage could not be authenticated');
    }
  }

  /** For a store that its owner can do without, when it no longer opens: gives up all its values. */
  startOver(): Promise<void> {
    return forgetStoreKey(this.#vault, this.#scope);
  }

  /** Whether the key has a value, without reading it. */
  async has(key: string): Promise<boolean> {
    return (await linkStatus(this.#pathOf(key))) !== undefined;
  }

  /** Replaces a value durably. If `beforeCommit` fails, once the new file is on the disk, the old value stays. */
  async write(key: string, value: unknown, beforeCommit?: () => Promise<unknown>): Promise<void> {
    await this.writeJson(key, JSON.stringify(value), beforeCommit);
  }

  /** For a writer that has the value's JSON text already. */
  async writeJson(key: string, json: string, beforeCommit?: () => Promise<unknown>): Promise<void> {
    // A task's context is megabytes: its JSON and its encryption are two long steps.
    if (json.length > LARGE_VALUE) await restWhenDue();
    const envelope = sealValue(await storeKey(this.#vault, this.#scope), `${this.#scope}:${key}`, json);
    if (envelope.length > MAX_FILE_BYTES) throw new Error('Agent storage value is too large to save');
    const path = this.#pathOf(key);
    const temporary = `${path}.${randomBytes(8).toString('hex')}`;
    await replaceFile(path, envelope, { temporary, beforeCommit });
  }

  /** Runs work after all that was queued under the same section. Not re-entrant: a section that waits for itself hangs. */
  exclusive<T>(section: string, work: () => Promise<T>): Promise<T> {
    return this.#sections.run(section, work);
  }

  async remove(key: string): Promise<void> {
    await removeFile(this.#pathOf(key));
  }

  /** Removes the oldest values, whatever they are: saved agents and connections too. Tells how many. */
  async prune({ maxEntries, maxAgeMs }: { maxEntries: number; maxAgeMs: number }): Promise<number> {
    if (!Number.isSafeInteger(maxEntries) || maxEntries < 1 || !Number.isFinite(maxAgeMs) || maxAgeMs < 0) {
      throw new Error('Invalid retention policy');
    }
    const names = await readdir(this.directory).catch((error) => {
      if (errorCode(error) === 'ENOENT') return [];
      throw error;
    });
    const files = [];
    for (const name of names.filter((name) => VALUE_FILE.test(name))) {
      const path = join(this.directory, name);
      const status = await linkStatus(path);
      if (status) files.push({ path, isFile: status.isFile(), changedAt: Number(status.mtimeMs) });
    }
    let removed = 0;
    for (const [place, { path, isFile, changedAt }] of files.sort((a, b) => b.changedAt - a.changedAt).entries()) {
      const isOld = place >= maxEntries || Date.now() - changedAt > maxAgeMs;
      if (isFile && isOld && (await removeFile(path))) removed += 1;
    }
    return removed;
  }

  #pathOf(key: string): string {
    return join(this.directory, `${sha256Hex(`${this.#scope}:${key}`)}.json`);
  }
}

/** Whether the failure will pass once the keyring is unlocked; nothing of the store is lost. */
export function isLocked(failure: unknown): boolean {
  return errorCode(failure) === LOCKED;
}

/** A value that is replaced meanwhile is no fault: the open file stays the old one, whole. */
async function readValueFile(path: string): Promise<string | undefined> {
  try {
    await using file = await openNoFollow(path);
    if ((await file.stat()).size > MAX_FILE_BYTES) throw new Error('Too large');
    return await file.readFile('utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
