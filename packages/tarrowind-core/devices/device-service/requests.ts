/*
 * Answers the named device requests, from pairing and trust to remote access, key offers and
 * workflow roles. Entries that work on a session state their schema beside their code; inSession
 * parses with it, opens the folder's session, runs the work and confirms the session before
 * replying. Entries for workflow roles have only their folder checked here and pass the other
 * members on as unknown values. The relay, key offers and roles may be undefined, and an entry
 * that depends on one refuses when it is called.
 */
import { toDeviceError } from '@tarrowind/shared/agent/device-errors.ts';
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { plainText, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import { withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { closed, int, open, passing, Sha256Hex } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { recordOf } from '../relay/registry.ts';
import { pairingFingerprint } from '../sealed/identity.ts';
import { type DeviceSession, type DeviceSessions, notCompleted } from './device-session.ts';
import type { KeyOffers } from './key-offers.ts';
import { listDevices } from './peers.ts';
import type { RelayTick } from './relay-tick.ts';
import type { RememberedRoots } from './remembered-roots.ts';
import { remoteAccess, setRemoteAccess } from './remote-projects.ts';
import type { DeviceOperation } from './request-names.ts';
import type { WorkflowRoles } from './workflow-roles.ts';

const InFolder = open({ cwd: z.string() });
/**
 * Only the id is used afterwards, but a reply without an epoch does not parse.
 */
const Revoked = open({ id: z.string(), epoch: int(1) });

export interface DeviceRequestParts {
  sessions: DeviceSessions;
  roots: RememberedRoots;
  /** None of these is there without the local agent. */
  relay: RelayTick | undefined;
  keyOffers: KeyOffers | undefined;
  roles: WorkflowRoles | undefined;
}

/** Each entry takes a request as it arrived. They are named without "nativeDevices.". */
export function deviceRequests({ sessions, roots, relay, keyOffers, roles }: DeviceRequestParts) {
  // The schema must yield a cwd, since that is what the session is opened with. Parsing, opening
  // and work share one request memo, and a failure in any of them is turned into a device error.
  const inSession =
    <Request extends z.ZodType<{ cwd: string }>, Reply>(
      record: Request,
      work: (session: DeviceSession, request: z.output<Request>) => Promise<Reply>,
    ) =>
    (body: unknown): Promise<Reply> =>
      withRequestMemo(async () => {
        // A body that does not fit its schema ends here, before any session exists.
        const request = notCompleted.read(record, body);
        const session = await sessions.open(request.cwd);
        const reply = await work(session, request);
        // Guards the reply, not the effects: if the session no longer holds, the caller gets an
        // error although the work has been done.
        await session.current();
        return reply;
      }).catch((failure) => Promise.reject(toDeviceError(failure)));
  // The manager receives the folder apart from the rest, whose values are still unknown in type.
  // No session is opened and no error is converted at this level.
  const ofRoles =
    <Reply>(work: (manager: WorkflowRoles, cwd: string, members: Record<string, unknown>) => Promise<Reply>) =>
    async (body: unknown): Promise<Reply> => {
      // Members besides cwd must survive the parse, because they are what the manager works on.
      const { cwd, ...members } = notCompleted.read(passing(InFolder.shape), body);
      notCompleted.need(roles);
      return work(roles, cwd, members);
    };
  // Evaluated at each call and not when the entries are built. Its throw falls inside inSession's
  // callback, so it becomes a device error like the others.
  const offers = () => {
    notCompleted.need(keyOffers);
    return keyOffers;
  };

  return {
    workflowChoices: ofRoles((manager, cwd) => manager.choices(cwd)),
    workflowPrepare: ofRoles((manager, cwd, choice) => manager.prepare(cwd, choice)),
    workflowRecipient: ofRoles((manager, cwd, action) => manager.recipient(cwd, action)),
    workflowApprove: ofRoles((manager, cwd, { id, actionHash }) => manager.approve(cwd, id, actionHash)),
    workflowChat: ofRoles((manager, cwd, request) => manager.humanChat(cwd, request)),
    workflowStatus: ofRoles((manager, cwd, { approvalId }) => manager.status(cwd, approvalId)),
    workflowRetry: ofRoles((manager, cwd, { approvalId }) => manager.retry(cwd, approvalId)),
    workflowDisable: ofRoles((manager, cwd, { approvalId }) => manager.disable(cwd, approvalId)),

    remoteStatus: inSession(InFolder, remoteAccess),
    remoteSet: inSession(closed({ ...InFolder.shape, enabled: z.boolean() }), async (session, { enabled }) => {
      // The relay is tested first, so without one no identity is fetched. Turning access off
      // passes through here as well.
      notCompleted.need(relay && (await session.client.publicIdentity()));
      // Access can be taken back at any time.
      if (enabled) {
        // Stands before both writes below: in private mode neither the list of roots nor the
        // access changes.
        if (session.identity.captureMode === 'private')
          throw codedError('NATIVE_DEVICE_PRIVATE_MODE', 'Private mode is on');
        // If no room is left in the list this throws and access stays as it was. In the other
        // order, a folder could have access without being among those polled.
        await roots.rememberRoot(session.cwd);
      }
      // Runs after a failure too. It drops the kept session and the pauses of folder and account,
      // so the next tick polls afresh.
      return setRemoteAccess(session, enabled).finally(() => relay.pollSoon(session));
    }),

    status: inSession(InFolder, async ({ client, sodium }) => {
      // Null and not undefined, so that the reply carries the member, and the fingerprint below
      // becomes null with it.
      const identity = (await client.publicIdentity()) ?? null;
      const registry = await client.devices();
      // Having an identity is not enough: the registry must hold it and a token must be there. The
      // token is looked for only when the first two hold.
      const paired = identity !== null && recordOf(registry, identity) !== undefined && (await client.hasToken());
      return { enabled: true, paired, identity, fingerprint: identity && pairingFingerprint(sodium, identity) };
    }),
    list: inSession(InFolder, async (session) => ({ devices: await listDevices(session) })),
    pairStart: inSession(InFolder.extend({ label: plainText(80) }), ({ client }, { label }) =>
      client.beginPairing(label.trim()),
    ),
    pairConfirm: inSession(
      InFolder.extend({ challengeId: StrictUuid, confirmationCode: z.string().regex(/^\d{8}$/) }),
      async (session, request) => {
        // The code is kept as a string of exactly eight digits, so 01234567 does not lose its
        // leading zero.
        const identity = await session.client.confirmPairing(request.challengeId, request.confirmationCode);
        // Lets a paired device be polled at the next tick without waiting out an earlier pause;
        // without a relay, nothing is done.
        relay?.pollSoon(session);
        return { paired: true, identity, fingerprint: pairingFingerprint(session.sodium, identity) };
      },
    ),
    trust: inSession(
      InFolder.extend({ deviceId: StrictUuid, fingerprint: z.string() }),
      async ({ client }, { deviceId, fingerprint }) => {
        const record = (await client.devices()).find((device) => device.deviceId === deviceId);
        notCompleted.need(record && !record.revoked);
        // The record comes from the registry and the fingerprint from the request, so the client
        // has both sides to work with.
        await client.approvePeer(record, fingerprint);
        return { trusted: true };
      },
    ),
    revoke: inSession(InFolder.extend({ deviceId: StrictUuid }), async ({ client, request }, { deviceId }) => {
      // A failed request or a reply about another id throws here, and the local approval is then
      // left in place.
      notCompleted.need(notCompleted.read(Revoked, await request('DELETE', `/devices/${deviceId}`)).id === deviceId);
      await client.forgetPeer(deviceId);
      return { revoked: true };
    }),
    renew: inSession(InFolder.extend({ requestId: StrictUuid.optional() }), ({ client }, { requestId }) =>
      client.renewToken(requestId),
    ),

    keyOffer: inSession(
      InFolder.extend({ endpointId: StrictUuid, recipientDeviceId: StrictUuid, requestId: StrictUuid }),
      async (session, request) => {
        // Awaited before the reply, so sent is true only when the offer went through. The request
        // id is handed back because repeating it sends the same envelope.
        await offers().offer(session, request.endpointId, request.recipientDeviceId, request.requestId);
        return { sent: true, requestId: request.requestId };
      },
    ),
    keyOffers: inSession(InFolder, async (session) => ({ offers: await offers().list(session) })),
    keyAccept: inSession(
      InFolder.extend({ offerId: Sha256Hex, endpointId: StrictUuid }),
      (session, { offerId, endpointId }) => offers().accept(session, offerId, endpointId),
    ),
  } satisfies Record<DeviceOperation, (body: unknown) => Promise<unknown>>;
}
