/** What a workflow role gets of a folder's device session. */

import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { memoized } from '@tarrowind/shared/agent/request-memo.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { isSameOwner, ownerOf } from '../../agent/service/run/run.ts';
import type { FolderIdentity } from '../../engine/identity/folder-identity.ts';
import { SHORT_LIFE_MS } from '../relay/send.ts';
import type { DeviceCryptoContext } from '../sealed/crypto-context.ts';
import type { RelayMessage } from '../sealed/envelope.ts';
import { type DeviceIdentity, publicDeviceIdentity, sameDeviceIdentity } from '../sealed/identity.ts';
import { type DeviceSession, type DeviceSessions, notCompleted } from './device-session.ts';
import { approvedPeer, approvedPeers } from './peers.ts';

/** Managing a role also works in Read-only and Private mode; executing does not. */
export type WorkflowAccess = 'execute' | 'manage';

export function assertOpenFor(access: WorkflowAccess, { captureMode }: FolderIdentity): void {
  if (access === 'execute' && captureMode !== 'normal') throw new AgentRefusal('NATIVE_DEVICE_PRIVATE_MODE');
}

/** What a status may look at. Each answer is checked again when the status is done. */
export interface StatusObserver {
  /** Refuses unless a stage could be executed now. */
  authorize(): Promise<void>;
  peer(deviceId: string): Promise<DeviceIdentity>;
  credentialAvailable(vaultKey: string): Promise<boolean>;
}

export interface WorkflowDeviceSession {
  cwd: string;
  identity: FolderIdentity;
  /** Its registry knows only this device and the approved peers. */
  crypto: Omit<DeviceCryptoContext, 'authorize'>;
  vault: Pick<SecretVault, 'get' | 'set'>;
  /** Asks the service anew, and gives the fresh identity. "execute" unless told otherwise. */
  authorize(mode?: WorkflowAccess): Promise<FolderIdentity>;
  /** Refuses unless that device is an approved peer. */
  peer(deviceId: string): Promise<DeviceIdentity>;
  sendMessage(peer: DeviceIdentity, runId: string, messageId: string, payload: unknown): Promise<void>;
  /** Gives the status only if nothing that it looked at changed while it was made. */
  observeStatus<Status>(make: (observer: StatusObserver) => Promise<Status>): Promise<Status>;
}

export interface WorkflowSessionSources {
  sessions: DeviceSessions;
  now(): number;
  /** Hands a message of this device to one of its own roles. False when none takes it. */
  receiveChat(message: RelayMessage): Promise<boolean>;
}

export async function openWorkflowSession(
  { sessions, now, receiveChat }: WorkflowSessionSources,
  path: string,
): Promise<WorkflowDeviceSession> {
  const session = await sessions.open(path);
  const { cwd, client, sodium, store } = session;
  const host = await client.hostIdentity();
  // A stage asks around each of its steps, and ten roles of a folder all ask the same.
  const asked = JSON.stringify([cwd, ownerOf(session.identity), publicDeviceIdentity(host)]);
  const confirm = async () => {
    const [{ identity }, device] = await Promise.all([sessions.project(cwd), client.hostIdentity()]);
    notCompleted.need(isSameOwner(identity, session.identity) && sameDeviceIdentity(device, host));
    return identity;
  };
  const authorize = async (mode: WorkflowAccess = 'execute') => {
    await session.current();
    const identity = await memoized(`workflow-session:${asked}`, confirm);
    assertOpenFor(mode, identity);
    return identity;
  };
  const peers = () => memoized(`workflow-peers:${asked}`, () => approvedPeers(session));
  const managing = between(() => authorize('manage'));
  const resolve = async (accountId: string, deviceId: string) => {
    await authorize();
    const known = [publicDeviceIdentity(host), ...(await peers())];
    const device = known.find((other) => other.accountId === accountId && other.deviceId === deviceId);
    return device && { ...device, revoked: false };
  };

  return {
    cwd,
    identity: await authorize('manage'),
    crypto: { identity: host, sodium, persistence: store, registry: { resolve }, now: serviceNow },
    vault: {
      get: (name) => managing(() => session.vault.get(name)),
      set: (name, value) => managing(() => session.vault.set(name, value)),
    },
    authorize,
    async peer(deviceId) {
      const peer = (await peers()).find((approved) => approved.deviceId === deviceId);
      notCompleted.need(peer, 'NATIVE_DEVICE_CHANGED');
      return peer;
    },
    async sendMessage(peer, runId, messageId, payload) {
      await authorize();
      if (!sameDeviceIdentity(peer, host))
        return client.send(await approvedPeer(session, peer.deviceId, peer), runId, messageId, payload, SHORT_LIFE_MS);
      const message = {
        id: messageId,
        sender: publicDeviceIdentity(host),
        runId,
        messageId,
        expiresAt: now() + SHORT_LIFE_MS,
        payload: structuredClone(payload),
      };
      if (!(await receiveChat(message))) throw new Failure(UNEXPLAINED, 'The recipient task is no longer available.');
    },
    observeStatus: (make) => observeStatus(session, () => authorize('manage'), make),
  };
}

async function observeStatus<Status>(
  session: DeviceSession,
  manage: () => Promise<FolderIdentity>,
  make: (observer: StatusObserver) => Promise<Status>,
): Promise<Status> {
  const identity = await manage();
  const approved = await approvedPeers(session);
  const [usedPeers, credentials] = [new Set<DeviceIdentity>(), new Map<string, boolean>()];
  const isKept = async (name: string) => Boolean(await session.vault.get(name));

  const status = await make({
    async authorize() {
      await session.current();
      assertOpenFor('execute', identity);
    },
    async peer(deviceId) {
      const peer = approved.find((other) => other.deviceId === deviceId);
      notCompleted.need(peer, 'NATIVE_DEVICE_CHANGED');
      usedPeers.add(peer);
      return peer;
    },
    async credentialAvailable(name) {
      if (!credentials.has(name)) credentials.set(name, await isKept(name));
      return credentials.get(name) === true;
    },
  });

  notCompleted.need((await manage()).captureMode === identity.captureMode);
  for (const peer of usedPeers) await approvedPeer(session, peer.deviceId, peer);
  for (const [name, wasKept] of credentials) notCompleted.need((await isKept(name)) === wasKept);
  await session.current();
  return status;
}
