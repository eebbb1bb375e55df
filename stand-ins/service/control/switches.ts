import { z } from 'zod';

const payload = z.looseObject({ bundle: z.record(z.string(), z.unknown()) });

/** How the stand-in behaves, with what holds until a switch is set. Switches last until a reset or the process's end. */
export const switchesSchema = z.strictObject({
  tokenLifetimeSeconds: z.number().default(3600),
  codeLifetimeSeconds: z.number().default(900),
  pollIntervalSeconds: z.number().min(0).default(1),
  /** False: `/resolve/v2` answers 404, as a service without it does. */
  resolveV2: z.boolean().default(true),
  /** Both delays count from the arrival of the request. */
  hotDelayMs: z.number().min(0).default(0),
  fullDelayMs: z.number().min(0).default(0),
  /** The connection breaks after the hot event; a replay brings the rest. */
  breakAfterHot: z.boolean().default(false),
  /** Sent in place of the full event. */
  resolveFailure: z.object({ code: z.string(), message: z.string(), retryable: z.boolean() }).nullable().default(null),
  /** Adds this many bytes of text to the full payload, beyond its budget, spread over `payloadDocuments` memories. */
  payloadBytes: z.int().min(0).default(0),
  payloadDocuments: z.int().positive().default(1),
  /** Its members replace those of the full payload; the hot one is cut from the result unless `hotPayload` is set. */
  payload: payload.nullable().default(null),
  hotPayload: payload.nullable().default(null),
  /** Of a claim on a workflow stage, and of each renewal. */
  leaseSeconds: z.number().positive().default(600),
  /** The clock of pairing, renewal and the relay, and of every reply's `Date`. */
  deviceClockAheadMs: z.number().default(0),
  relayDeliversExpired: z.boolean().default(false),
  /** How many documents of each kind the memory-sync edition takes. */
  ferylRoom: z.object({ memory: z.int(), plan: z.int(), skill: z.int() }).default({ memory: 50, plan: 20, skill: 50 }),
  /** What phone access offers a computer with each poll. */
  phoneFeatures: z.array(z.string()).default(['approvals', 'cursor']),
});

export type Switches = z.output<typeof switchesSchema>;
