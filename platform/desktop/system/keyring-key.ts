import { randomBytes } from 'node:crypto';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { DesktopLog } from '../desktop-platform.ts';
import { KEY_BYTES, type StorageKey } from './protected-storage.ts';
import { type BusService, busDaemon, type SessionBus } from './session-bus.ts';

const FIRST_PAUSE_MS = 60_000;
/** After the app's start, which a login may have brought. */
const OTHER_KEYRINGS_START_WITHIN_MS = 10_000;

const secretService: BusService = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
};
const peer: BusService = { ...secretService, interface: 'org.freedesktop.DBus.Peer' };

/** The key of the protected storage, as the system's keyring holds it. */
export class KeyringKey implements StorageKey {
  readonly #bus: SessionBus;
  readonly #log: DesktopLog;
  readonly #fetching = new SingleFlight<Buffer | undefined>();
  readonly #quitting = Promise.withResolvers<undefined>();
  #key: Buffer | undefined;
  #refusals = 0;
  #pausedUntil = 0;
  #mayWakeKWallet = true;

  constructor(bus: SessionBus, log: DesktopLog) {
    this.#bus = bus;
    this.#log = log;
  }

  backend(): string {
    if (process.platform === 'darwin') return 'keychain';
    return process.platform === 'win32' ? 'credential-manager' : 'secret-service';
  }

  async find(): Promise<Buffer | undefined> {
    this.#key ??= await Promise.race([this.#fetching.run(() => this.#fetchKey()), this.#quitting.promise]);
    return this.#key;
  }

  stopAsking(): void {
    this.#mayWakeKWallet = false;
    this.#quitting.resolve(undefined);
  }

  async #fetchKey(): Promise<Buffer | undefined> {
    if (performance.now() < this.#pausedUntil) return undefined;
    try {
      if (process.platform === 'linux') await this.#startService();
      return await readOrCreateKey(this.#bus).catch((error) => {
        // Each try at a locked keyring asks for the user's password; whoever declines is asked ever more rarely.
        this.#pausedUntil = performance.now() + FIRST_PAUSE_MS * 2 ** this.#refusals++;
        throw error;
      });
    } catch (error) {
      this.#log(`protected storage unavailable: ${errorMessage(error)}`);
      return undefined;
    }
  }

  /** The keyring library connects synchronously: lets the service start, or be found missing, without blocking. */
  async #startService(): Promise<void> {
    const ping = () => this.#bus.call(peer, 'Ping');
    await ping().catch(async (error) => {
      const { KDE_SESSION_VERSION: version = '' } = process.env;
      if (!this.#mayWakeKWallet || !/^\d+$/.test(version)) throw error;
      await this.#wakeKWallet(version);
      await ping();
    });
  }

  /** KWallet offers the Secret Service only while it runs, and only its own name starts it. */
  async #wakeKWallet(version: string): Promise<void> {
    const { destination } = secretService;
    const isOffered = () => this.#bus.call(busDaemon, 'NameHasOwner', 's', destination);
    const { promise: offered, resolve } = Promise.withResolvers<void>();
    await this.#bus.listen(busDaemon, { member: 'NameOwnerChanged', subject: destination }, () => resolve());
    if (await isOffered()) return;
    // Another keyring may still be on its way, and would never get the service's name from KWallet.
    const patience = OTHER_KEYRINGS_START_WITHIN_MS - performance.now();
    await waitAtMost(patience, Promise.race([offered, this.#quitting.promise]));
    if (!this.#mayWakeKWallet || (await isOffered())) return;
    // Once is enough: one that is switched off ends as soon as it has started.
    this.#mayWakeKWallet = false;
    const name = `kwalletd${version}`;
    const kwallet = { destination: `org.kde.${name}`, path: `/modules/${name}`, interface: 'org.kde.KWallet' };
    // It answers once it offers the service.
    await this.#bus.call(kwallet, 'isEnabled').catch(() => {});
  }
}

/**
 * A key is made only when the keyring plainly says it has none: a new one would orphan every stored secret. An empty
 * entry, which a keyring that was killed while it wrote leaves behind, is none.
 */
async function readOrCreateKey(bus: SessionBus): Promise<Buffer> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to choose, the library falls back to kernel memory, which forgets the key at the next boot.
  const entry = new AsyncEntry(buildSettings.productId, 'protected-storage-key', {
    linux: { store: 'secret-service' },
  });
  let stored = await entry.getPassword();
  if (!stored) {
    if (process.platform === 'linux') await offerKeyring(bus);
    await entry.setPassword(randomBytes(KEY_BYTES).toString('base64'));
    stored = await entry.getPassword();
  }
  const key = Buffer.from(stored ?? '', 'base64');
  if (key.length !== KEY_BYTES) throw new Failure(UNEXPLAINED, "the keyring's entry holds no usable key");
  return key;
}

/** Where nobody has made a keyring yet, the system asks for the password of a new one. Storing fails if none is made. */
async function offerKeyring(bus: SessionBus): Promise<void> {
  if ((await bus.call(secretService, 'ReadAlias', 's', 'default')) !== '/') return;
  const properties = { 'org.freedesktop.Secret.Collection.Label': 'Default keyring' };
  const body = [properties, 'default'];
  const [, path] = await bus.call<[string, string]>(secretService, 'CreateCollection', 'a{sv}s', ...body);
  // Made without a question.
  if (path === '/') return;
  const prompt = { ...secretService, path, interface: 'org.freedesktop.Secret.Prompt' };
  const { promise: over, resolve } = Promise.withResolvers<void>();
  await bus.listen(prompt, { member: 'Completed' }, () => resolve());
  // A keyring that ends while it asks sends no answer.
  await bus.listen(busDaemon, { member: 'NameOwnerChanged', subject: secretService.destination }, () => resolve());
  await bus.call(prompt, 'Prompt', 's', '');
  await over;
}
