import { realpath } from 'node:fs/promises';
import { checkedPath } from '../../agent/service/access/folders.ts';
import {
  assertOpenFor,
  type WorkflowAccess,
  type WorkflowDeviceSession,
} from '../../devices/device-service/workflow-session.ts';
import { type DeviceIdentity, sameDeviceIdentity } from '../../devices/sealed/identity.ts';
import { setupRefusal } from '../refusals.ts';

export type RoleSession = WorkflowDeviceSession;

/** Opens the folders' device sessions for the roles. After a sign-out or a stop, those that are open authorize nothing more. */
export class RoleSessions {
  readonly #open: (cwd: string) => Promise<WorkflowDeviceSession>;
  #generation = 0;
  #stopped = false;

  constructor(open: (cwd: string) => Promise<WorkflowDeviceSession>) {
    this.#open = open;
  }

  /** Gives the test of whether there has been neither a sign-out nor a stop since this call. */
  watch(): () => boolean {
    const generation = this.#generation;
    return () => !this.#stopped && generation === this.#generation;
  }

  invalidate(): void {
    this.#generation++;
  }

  stop(): void {
    this.#stopped = true;
  }

  async open(cwd: string, mode: WorkflowAccess = 'execute'): Promise<RoleSession> {
    const isCurrent = this.watch();
    setupRefusal.need(isCurrent());
    const session = await this.#open(await realpath(checkedPath(cwd)));
    const authorize = async (wanted: WorkflowAccess = 'execute') => {
      setupRefusal.need(isCurrent());
      const identity = await session.authorize('manage');
      setupRefusal.need(isCurrent());
      assertOpenFor(wanted, identity);
      return identity;
    };
    // Opening it has just authorized it for managing.
    setupRefusal.need(isCurrent());
    assertOpenFor(mode, session.identity);
    return { ...session, authorize };
  }
}

/** Refuses unless this very identity is still an approved peer. */
export async function assertPeer(session: Pick<RoleSession, 'peer'>, peer: DeviceIdentity): Promise<void> {
  setupRefusal.need(sameDeviceIdentity(await session.peer(peer.deviceId), peer));
}
