/** The service seals a new device token to this device's key: who can open it has proved to be the device. */

import { StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import { closed, int, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { type Refusal, refusal } from '@tarrowind/shared/refusal.ts';
import { z } from 'zod';
import { CLOCK_SKEW_MS } from '../sealed/envelope.ts';
import { type OwnIdentity, sameDeviceIdentity } from '../sealed/identity.ts';
import { openJson } from '../sealed/sodium.ts';
import { Bytes32, type OwnDevice } from './own-device.ts';

/**
 * The longest span from issue to expiry that is accepted. Token renewal also uses it to decide how
 * long an attempt without a challenge stays under way.
 */
export const CHALLENGE_LIFE_MS = 300_000;
/**
 * Counted from the challenge's `issuedAt`, not from the moment the token is confirmed.
 */
export const TOKEN_LIFE_MS = 3_600_000;

const rejected: Refusal = refusal(() => new Error('Device renewal challenge rejected.'));

/** The order of the members is part of the format. */
const Header = open({
  version: z.literal(1),
  purpose: z.literal('vextal-device-renewal'),
  accountId: StrictUuid,
  ownerId: StrictUuid,
  deviceId: StrictUuid,
  epoch: int(1),
  publicKey: z.string(),
  requestId: StrictUuid,
  challengeId: StrictUuid,
  issuedAt: int(0),
  expiresAt: int(0),
  serverPublicKey: z.string(),
});
/**
 * The header travels in the clear beside the sealed part, and strictness refuses members that are
 * not named here.
 */
const RenewalChallenge = Header.extend({ nonce: z.string(), ciphertext: text(1, 4096) }).strict();
export type RenewalChallenge = z.output<typeof RenewalChallenge>;

const Content = closed({ header: z.unknown(), tokenExpiresAt: z.int(), proof: Bytes32, deviceToken: Bytes32 });

export interface OpenedChallenge {
  challenge: RenewalChallenge;
  proof: string;
  deviceToken: string;
  tokenExpiresAt: number;
}

export function openRenewalChallenge(
  { sodium }: OwnDevice,
  identity: OwnIdentity,
  requestId: string,
  given: unknown,
): OpenedChallenge {
  try {
    const challenge = RenewalChallenge.parse(given);
    const { issuedAt, expiresAt } = challenge;
    // Ties the challenge to this key, this epoch and the request that asked for it, so an answer
    // to another request does not pass.
    rejected.need(sameDeviceIdentity(challenge, identity) && challenge.requestId === requestId);
    // A span of 300,000 ms passes and 300,001 does not. The issue time may lie ahead of this clock
    // by the allowed skew, but the expiry gets no such grace.
    rejected.need(
      expiresAt > issuedAt &&
        expiresAt - issuedAt <= CHALLENGE_LIFE_MS &&
        expiresAt > serviceNow() &&
        issuedAt <= serviceNow() + CLOCK_SKEW_MS,
    );
    const { header, ...secrets } = Content.parse(
      openJson(sodium, challenge, challenge.serverPublicKey, identity.secretKey),
    );
    // The sealed copy of the header must give the same text as the open one, which binds the
    // readable fields to the secrets. With `issuedAt` 1,000,000, the token's expiry must be
    // 4,600,000.
    rejected.need(
      JSON.stringify(header) === JSON.stringify(Header.parse(challenge)) &&
        secrets.tokenExpiresAt === issuedAt + TOKEN_LIFE_MS,
    );
    return { challenge, ...secrets };
  } catch {
    // Failed parsing, a failed check and failed opening all end in the same error, so the caller
    // can't tell them apart.
    throw rejected.error();
  }
}
