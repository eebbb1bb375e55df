import { z } from 'zod';
import { closed, int, text, Uuid } from '../fields.ts';
import { EpochMilliseconds } from './vocabulary.ts';

/** A sealed message between two devices, as the executor API carries it. */
export const DeviceEnvelope = closed({
  version: z.literal(1),
  suite: z.literal('crypto_box_curve25519xsalsa20poly1305'),
  accountId: Uuid,
  senderDeviceId: Uuid,
  recipientDeviceId: Uuid,
  senderEpoch: int(1),
  recipientEpoch: int(1),
  runId: Uuid,
  messageId: Uuid,
  issuedAt: EpochMilliseconds,
  expiresAt: EpochMilliseconds,
  nonce: text(1, 128),
  ciphertext: text(1, 48_000),
});
export type DeviceEnvelope = z.output<typeof DeviceEnvelope>;
