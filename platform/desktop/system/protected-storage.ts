import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { DesktopLog, ProtectedStorage } from '../desktop-platform.ts';
import type { BusService, SessionBus } from './session-bus.ts';

/** An encrypted value is this mark, the nonce, the authentication tag and the cipher text. */
const FORMAT = Buffer.from('tw1');
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;
const FIRST_PAUSE_MS = 60_000;

const secretService: BusService = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.DBus.Peer',
};

/** Encrypts texts with AES-256-GCM under one random key that the system's keyring holds. */
export class KeyringStorage implements ProtectedStorage {
  readonly #bus: SessionBus;
  readonly #log: DesktopLog;
  readonly #fetching = new SingleFlight<Buffer | undefined>();
  #key: Buffer | undefined;
  #refusals = 0;
  #pausedUntil = 0;

  constructor(bus: SessionBus, log: DesktopLog) {
    this.#bus = bus;
    this.#log = log;
  }

  async isAvailable(): Promise<boolean> {
    return (await this.#findKey()) !== undefined;
  }

  backend(): string {
    if (process.platform === 'darwin') return 'keychain';
    return process.platform === 'win32' ? 'credential-manager' : 'secret-service';
  }

  async encrypt(text: string): Promise<Buffer> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', await this.#requireKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([FORMAT, nonce, cipher.getAuthTag(), sealed]);
  }

  async decrypt(bytes: Buffer): Promise<string> {
    const key = await this.#requireKey();
    const tagStart = FORMAT.length + NONCE_BYTES;
    try {
      if (!bytes.subarray(0, FORMAT.length).equals(FORMAT)) throw new Error('unknown format');
      const nonce = bytes.subarray(FORMAT.length, tagStart);
      const decipher = createDecipheriv('aes-256-gcm', key, nonce, { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(tagStart, tagStart + TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(tagStart + TAG_BYTES)), decipher.final()]).toString('utf8');
    } catch (cause) {
      throw new Error('A protected value is damaged or was stored under another keyring.', { cause });
    }
  }

  async #requireKey(): Promise<Buffer> {
    const key = await this.#findKey();
    if (!key) throw new Error("The system's keyring is unavailable. Start or unlock it and try again.");
    return key;
  }

  async #findKey(): Promise<Buffer | undefined> {
    this.#key ??= await this.#fetching.run(() => this.#fetchKey());
    return this.#key;
  }

  async #fetchKey(): Promise<Buffer | undefined> {
    if (Date.now() < this.#pausedUntil) return undefined;
    try {
      // The keyring library connects synchronously: let the service start, or be found missing, without blocking.
      if (process.platform === 'linux') await this.#bus.call(secretService, 'Ping');
      return await readOrCreateKey().catch((error) => {
        // Each try at a locked keyring asks for the user's password; whoever declines is asked ever more rarely.
        this.#pausedUntil = Date.now() + FIRST_PAUSE_MS * 2 ** this.#refusals++;
        throw error;
      });
    } catch (error) {
      this.#log(`protected storage unavailable: ${errorMessage(error)}`);
      return undefined;
    }
  }
}

/** A key is made only when the keyring plainly says it has none: a new one would orphan every stored secret. */
async function readOrCreateKey(): Promise<Buffer> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to choose, the library falls back to kernel memory, which forgets the key at the next boot.
  const entry = new AsyncEntry(buildSettings.productId, 'protected-storage-key', {
    linux: { store: 'secret-service' },
  });
  let stored = await entry.getPassword();
  if (stored === null) {
    await entry.setPassword(randomBytes(KEY_BYTES).toString('base64'));
    stored = await entry.getPassword();
  }
  const key = Buffer.from(stored ?? '', 'base64');
  if (key.length !== KEY_BYTES) throw new Error("the keyring's entry holds no usable key");
  return key;
}
