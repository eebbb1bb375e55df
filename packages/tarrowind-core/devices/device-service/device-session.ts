import { randomUUID } from 'node:crypto';
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { DeviceFailure } from '@tarrowind/shared/agent/device-refusal.ts';
import { memoized } from '@tarrowind/shared/agent/request-memo.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import type { DeviceCode } from '@tarrowind/shared/failures/host-code-messages.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { clockLagMs } from '@tarrowind/shared/network/service-clock.ts';
import { between, type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { Folders, isItsOwnRealPath } from '../../agent/service/access/folders.ts';
import type { FolderIdentity, IdentifyFolder } from '../../engine/identity/folder-identity.ts';
import { DeviceClient } from '../relay/device-client.ts';
import type { DeviceRequest } from '../relay/own-device.ts';
import type { Persistence } from '../sealed/crypto-context.ts';
import { loadSodium, type SodiumPrimitives } from '../sealed/sodium.ts';

const PROFILE = 'device-profile';
const DEVICE_PATH = /^\/(?:(?:devices|pairing)(?:\/|$)|relay(?:\?|$))/;

export const notCompleted: Refusal<DeviceCode> = refusal(
  (code) => new DeviceFailure('Encrypted device request could not be completed', code),
);

/** A folder's way to its account's devices. Every step of it checks that the sign-in and the folder are still the same. */
export interface DeviceSession {
  /** A real path. */
  cwd: string;
  identity: FolderIdentity;
  /** This computer's id in that account, for that user. */
  deviceId: string;
  client: DeviceClient;
  sodium: SodiumPrimitives;
  store: Persistence;
  vault: Pick<SecretVault, 'get' | 'set'>;
  request: DeviceRequest;
  /** Asks no server. */
  current(): Promise<FolderIdentity>;
}

export interface SessionSources {
  log: Logger;
  directory: string;
  vault: SecretVault | undefined;
  identity: IdentifyFolder;
  now(): number;
}

/** Opens device sessions until it is stopped; then those that are open end too. */
export class DeviceSessions {
  readonly #sources: SessionSources;
  readonly #folders: Folders;
  #stopped = false;

  constructor(sources: SessionSources) {
    this.#sources = sources;
    this.#folders = new Folders(sources.directory, sources.vault, sources.identity);
  }

  get stopped(): boolean {
    return this.#stopped;
  }

  stop(): void {
    this.#stopped = true;
  }

  /** A folder's identity as the service sees it now, its capture mode too. */
  async project(path: unknown): Promise<{ cwd: string; identity: FolderIdentity }> {
    const open = () =>
      this.#folders.open(path).catch((failure) => {
        const isGone = sentenceOf(failure) === projectFailures.folderGone;
        throw isGone ? new AgentRefusal('NATIVE_DEVICE_PROJECT_CHANGED', undefined, { cause: failure }) : failure;
      });
    const { cwd, identity } = await between(() => notCompleted.need(!this.#stopped))(open);
    return { cwd, identity };
  }

  async open(path: unknown): Promise<DeviceSession> {
    const { log, now } = this.#sources;
    const { cwd, identity } = await this.project(path);
    const { accountId, subject } = identity;
    const assertUnchanged = oncePerTurn(async () => {
      await identity.assertDeviceSession();
      if (!(await isItsOwnRealPath(cwd))) throw new AgentRefusal('NATIVE_DEVICE_PROJECT_CHANGED');
    });
    const current = async () => {
      await assertUnchanged();
      notCompleted.need(!this.#stopped);
      return identity;
    };
    const guarded = between(current);
    const [bare, secrets] = [this.#folders.store(identity), this.#folders.vault()];
    const store: Persistence = {
      read: (key) => guarded(() => bare.read(key)),
      write: (key, value) => guarded(() => bare.write(key, value)),
      exclusive: (section, work) => bare.exclusive(section, () => guarded(work)),
    };
    const vault: DeviceSession['vault'] = {
      get: (name) => guarded(() => secrets.get(name)),
      set: (name, value) => guarded(() => secrets.set(name, value)),
    };

    const [deviceId, sodium] = await Promise.all([deviceIdIn(store), loadSodium()]);
    const request: DeviceRequest = (method, path, body, deviceToken) =>
      guarded(() => {
        notCompleted.need(DEVICE_PATH.test(path));
        const ask = () => identity.request(`/agent/native${path}`, body, method, deviceToken);
        return method === 'GET' && path === '/devices'
          ? memoized(JSON.stringify(['native-devices', accountId, subject, deviceId]), ask)
          : ask();
      });
    const name = `native-device:${sha256Hex(accountKeyOf(identity))}:${deviceId}`;
    const client = new DeviceClient({
      accountId,
      deviceId,
      sodium,
      store,
      vault,
      request,
      now,
      identityKey: `${name}:identity`,
      tokenKey: `${name}:token`,
      onPassedOver: (count) =>
        log.warn(
          `devices: passed over ${count} relay message(s) that were replayed, expired, altered or from an unapproved device${clockNote()}`,
        ),
    });
    return { cwd, identity, deviceId, client, sodium, store, vault, request, current };
  }
}

/** By a clock that is minutes off, what a peer has just sent has expired, or is yet to come. */
function clockNote(): string {
  const minutes = Math.round(clockLagMs() / 60_000);
  return minutes === 0 ? '' : `; this computer's clock is ${Math.abs(minutes)} min ${minutes > 0 ? 'slow' : 'fast'}`;
}

/** A computer is one device for each account and user. */
export function accountKeyOf({ accountId, subject }: FolderIdentity): string {
  return `${accountId}:${subject}`;
}

/** The check after one step also serves as the one before the next, which follows at once: it reads several files. */
function oncePerTurn(check: () => Promise<void>): () => Promise<void> {
  let hasJustPassed = false;
  return async () => {
    if (hasJustPassed) return;
    await check();
    hasJustPassed = true;
    // Runs when the promises that are ready now have gone on, before anything else can happen.
    process.nextTick(() => {
      hasJustPassed = false;
    });
  };
}

function deviceIdIn(store: Persistence): Promise<string> {
  return store.exclusive(PROFILE, async () => {
    const stored = await store.read<{ deviceId: string }>(PROFILE);
    const profile = stored ?? { deviceId: randomUUID() };
    notCompleted.need(isUuid(profile.deviceId));
    if (!stored) await store.write(PROFILE, profile);
    return profile.deviceId;
  });
}
