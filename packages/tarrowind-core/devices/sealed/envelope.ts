/** A message that only the addressed device can read, and that it can tie to one registered key of the sender. */
import { int, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { hasExactKeys, isRecord } from '@tarrowind/shared/json.ts';
import { z } from 'zod';
import {
  AgentEnvelopeError,
  areRegistered,
  type DeviceIdentity,
  type DeviceRegistry,
  ForeignId,
  type OwnIdentity,
  publicDeviceIdentity,
  registryMatches,
  rejected,
} from './identity.ts';
import { openJson, type SodiumPrimitives, sealBytes } from './sodium.ts';

export const LONGEST_LIFE_MS = 86_400_000;
export const CLOCK_SKEW_MS = 30_000;
/** For what comes only once: turned away by a clock that is minutes slow, it would be lost. */
export const WIDE_CLOCK_SKEW_MS = 5 * 60_000;
const SUITE = 'crypto_box_curve25519xsalsa20poly1305';
const MAX_PLAINTEXT_BYTES = 1_048_576;
/** The most plaintext and its authenticator, in base64url. */
const MAX_CIPHERTEXT_LENGTH = 1_398_123;

/** The order of the members is part of the format. */
const EnvelopeHeader = open({
  version: z.literal(1),
  suite: z.literal(SUITE),
  accountId: ForeignId,
  senderDeviceId: ForeignId,
  recipientDeviceId: ForeignId,
  senderEpoch: int(1),
  recipientEpoch: int(1),
  runId: ForeignId,
  messageId: ForeignId,
  issuedAt: int(0),
  expiresAt: int(0),
});
export type EnvelopeHeader = z.output<typeof EnvelopeHeader>;

const DeviceEnvelope = EnvelopeHeader.extend({
  nonce: text(1, 64),
  ciphertext: text(1, MAX_CIPHERTEXT_LENGTH),
}).strict();
export type DeviceEnvelope = z.output<typeof DeviceEnvelope>;

export type Sending = Pick<EnvelopeHeader, 'runId' | 'messageId' | 'issuedAt' | 'expiresAt'>;

/** An opened envelope, as the relay's poll hands it on. */
export interface RelayMessage extends Pick<EnvelopeHeader, 'runId' | 'messageId' | 'expiresAt'> {
  /** The relay's cursor. */
  id: string;
  sender: DeviceIdentity;
  payload: unknown;
}

export interface ReplayClaims {
  /** True only for a key that was not claimed before. */
  claim(key: string, expiresAt: number, now: number): boolean | Promise<boolean>;
}

interface Opening {
  registry: DeviceRegistry;
  replay: ReplayClaims;
  now(): number;
  /** How far ahead of that clock the sender's may be. */
  clockSkewMs?: number;
  expectedRunId?: string | undefined;
}

export function envelopeHeader(record: unknown): EnvelopeHeader {
  const header = rejected.read(EnvelopeHeader, record);
  const life = header.expiresAt - header.issuedAt;
  rejected.need(header.senderDeviceId !== header.recipientDeviceId && life > 0 && life <= LONGEST_LIFE_MS);
  return header;
}

export function sealEnvelope(
  sodium: SodiumPrimitives,
  sender: OwnIdentity,
  recipient: DeviceIdentity,
  sending: Sending,
  payload: unknown,
): DeviceEnvelope {
  try {
    const header = envelopeHeader({
      ...sending,
      version: 1,
      suite: SUITE,
      accountId: sender.accountId,
      senderDeviceId: sender.deviceId,
      recipientDeviceId: recipient.deviceId,
      senderEpoch: sender.epoch,
      recipientEpoch: recipient.epoch,
    });
    const plaintext = Buffer.from(JSON.stringify({ header, payload }));
    rejected.need(
      sender.accountId === recipient.accountId && payload !== undefined && plaintext.length <= MAX_PLAINTEXT_BYTES,
    );
    return { ...header, ...sealBytes(sodium, plaintext, recipient.publicKey, sender.secretKey) };
  } catch {
    throw rejected.error();
  }
}

/** The payload. Whatever goes wrong, the registry or the claims included, is the one refusal. */
export function openEnvelope(
  sodium: SodiumPrimitives,
  recipient: OwnIdentity,
  envelope: unknown,
  options: Opening,
): Promise<unknown> {
  return openChecked(sodium, recipient, envelope, options).catch((failure) => {
    throw failure instanceof AgentEnvelopeError ? failure : rejected.error();
  });
}

/** Opens only what comes from this one sender, with the very key that the caller knows. */
export function openEnvelopeFrom(
  sodium: SodiumPrimitives,
  recipient: OwnIdentity,
  envelope: unknown,
  sender: DeviceIdentity,
  options: Opening,
): Promise<unknown> {
  const resolve: DeviceRegistry['resolve'] = async (accountId, deviceId) => {
    const record = await options.registry.resolve(accountId, deviceId);
    return deviceId === recipient.deviceId || registryMatches(record, publicDeviceIdentity(sender))
      ? record
      : undefined;
  };
  return openEnvelope(sodium, recipient, envelope, { ...options, registry: { resolve } });
}

async function openChecked(
  sodium: SodiumPrimitives,
  recipient: OwnIdentity,
  given: unknown,
  options: Opening,
): Promise<unknown> {
  const { registry, replay, now, clockSkewMs = CLOCK_SKEW_MS, expectedRunId } = options;
  const envelope = rejected.read(DeviceEnvelope, given);
  const header = envelopeHeader(envelope);
  const {
    accountId,
    senderDeviceId,
    senderEpoch,
    recipientDeviceId,
    recipientEpoch,
    runId,
    messageId,
    issuedAt,
    expiresAt,
  } = header;
  rejected.need(
    accountId === recipient.accountId && recipientDeviceId === recipient.deviceId && recipientEpoch === recipient.epoch,
  );
  rejected.need(runId === (expectedRunId ?? runId));
  const isInTime = () => expiresAt > now() && issuedAt <= now() + clockSkewMs;
  rejected.need(isInTime());

  const [sender, isRegistered] = await Promise.all([
    registry.resolve(accountId, senderDeviceId),
    areRegistered(registry, recipient),
  ]);
  // The key is the registry's, never one that the message brings.
  rejected.need(
    sender &&
      isRegistered &&
      registryMatches(sender, { accountId, deviceId: senderDeviceId, epoch: senderEpoch, publicKey: sender.publicKey }),
  );
  const known = publicDeviceIdentity(sender);
  const content = openJson(sodium, envelope, known.publicKey, recipient.secretKey);
  // The box covers only the inner header: this is what protects the outer one.
  rejected.need(
    isRecord(content) &&
      hasExactKeys(content, ['header', 'payload']) &&
      JSON.stringify(content.header) === JSON.stringify(header),
  );

  rejected.need((await areRegistered(registry, known, recipient)) && isInTime());
  const key = JSON.stringify([accountId, senderDeviceId, senderEpoch, recipientDeviceId, recipientEpoch, messageId]);
  rejected.need((await replay.claim(key, expiresAt, now())) === true);
  rejected.need((await areRegistered(registry, known, recipient)) && expiresAt > now());
  return content.payload;
}
