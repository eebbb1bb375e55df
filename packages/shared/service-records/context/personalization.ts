/** A user's consent to the use of their preferences, the examples collected under it, and the jobs on them. */
import { z } from 'zod';
import {
  BoundedId,
  CONTEXT_PROTOCOL_VERSION,
  closed,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  Sha256Digest,
  text,
  Uuid,
} from '../../contracts/fields.ts';

/**
 * The refinement reads status and revoked_at together, which no single field could do, and reports
 * under revoked_at. With status revoked and no revoked_at both halves of the condition are false,
 * so the consent is refused; for granted and expired the first half is already true. No comparison
 * with the clock is made, so a granted consent whose expires_at has passed still parses.
 */
export const PersonalizationConsent = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: BoundedId,
  account_id: Uuid,
  user_id: Uuid,
  status: z.enum(['granted', 'revoked', 'expired']),
  purposes: list(z.enum(['personalization', 'evaluation', 'personal_fine_tuning']), 1, 3),
  provider_ids: list(NamespacedId, 0, 64).default([]),
  granted_at: OffsetTimestamp,
  expires_at: OffsetTimestamp.optional(),
  revoked_at: OffsetTimestamp.optional(),
}).refine(({ status, revoked_at }) => status !== 'revoked' || revoked_at !== undefined, {
  path: ['revoked_at'],
  message: 'revoked consent requires revoked_at',
});
/**
 * The type shares the schema's name, which TypeScript allows because types and values live apart.
 * It describes the value after parsing: provider_ids is always there, thanks to its default, while
 * expires_at may be undefined.
 */
export type PersonalizationConsent = z.output<typeof PersonalizationConsent>;

/** One saved input with the output that the user preferred. */
export const PreferenceExample = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: BoundedId,
  account_id: Uuid,
  owner_user_id: Uuid,
  consent_id: BoundedId,
  source: z.enum(['explicit_save', 'accepted_feedback']),
  created_at: OffsetTimestamp,
  input: text(1, 200_000),
  preferred_output: text(1, 200_000),
  context_manifest_hash: Sha256Digest,
  resolver_audit_id: BoundedId,
  evidence_ids: list(BoundedId, 0, 10_000).default([]),
  model_id: text(1, 256).optional(),
  presentation_profile_version: text(1, 256).optional(),
  labels: list(NamespacedId, 0, 128).default([]),
  redaction_state: z.enum(['not_needed', 'redacted', 'review_required']),
  metadata: JsonObject.default({}),
});
export type PreferenceExample = z.output<typeof PreferenceExample>;

/**
 * A job names its consent and its examples by id, and the schema checks only the form of those
 * ids, not the records behind them. At least one example is required. The purposes are those of a
 * consent without personalization, so a purpose added to one enum has to be considered for the
 * other.
 */
export const TuningJobRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: BoundedId,
  account_id: Uuid,
  owner_user_id: Uuid,
  consent_id: BoundedId,
  purpose: z.enum(['evaluation', 'personal_fine_tuning']),
  provider_id: NamespacedId,
  base_model_id: text(1, 256),
  example_ids: list(BoundedId, 1, 100_000),
  evaluation_suite_id: BoundedId,
  requested_at: OffsetTimestamp,
});
export type TuningJobRequest = z.output<typeof TuningJobRequest>;

/**
 * The fields do not depend on one another: a failed status parses without an error, and a passed
 * one without evaluation_passed. Readers must therefore handle each optional field as absent
 * whatever the status is. A metric must be a number, so a grade such as "good" is refused under
 * its own key, and metrics left out become an empty object.
 */
export const TuningJobStatus = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  job_id: BoundedId,
  status: z.enum(['queued', 'running', 'passed', 'failed', 'cancelled']),
  provider_job_id: BoundedId.optional(),
  model_id: text(1, 256).optional(),
  evaluation_passed: z.boolean().optional(),
  metrics: z.record(z.string(), z.number()).default({}),
  error_code: NamespacedId.optional(),
  error: text(1, 4096).optional(),
  updated_at: OffsetTimestamp,
});
export type TuningJobStatus = z.output<typeof TuningJobStatus>;
