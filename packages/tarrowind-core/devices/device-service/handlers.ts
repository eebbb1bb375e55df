/*
 * Turns raw request bodies about devices into typed calls on a device session, the key offers or
 * the workflow roles. Each entry is built by one of two wrappers: inSession parses the body, opens
 * the session of the request's folder, runs the work and checks the session once more before the
 * reply leaves, while ofRoles parses and hands straight over to the role manager. The entry's name
 * picks its schema in deviceTable, so parsing and types follow the same table. Parts that may be
 * undefined are asked for only when an entry runs, so the returned object has the same entries
 * with or without them.
 */
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { toDeviceRefusal } from '@tarrowind/shared/agent/device-refusal.ts';
import type { Exchange, Given, Taken } from '@tarrowind/shared/agent/exchange.ts';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { int, open } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { recordOf } from '../relay/registry.ts';
import { type DeviceOperation, type DeviceTable, deviceTable } from '../requests/table.ts';
import { pairingFingerprint } from '../sealed/identity.ts';
import { type DeviceSession, type DeviceSessions, notCompleted } from './device-session.ts';
import type { KeyOffers } from './key-offers.ts';
import { listDevices } from './peers.ts';
import type { RelayTick } from './relay-tick.ts';
import type { RememberedRoots } from './remembered-roots.ts';
import { remoteAccess, setRemoteAccess } from './remote-projects.ts';
import type { WorkflowRoles } from './workflow-roles.ts';

/**
 * The epoch must be there for the reply to parse, though only the id is compared.
 */
const Revoked = open({ id: z.string(), epoch: int(1) });

export interface DeviceHandlerParts {
  sessions: DeviceSessions;
  roots: RememberedRoots;
  /** None of these is there without the local agent. */
  relay: RelayTick | undefined;
  keyOffers: KeyOffers | undefined;
  roles: WorkflowRoles | undefined;
}

/** Each entry takes a request as it arrived. They are named without "nativeDevices.". */
export function deviceHandlers({ sessions, roots, relay, keyOffers, roles }: DeviceHandlerParts) {
  // Everything runs inside the async callback, so a parse failure, a failed opening and a throw
  // from the work all end in the one catch and leave as device refusals.
  const inSession =
    <Name extends DeviceOperation>(
      name: Name,
      work: (session: DeviceSession, request: Taken<DeviceTable[Name]>) => Promise<Given<DeviceTable[Name]>>,
    ) =>
    (body: unknown): Promise<Given<DeviceTable[Name]>> =>
      withRequestMemo(async () => {
        // Parsed before the session is opened, so a malformed body costs no session.
        const request = read(deviceTable[name], body);
        const session = await sessions.open(request.cwd);
        const reply = await work(session, request);
        // The work may have awaited for a while. If this rejects, the reply is dropped and the
        // caller gets a refusal, but what the work has already changed stays changed.
        await session.current();
        return reply;
      }).catch((failure) => Promise.reject(toDeviceRefusal(failure)));
  // Opens no session and sets up no request memo here, and failures reach the caller as they were
  // thrown.
  const ofRoles =
    <Name extends DeviceOperation, Reply extends Given<DeviceTable[Name]>>(
      name: Name,
      work: (manager: WorkflowRoles, request: Taken<DeviceTable[Name]>) => Promise<Reply>,
    ) =>
    async (body: unknown): Promise<Reply> => {
      const request = read(deviceTable[name], body);
      // Comes after the parse, so a malformed body is reported first. It also narrows roles for
      // the call below.
      notCompleted.need(roles);
      return work(roles, request);
    };
  // Called from within the work, so missing key offers refuse that one request and do not stop the
  // table from being built.
  const offers = () => {
    notCompleted.need(keyOffers);
    return keyOffers;
  };

  return {
    workflowChoices: ofRoles('workflowChoices', (manager, { cwd }) => manager.choices(cwd)),
    workflowPrepare: ofRoles('workflowPrepare', (manager, { cwd, ...choice }) => manager.prepare(cwd, choice)),
    workflowRecipient: ofRoles('workflowRecipient', (manager, { cwd, ...action }) => manager.recipient(cwd, action)),
    workflowApprove: ofRoles('workflowApprove', (manager, { cwd, id, actionHash }) =>
      manager.approve(cwd, id, actionHash),
    ),
    workflowChat: ofRoles('workflowChat', (manager, { cwd, ...request }) => manager.humanChat(cwd, request)),
    workflowStatus: ofRoles('workflowStatus', (manager, { cwd, approvalId }) => manager.status(cwd, approvalId)),
    workflowRetry: ofRoles('workflowRetry', (manager, { cwd, approvalId }) => manager.retry(cwd, approvalId)),
    workflowDisable: ofRoles('workflowDisable', (manager, { cwd, approvalId }) => manager.disable(cwd, approvalId)),

    remoteStatus: inSession('remoteStatus', remoteAccess),
    remoteSet: inSession('remoteSet', async (session, { enabled }) => {
      // Both are needed whichever way the switch goes. Without a relay the client is not asked at
      // all, and the check narrows relay for the finally below.
      notCompleted.need(relay && (await session.client.publicIdentity()));
      // Access can be taken back at any time.
      if (enabled) {
        // Checked before the folder is remembered, so a refused request leaves no trace in the
        // list.
        if (session.identity.captureMode === 'private') throw new AgentRefusal('NATIVE_DEVICE_PRIVATE_MODE');
        // Goes before the access is written: if the list of roots is full this throws, and access
        // is not switched on for a folder that would not be polled.
        await roots.rememberRoot(session.cwd);
      }
      return setRemoteAccess(session, enabled).finally(() => relay.pollSoon(session));
    }),

    status: inSession('status', async ({ client, sodium }) => {
      const identity = (await client.publicIdentity()) ?? null;
      const registry = await client.devices();
      // Asked in order, the token last. A device with an identity that the registry does not hold
      // gets paired false, yet still its identity and fingerprint.
      const paired = identity !== null && recordOf(registry, identity) !== undefined && (await client.hasToken());
      return { enabled: true, paired, identity, fingerprint: identity && pairingFingerprint(sodium, identity) };
    }),
    list: inSession('list', async (session) => ({ devices: await listDevices(session) })),
    pairStart: inSession('pairStart', ({ client }, { label }) => client.beginPairing(label)),
    pairConfirm: inSession('pairConfirm', async (session, { challengeId, confirmationCode }) => {
      const identity = await session.client.confirmPairing(challengeId, confirmationCode);
      // Optional here, unlike in remoteSet: pairing also works without the relay.
      relay?.pollSoon(session);
      return { paired: true, identity, fingerprint: pairingFingerprint(session.sodium, identity) };
    }),
    trust: inSession('trust', async ({ client }, { deviceId, fingerprint }) => {
      const record = (await client.devices()).find((device) => device.deviceId === deviceId);
      // An id that the registry lacks and one that it holds as revoked are refused alike.
      notCompleted.need(record && !record.revoked, 'NATIVE_DEVICE_CHANGED');
      await client.approvePeer(record, fingerprint);
      return { trusted: true };
    }),
    revoke: inSession('revoke', async ({ client, request }, { deviceId }) => {
      // The reply must name the same device before the local approval is dropped; otherwise the
      // peer stays as it was.
      notCompleted.need(notCompleted.read(Revoked, await request('DELETE', `/devices/${deviceId}`)).id === deviceId);
      await client.forgetPeer(deviceId);
      return { revoked: true };
    }),
    renew: inSession('renew', ({ client }, { requestId }) => client.renewToken(requestId)),

    keyOffer: inSession('keyOffer', async (session, { endpointId, recipientDeviceId, requestId }) => {
      await offers().offer(session, endpointId, recipientDeviceId, requestId);
      return { sent: true, requestId };
    }),
    keyOffers: inSession('keyOffers', async (session) => ({ offers: await offers().list(session) })),
    keyAccept: inSession('keyAccept', (session, { offerId, endpointId }) =>
      offers().accept(session, offerId, endpointId),
    ),
  } satisfies { [Name in DeviceOperation]: (body: unknown) => Promise<Given<DeviceTable[Name]>> };
}

/**
 * Takes only the request half of the exchange.
 */
function read<E extends Exchange>({ takes }: E, body: unknown): Taken<E> {
  return notCompleted.read<E['takes']>(takes, body);
}
