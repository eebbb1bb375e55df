/** What the service keeps of paired devices. Of tokens and proofs it has only the SHA-256. */
import { z } from 'zod';
import { accountId, anyRecord, id, textOrNull } from './columns.ts';

export const deviceTables = {
  /** The id is the device's own. */
  devices: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    label: z.string(),
    public_key: z.string(),
    epoch: z.int().positive(),
    revoked_at: textOrNull,
    token_hash: textOrNull,
    token_expires_at: z.number().default(0),
  }),
  pairings: z.strictObject({
    id,
    account_id: accountId,
    user_id: z.string(),
    device_id: z.string(),
    public_key: z.string(),
    label: z.string(),
    code: z.string(),
    wrong_tries: z.int().default(0),
    expires_at: z.number(),
    /** Set once it is confirmed. */
    epoch: z.int().optional(),
  }),
  /** The id is the request's. */
  renewals: z.strictObject({
    id,
    device_id: z.string(),
    challenge: z.looseObject({ challengeId: z.string(), epoch: z.int(), issuedAt: z.number(), expiresAt: z.number() }),
    proof_hash: z.string(),
    token_hash: z.string(),
    confirmed: z.boolean().default(false),
  }),
  /** To let the relay lie, add or change a row: it serves what it finds under a recipient, by cursor. */
  relay: z.strictObject({
    id,
    cursor: z.int().positive(),
    recipient_id: z.string(),
    envelope: anyRecord,
    kept_back: z.boolean().default(false),
  }),
};
