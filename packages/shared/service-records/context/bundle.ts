/** What a resolver hands an agent: the evidence, and an account of how it was found and what is missing. */
import { z } from 'zod';
import {
  BoundedId,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  contextRefKey,
  list,
  NamespacedId,
  OffsetTimestamp,
  oneOf,
  refuse,
  SafeCount,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';
import { ContextEvidence, EvidenceRef, evidencePermitted } from './evidence.ts';
import { ContextManifest, manifestContexts } from './manifest.ts';

/**
 * The code is required and the sentence optional, so a reader must manage with the code alone. The
 * other reasons in these records work the same way.
 */
export const OmittedContext = closed({
  context_ref: ContextRef,
  reason_code: NamespacedId,
  reason: text(1, 1024).optional(),
});
export type OmittedContext = z.output<typeof OmittedContext>;

export const CoverageStatus = z.enum(['complete', 'partial', 'unavailable']);

/**
 * Its three lists of contexts may name anything while it stands alone. Inside a bundle,
 * `checkCoverage` holds each of them to the manifest.
 */
export const ProviderCoverage = closed({
  provider_id: NamespacedId,
  provider_version: text(1, 128),
  status: CoverageStatus,
  attempted_contexts: list(ContextRef, 0, 128),
  covered_contexts: list(ContextRef, 0, 128),
  omitted_contexts: list(OmittedContext, 0, 128).default([]),
  reason_code: NamespacedId.optional(),
  reason: text(1, 2048).optional(),
  truncated: z.boolean().default(false),
  started_at: OffsetTimestamp,
  completed_at: OffsetTimestamp,
});
export type ProviderCoverage = z.output<typeof ProviderCoverage>;

/**
 * By itself it takes any `policy_revision` of 1 to 256 characters; within a bundle that must equal
 * the manifest's ACL revision.
 */
export const ProviderReceipt = closed({
  provider_id: NamespacedId,
  provider_version: text(1, 128),
  request_hash: Sha256Digest,
  policy_revision: text(1, 256),
  latency_ms: SafeCount,
  retrieved_at: OffsetTimestamp,
  source_revision: text(1, 512).optional(),
  credential_binding_id: BoundedId.optional(),
  cost_microunits: SafeCount.optional(),
});
export type ProviderReceipt = z.output<typeof ProviderReceipt>;

/**
 * Only the status must be given. The two rules are independent, so a 'complete' lane that lists a
 * delivered item as missing is refused for both.
 */
export const RequiredCoreLane = closed({
  status: z.enum(['not_evaluated', 'complete', 'partial', 'unavailable', 'not_applicable']),
  expected_ids: list(BoundedId, 0, 10_000).default([]),
  delivered_ids: list(BoundedId, 0, 10_000).default([]),
  missing_ids: list(BoundedId, 0, 10_000).default([]),
  errors: list(text(1, 2048), 0, 256).default([]),
}).superRefine(({ status, delivered_ids, missing_ids, errors }, context) => {
  // Each list may hold 10,000 ids. With a set, comparing them takes one pass over each and not a
  // search for every id.
  const delivered = new Set(delivered_ids);
  // Gives the first clash in the order of `missing_ids`, and no more: with a and b delivered and
  // c, b, a missing, the refusal names b.
  const both = missing_ids.find((id) => delivered.has(id));
  if (both !== undefined) {
    refuse(context, ['missing_ids'], `required core item ${both} cannot be both delivered and missing`);
  }
  // One missing item or one error is enough to contradict 'complete'. The other statuses may come
  // with either or with none.
  if (status === 'complete' && (missing_ids.length > 0 || errors.length > 0)) {
    refuse(context, ['status'], 'complete required core status cannot contain missing items or errors');
  }
});
export type RequiredCoreLane = z.output<typeof RequiredCoreLane>;

export const RequiredCoreStatus = closed({ governance: RequiredCoreLane, project_overview: RequiredCoreLane });
export type RequiredCoreStatus = z.output<typeof RequiredCoreStatus>;

/**
 * It takes two sides to disagree, hence at least two references. They are counted, not compared.
 */
export const EvidenceConflict = closed({
  id: BoundedId,
  kind: NamespacedId,
  summary: text(1, 4096),
  evidence_refs: list(EvidenceRef, 2, 64),
  status: z.enum(['unresolved', 'resolved']),
  resolution_evidence_ref: EvidenceRef.optional(),
});
export type EvidenceConflict = z.output<typeof EvidenceConflict>;

/**
 * `kind` decides which other fields are needed: 'provider' without a `provider_id` is refused at
 * that field. For 'required_core' the item may be left out, which names the lane as a whole.
 */
export const OmissionSubject = oneOf('kind', {
  context: { context_ref: ContextRef },
  provider: { provider_id: NamespacedId },
  evidence: { evidence_ref: EvidenceRef },
  required_core: { lane: z.enum(['governance', 'project_overview']), item_id: BoundedId.optional() },
});
export type OmissionSubject = z.output<typeof OmissionSubject>;

export const BundleOmission = closed({
  subject: OmissionSubject,
  reason_code: NamespacedId,
  reason: text(1, 2048).optional(),
  estimated_tokens: SafeCount.optional(),
});
export type BundleOmission = z.output<typeof BundleOmission>;

/**
 * Names evidence by reference, not by its place in the list, so it can speak of evidence that the
 * bundle does not hold.
 */
export const EvidenceRetraction = closed({
  evidence_ref: EvidenceRef,
  reason_code: NamespacedId,
  reason: text(1, 2048).optional(),
  retracted_at: OffsetTimestamp,
  replacement_evidence_ref: EvidenceRef.optional(),
});
export type EvidenceRetraction = z.output<typeof EvidenceRetraction>;

export const SafetyFinding = closed({
  code: NamespacedId,
  severity: z.enum(['info', 'warning', 'error']),
  message: text(1, 2048).optional(),
  evidence_refs: list(EvidenceRef, 0, 64).default([]),
});
export type SafetyFinding = z.output<typeof SafetyFinding>;

/**
 * The status has no default here; the bundle supplies 'not_evaluated' when the whole record is
 * left out. A record that is given must state its status.
 */
export const BundleSafety = closed({
  status: z.enum(['not_evaluated', 'clear', 'review_required', 'blocked']),
  policy_tags: list(NamespacedId, 0, 128).default([]),
  findings: list(SafetyFinding, 0, 256).default([]),
  evaluated_at: OffsetTimestamp.optional(),
  evaluator_id: BoundedId.optional(),
});
export type BundleSafety = z.output<typeof BundleSafety>;

/**
 * `limit` alone may be null, and is null when left out, which keeps an unstated limit apart from a
 * limit of 0.
 */
export const TokenAccounting = closed({
  limit: SafeCount.nullable().default(null),
  used: SafeCount.default(0),
  reserved: SafeCount.default(0),
  omitted: SafeCount.default(0),
  truncated: z.boolean().default(false),
});
export type TokenAccounting = z.output<typeof TokenAccounting>;

/**
 * `as const` keeps the type at this one word. As a plain string it would not fit the statuses of
 * the lanes and of `BundleSafety`.
 */
const NOT_EVALUATED = { status: 'not_evaluated' } as const;

/**
 * `prefault` sends its value through the schema, where `default` would put it in as it is: `{
 * status: 'not_evaluated' }` comes out with its empty lists. Evidence, coverage and receipts have
 * no default, so a bundle without any must say so with an empty list.
 */
const BundleFields = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  bundle_id: Sha256Digest,
  stage: z.enum(['retrieved', 'resolved']),
  manifest: ContextManifest,
  manifest_hash: Sha256Digest,
  query: text(1, 4000),
  requested_kinds: list(NamespacedId, 0, 128),
  created_at: OffsetTimestamp,
  evidence: list(ContextEvidence, 0, 10_000),
  coverage: list(ProviderCoverage, 0, 256),
  receipts: list(ProviderReceipt, 0, 256),
  required_core_status: RequiredCoreStatus.prefault({ governance: NOT_EVALUATED, project_overview: NOT_EVALUATED }),
  conflicts: list(EvidenceConflict, 0, 1000).default([]),
  omissions: list(BundleOmission, 0, 10_000).default([]),
  retractions: list(EvidenceRetraction, 0, 10_000).default([]),
  safety: BundleSafety.prefault(NOT_EVALUATED),
  token_accounting: TokenAccounting.prefault({}),
  warnings: list(text(1, 2048), 0, 256).default([]),
  resolver_audit_id: BoundedId.optional(),
});
/**
 * Taken from the fields and not from the finished schema. The checks below have this type in their
 * parameters and are part of that schema, so the type would otherwise refer to itself.
 */
export type ContextBundle = z.output<typeof BundleFields>;

/** Nothing in a bundle lies outside its manifest's exact contexts, or is hidden from its manifest's audience. */
export const ContextBundle = BundleFields.superRefine(checkEvidence)
  .superRefine(checkCoverage)
  .superRefine(checkReceipts);

/**
 * Gives each piece of evidence at most one refusal, but goes on to the next, so one parse reports
 * all that do not belong.
 */
function checkEvidence({ manifest, evidence }: ContextBundle, context: z.RefinementCtx): void {
  const isInside = withinContextsOf(manifest);
  for (const [index, { context_ref, security }] of evidence.entries()) {
    // The place comes first, and only evidence inside the manifest's contexts is asked about
    // permission. Evidence from elsewhere with an old ACL revision is thus refused at
    // `context_ref` alone.
    if (!isInside(context_ref)) {
      refuse(context, ['evidence', index, 'context_ref'], 'bundle evidence is outside the exact manifest contexts');
    } else if (!evidencePermitted(security, manifest, context_ref)) {
      const message = `bundle evidence is not permitted for the ${manifest.audience.kind} audience`;
      refuse(context, ['evidence', index, 'security'], message);
    }
  }
}

/**
 * Holds the attempted, covered and omitted contexts to the same rule, so a context outside the
 * manifest may not even be named as left out.
 */
function checkCoverage({ manifest, coverage }: ContextBundle, context: z.RefinementCtx): void {
  const isInside = withinContextsOf(manifest);
  for (const [index, entry] of coverage.entries()) {
    // Each reference travels with its path, so that the refusal can point at it: the second
    // attempted context of the first entry becomes coverage.0.attempted_contexts.1. An omitted
    // context wraps its reference, which makes that path one step longer.
    const places = [
      ...entry.attempted_contexts.map((ref, at) => ({ ref, path: ['attempted_contexts', at] })),
      ...entry.covered_contexts.map((ref, at) => ({ ref, path: ['covered_contexts', at] })),
      ...entry.omitted_contexts.map(({ context_ref: ref }, at) => ({
        ref,
        path: ['omitted_contexts', at, 'context_ref'],
      })),
    ];
    // A reference that stands outside in two lists is refused twice, once at each place.
    for (const { path } of places.filter(({ ref }) => !isInside(ref))) {
      refuse(context, ['coverage', index, ...path], 'provider coverage is outside the exact manifest contexts');
    }
  }
}

/**
 * Revisions are compared as plain text, without any notion of older or newer: under a manifest
 * with 'acl2', a receipt with 'acl1' is refused, and so is the reverse.
 */
function checkReceipts({ manifest, receipts }: ContextBundle, context: z.RefinementCtx): void {
  for (const [index, { policy_revision }] of receipts.entries()) {
    if (policy_revision === manifest.acl_revision) continue;
    const message = 'provider receipt policy revision must match the bundle ACL revision';
    refuse(context, ['receipts', index, 'policy_revision'], message);
  }
}

/**
 * The keys are gathered once for each check, and the function it returns keeps them, so each
 * reference costs one lookup.
 */
function withinContextsOf(manifest: ContextManifest): (ref: ContextRef) => boolean {
  // Equal keys are the only match, and the revision counts: the same context with another
  // revision, or with none, is outside.
  const keys = new Set(manifestContexts(manifest).map(contextRefKey));
  return (ref) => keys.has(contextRefKey(ref));
}
