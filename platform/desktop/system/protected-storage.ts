/*
 * Seals texts so that without the key they can neither be read nor be changed unnoticed, and opens
 * them again. Each call asks the `StorageKey` for the key, and nothing is cached here. Callers can
 * tell two failures apart: there is no key, or the value does not open with it.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import type { ProtectedStorage } from '../desktop-platform.ts';

/** An encrypted value is this mark, the nonce, the authentication tag and the cipher text. */
const FORMAT = Buffer.from('tw1');
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
export const KEY_BYTES = 32;

/** Where the one random key is kept. */
export interface StorageKey {
  backend(): string;
  /** Makes the key at its first use. Undefined while its place cannot be reached. */
  find(): Promise<Buffer | undefined>;
}

/** Encrypts texts with AES-256-GCM under one key. */
export class EncryptedStorage implements ProtectedStorage {
  readonly #key: StorageKey;

  constructor(key: StorageKey) {
    this.#key = key;
  }

  async isAvailable(): Promise<boolean> {
    return (await this.#key.find()) !== undefined;
  }

  backend(): string {
    return this.#key.backend();
  }

  async encrypt(text: string): Promise<Buffer> {
    // Each text needs a fresh nonce, since GCM loses its protection when one repeats under the
    // same key.
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', await this.#requireKey(), nonce);
    // The tag exists only after `final`, so this must come before `getAuthTag`.
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([FORMAT, nonce, cipher.getAuthTag(), sealed]);
  }

  async decrypt(bytes: Buffer): Promise<string> {
    // Fetched outside the `try`, so that a missing key is not reported as a damaged value.
    const key = await this.#requireKey();
    // The mark takes bytes 0 to 2, the nonce 3 to 14, the tag 15 to 30; the cipher text starts at
    // 31.
    const tagStart = FORMAT.length + NONCE_BYTES;
    try {
      if (!bytes.subarray(0, FORMAT.length).equals(FORMAT)) throw new Failure(UNEXPLAINED, 'unknown format');
      const nonce = bytes.subarray(FORMAT.length, tagStart);
      const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(tagStart, tagStart + TAG_BYTES));
      // `final` throws when the tag does not match, so altered text is not returned.
      return Buffer.concat([decipher.update(bytes.subarray(tagStart + TAG_BYTES)), decipher.final()]).toString('utf8');
    } catch (cause) {
      throw new Failure(
        agentCodeMessages.TARROWIND_PROTECTED_STORAGE_UNREADABLE,
        'A protected value is damaged or was stored under another keyring.',
        { cause },
      );
    }
  }

  async #requireKey(): Promise<Buffer> {
    const key = await this.#key.find();
    if (key) return key;
    throw new Failure(
      agentCodeMessages.TARROWIND_PROTECTED_STORAGE_UNAVAILABLE,
      "The system's keyring is unavailable. Start or unlock it and try again.",
    );
  }
}
