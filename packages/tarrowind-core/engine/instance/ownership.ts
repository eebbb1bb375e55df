import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { isProcessId } from '@tarrowind/shared/process-id.ts';
import { compareAppVersions } from '../release/versions.ts';
import type { OwnerLockRecord } from './lock-record.ts';
import { claimOwnerLock, type InstanceLease } from './owner-lock.ts';
import { callSocket, probeSocket, type SocketAnswer } from './socket-probe.ts';
import { recoverStaleSocket } from './stale-socket.ts';

const TAKEOVER_DEADLINE_MS = 5000;
const PAUSE_MS = 50;

/** All of a running instance's status that can be relied on, whatever its version. */
export type IncumbentStatus = Pick<DaemonStatus, 'daemon_version' | 'pid'>;

export type Ownership =
  { kind: 'proceed'; lease: InstanceLease } | { kind: 'already-running'; status: IncumbentStatus };

export interface OwnershipOptions {
  version: string;
  log: Logger;
  /** Whether an instance that keeps running is asked to show its window. */
  requestIncumbentOpen?: boolean | undefined;
}

/**
 * Decides whether this process may be the user's one instance: it yields to an equal or newer one and takes over from
 * an older one. Fails rather than start beside an instance that might be alive. After "proceed" the socket's path is
 * free to listen on.
 */
export function acquireInstanceOwnership(options: OwnershipOptions): Promise<Ownership> {
  return new Newcomer(options).acquire();
}

export function ownerLockPath(): string {
  const { VEXTAL_TARROWIND_LOCK, LOCALAPPDATA, APPDATA } = process.env;
  if (VEXTAL_TARROWIND_LOCK) return VEXTAL_TARROWIND_LOCK;
  if (process.platform !== 'win32') return `${tarrowindSocketPath()}.owner`;
  return join(LOCALAPPDATA || APPDATA || join(homedir(), 'AppData', 'Local'), 'Vextal', 'tarrowind.owner');
}

/** One start's dealings with whoever was there first. */
class Newcomer {
  readonly #options: OwnershipOptions;
  readonly #socketPath = tarrowindSocketPath();
  readonly #lockPath = ownerLockPath();
  /** On a clock that nobody sets: many a computer corrects its own just after the login that starts the app. */
  readonly #deadline = performance.now() + TAKEOVER_DEADLINE_MS;
  /** The lock token of the owner that agreed to shut down. */
  #leavingToken: string | undefined;

  constructor(options: OwnershipOptions) {
    this.#options = options;
  }

  async acquire(): Promise<Ownership> {
    if (process.platform !== 'win32') await ensureFolder(dirname(this.#socketPath));
    await ensureFolder(dirname(this.#lockPath));
    for (;;) {
      const claim = await claimOwnerLock(this.#lockPath, (owner) => this.#answers(owner));
      if (claim.kind === 'acquired') return this.#settleIn(claim.lease, claim.deadOwnerPid);
      const staying = await this.#meetLockOwner(claim.owner);
      if (staying) return { kind: 'already-running', status: staying };
      await sleep(PAUSE_MS);
    }
  }

  /**
   * Whether a lock's owner listens on the socket. One that listens but says nothing is taken for the owner. One that was
   * asked to leave closes its socket first, and may still be saving a token.
   */
  async #answers({ pid, token }: OwnerLockRecord): Promise<boolean> {
    if (token === this.#leavingToken) return true;
    const status = statusIn(await callSocket(this.#socketPath, 'status.get'));
    return status ? status.pid === pid : probeSocket(this.#socketPath);
  }

  /** The owner's status when it stays, or undefined when the lock is worth another try. */
  async #meetLockOwner(owner: OwnerLockRecord): Promise<IncumbentStatus | undefined> {
    if (owner.token === this.#leavingToken) {
      this.#failIfOverdue(`Tarrowind upgrade takeover timed out waiting for pid ${owner.pid} to release ownership`);
      return undefined;
    }
    const status = statusIn(await callSocket(this.#socketPath, 'status.get'));
    if (!status) {
      this.#failIfOverdue(
        `Tarrowind ownership is held by live pid ${owner.pid}, but it is not responding; refusing to remove its socket or start a second daemon. If pid ${owner.pid} is not Vextal Tarrowind, quit Tarrowind and delete ${this.#lockPath}`,
      );
      return undefined;
    }
    if (status.pid !== owner.pid) {
      throw new Error(
        `Tarrowind ownership pid ${owner.pid} does not match socket pid ${status.pid}; refusing takeover`,
      );
    }
    if (!this.#isNewerThan(status)) return this.#yieldTo(status);
    if (!(await this.#askToShutDown(status))) {
      throw new Error('Tarrowind upgrade takeover was not acknowledged; existing owner retained');
    }
    this.#leavingToken = owner.token;
    return undefined;
  }

  /** With the lock in hand, makes sure of the socket. The lock is given back unless this instance proceeds. */
  async #settleIn(lease: InstanceLease, deadOwnerPid: number | undefined): Promise<Ownership> {
    try {
      const staying = this.#leavingToken ? await this.#waitForSocketRelease() : await this.#meetSocketOwner();
      if (staying) {
        await lease.release();
        return { kind: 'already-running', status: staying };
      }
      await recoverStaleSocket(this.#socketPath, deadOwnerPid);
      return { kind: 'proceed', lease };
    } catch (error) {
      await lease.release().catch((failure) => {
        this.#options.log.error(
          `failed to release Tarrowind ownership after startup refusal: ${errorMessage(failure)}`,
        );
      });
      throw error;
    }
  }

  /** An instance may run without holding the lock. Its status when it stays, or undefined once nobody listens. */
  async #meetSocketOwner(): Promise<IncumbentStatus | undefined> {
    const answer = await callSocket(this.#socketPath, 'status.get');
    if (answer.kind !== 'response') {
      if (!(await probeSocket(this.#socketPath))) return undefined;
      throw new Error('A live Tarrowind socket is not responding; refusing to unlink it or start a second daemon');
    }
    const status = statusIn(answer);
    if (!status) throw new Error('Tarrowind socket returned an invalid status; refusing takeover');
    if (!this.#isNewerThan(status)) return this.#yieldTo(status);
    if (!(await this.#askToShutDown(status))) {
      throw new Error('Tarrowind upgrade takeover was not acknowledged; existing socket retained');
    }
    return this.#waitForSocketRelease();
  }

  async #waitForSocketRelease(): Promise<undefined> {
    for (;;) {
      const answer = await callSocket(this.#socketPath, 'status.get');
      if (answer.kind !== 'response' && !(await probeSocket(this.#socketPath))) return;
      this.#failIfOverdue('Tarrowind upgrade takeover timed out before the incumbent released its socket');
      await sleep(PAUSE_MS);
    }
  }

  #isNewerThan(incumbent: IncumbentStatus): boolean {
    return compareAppVersions(this.#options.version, incumbent.daemon_version) > 0;
  }

  async #yieldTo(incumbent: IncumbentStatus): Promise<IncumbentStatus> {
    const { log, requestIncumbentOpen } = this.#options;
    log.info(`another tarrowind (v${incumbent.daemon_version}, pid ${incumbent.pid}) is already running — exiting`);
    if (requestIncumbentOpen && typeof okIn(await callSocket(this.#socketPath, 'shell.open')) !== 'boolean') {
      log.debug('running Tarrowind did not acknowledge the open-window request');
    }
    return incumbent;
  }

  /** Whether it agreed. */
  async #askToShutDown({ daemon_version, pid }: IncumbentStatus): Promise<boolean> {
    this.#options.log.info(`upgrade takeover: asking incumbent v${daemon_version} (pid ${pid}) to shut down`);
    return okIn(await callSocket(this.#socketPath, 'shutdown', { reason: 'upgrade' })) === true;
  }

  #failIfOverdue(message: string): void {
    if (performance.now() >= this.#deadline) throw new Error(message);
  }
}

function statusIn(answer: SocketAnswer): IncumbentStatus | undefined {
  if (answer.kind !== 'response' || !isRecord(answer.value)) return undefined;
  const { daemon_version, pid } = answer.value;
  const valid = typeof daemon_version === 'string' && daemon_version !== '' && isProcessId(pid);
  return valid ? { daemon_version, pid } : undefined;
}

function okIn(answer: SocketAnswer): unknown {
  return answer.kind === 'response' && isRecord(answer.value) ? answer.value.ok : undefined;
}
