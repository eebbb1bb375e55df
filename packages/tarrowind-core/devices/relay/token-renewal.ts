/** Keeps the device token, which lives an hour, fresh. An interrupted renewal goes on from its record. */
import { randomUUID } from 'node:crypto';
import { open } from '@tarrowind/shared/contracts/fields.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { z } from 'zod';
import { type DeviceIdentity, type OwnIdentity, publicDeviceIdentity, sameDeviceIdentity } from '../sealed/identity.ts';
import { assertStill, Bytes32, type OwnDevice, ownIdentity, readVaultJson, refused, stateId } from './own-device.ts';
import { CHALLENGE_LIFE_MS, openRenewalChallenge, type RenewalChallenge, TOKEN_LIFE_MS } from './renewal-challenge.ts';

/**
 * How long before its expiry a token is renewed under `maintain`: one minute.
 */
const RENEW_BEFORE_MS = 60_000;

const Started = open({ challenge: z.unknown() });
/**
 * `requestId` and `tokenExpiresAt` let `confirm` see whether these secrets belong to the challenge
 * in the record.
 */
const Secrets = open({ requestId: z.string(), proof: Bytes32, deviceToken: Bytes32, tokenExpiresAt: z.number() });
const Confirmed = open({
  device_id: z.string(),
  epoch: z.number(),
  confirmed: z.literal(true),
  token_expires_at: z.string(),
});

/**
 * How far a renewal has come shows in the optional members: neither means the service's challenge
 * is not here yet, `challenge` alone that it awaits confirmation, and `confirmed` that the token
 * is in use. The opened proof and token are kept in the vault, not here.
 */
interface RenewalRecord {
  requestId: string;
  identity: DeviceIdentity;
  startedAt: number;
  challenge?: RenewalChallenge;
  confirmed?: true;
}

/**
 * Describes the new token without containing it; the token itself goes to the vault.
 */
export interface RenewedToken {
  deviceId: string;
  epoch: number;
  tokenExpiresAt: string;
}

/** With `maintain`, a token that is good for another minute is left alone. A request id makes a repeat harmless. */
export function refreshToken(
  device: OwnDevice,
  { requestId, maintain }: { requestId?: unknown; maintain?: boolean },
): Promise<RenewedToken> {
  // The same section as pairing's, so the two don't change identity and token at once.
  return device.store.exclusive(stateId(device), async () => {
    refused.need(requestId === undefined || isUuid(requestId));
    const identity = await ownIdentity(device);
    const stored = await device.store.read<RenewalRecord>(recordKey(device));
    // One from before the device was paired again has nothing to say about this token.
    const earlier = stored && sameDeviceIdentity(stored.identity, identity) ? stored : undefined;
    if (earlier?.confirmed && earlier.challenge) {
      // With 45 seconds left, `maintain` renews, while a repeat of the earlier request id still
      // gets the earlier answer.
      const isGood = tokenExpiry(earlier.challenge) - serviceNow() > (maintain ? RENEW_BEFORE_MS : 0);
      if (isGood && (maintain || requestId === earlier.requestId)) return answerOf(earlier.challenge);
    }

    // A caller without an id takes over an attempt under way.
    const attempt = earlier && isUnderWay(earlier) ? earlier : await begin(device, identity, requestId ?? randomUUID());
    // A caller with another id than the attempt's is refused until that attempt is confirmed or
    // has ended.
    refused.need(attempt.requestId === (requestId ?? attempt.requestId));
    // An interrupted attempt that already has its challenge goes straight to confirming it.
    const challenge = attempt.challenge ?? (await fetchChallenge(device, identity, attempt));
    const deviceToken = await confirm(device, challenge);
    // Must come before the token is stored, or a token issued for the former identity could
    // replace the present one's.
    await assertStill(device, identity);
    await device.vault.set(device.tokenKey, deviceToken);
    // Written after the token is in the vault. If the run stops before this, the next one confirms
    // the same challenge with the same proof, as long as it has not expired.
    await device.store.write(recordKey(device), { ...attempt, challenge, confirmed: true });
    return answerOf(challenge);
  });
}

/** A challenge that has ended can't be answered any more, however often it is tried. */
function isUnderWay({ confirmed, challenge, startedAt }: RenewalRecord): boolean {
  if (confirmed) return false;
  if (challenge) return serviceNow() < challenge.expiresAt;
  // It may lie hours ahead: this clock was wrong, and the service had not answered yet.
  return Math.abs(serviceNow() - startedAt) < CHALLENGE_LIFE_MS;
}

/**
 * The id is stored before it is sent, so a retry after a lost answer asks with the same one.
 */
async function begin(device: OwnDevice, identity: OwnIdentity, requestId: string): Promise<RenewalRecord> {
  const attempt = { requestId, identity: publicDeviceIdentity(identity), startedAt: serviceNow() };
  await device.store.write(recordKey(device), attempt);
  return attempt;
}

async function fetchChallenge(
  device: OwnDevice,
  identity: OwnIdentity,
  attempt: RenewalRecord,
): Promise<RenewalChallenge> {
  const { requestId } = attempt;
  const reply = await device.request('POST', renewalPath(device), { request_id: requestId, epoch: identity.epoch });
  const { challenge, ...secrets } = openRenewalChallenge(
    device,
    identity,
    requestId,
    refused.read(Started, reply).challenge,
  );
  // The secrets go first, so a challenge in the record has its proof in the vault. If the run
  // stops between the two writes, the next call asks for the challenge again under the same
  // request id.
  await device.vault.set(`${device.tokenKey}:renewal`, JSON.stringify({ requestId, ...secrets }));
  await device.store.write(recordKey(device), { ...attempt, challenge });
  return challenge;
}

/** Gives the new token, which counts from now on. */
async function confirm(device: OwnDevice, challenge: RenewalChallenge): Promise<string> {
  const { requestId, challengeId, deviceId, epoch } = challenge;
  const { proof, deviceToken, ...of } = refused.read(
    Secrets,
    await readVaultJson(device, `${device.tokenKey}:renewal`),
  );
  // The vault has one place for these secrets, so they could be from another request; a mismatch
  // stops here, before anything is posted.
  refused.need(of.requestId === requestId && of.tokenExpiresAt === tokenExpiry(challenge));
  const body = { request_id: requestId, challenge_id: challengeId, epoch, proof };
  // No device token goes with this request: the proof takes its place, so a device whose token has
  // run out can still renew.
  const reply = refused.read(Confirmed, await device.request('POST', `${renewalPath(device)}/confirm`, body));
  // The service must confirm the very device, epoch and expiry that were sealed, or the new token
  // is not taken into use.
  refused.need(
    reply.device_id === deviceId && reply.epoch === epoch && Date.parse(reply.token_expires_at) === of.tokenExpiresAt,
  );
  return deviceToken;
}

function answerOf(challenge: RenewalChallenge): RenewedToken {
  return {
    deviceId: challenge.deviceId,
    epoch: challenge.epoch,
    tokenExpiresAt: new Date(tokenExpiry(challenge)).toISOString(),
  };
}

/**
 * Derived from the issue time, so repeated answers name the same moment: 1,000,000 gives
 * 4,600,000.
 */
function tokenExpiry({ issuedAt }: RenewalChallenge): number {
  return issuedAt + TOKEN_LIFE_MS;
}

function recordKey(device: OwnDevice): string {
  return `${stateId(device)}:renewal`;
}

function renewalPath({ deviceId }: OwnDevice): string {
  return `/devices/${encodeURIComponent(deviceId)}/renewal`;
}
