/** How providers declare themselves, how the contexts of a request are authorized, and how a provider is asked. */
import { z } from 'zod';
import {
  areDistinct,
  BoundedId,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  int,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  refuse,
  SafeCount,
  text,
} from '../../contracts/fields.ts';
import { CoverageStatus, OmittedContext } from './bundle.ts';
import { ContextEvidence } from './evidence.ts';
import { ContextManifest, ContextPrincipal } from './manifest.ts';

/**
 * Describes a provider by what it supports and by its limits. Context types and kinds need at
 * least one entry, while the scopes may be left out and become an empty list. A timeout left out
 * becomes 5000 ms and a candidate limit left out becomes 100.
 */
export const ContextProviderDescriptor = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: NamespacedId,
  implementation_version: text(1, 128),
  display_name: text(1, 128),
  supported_context_types: list(NamespacedId, 1, 64),
  supported_kinds: list(NamespacedId, 1, 128),
  latency_class: z.enum(['indexed', 'local', 'live']),
  required_scopes: list(NamespacedId, 0, 128).default([]),
  default_timeout_ms: int(10, 60_000).default(5000),
  max_candidates: int(1, 1000).default(100),
}).superRefine((descriptor, context) => {
  // With as const the names stay literal types, so each can index the descriptor and serve as the
  // issue's path.
  for (const field of ['supported_context_types', 'supported_kinds', 'required_scopes'] as const) {
    // The loop goes on after a refusal, so three lists with duplicates give three issues, each
    // under its own field.
    if (!areDistinct(descriptor[field])) refuse(context, [field], `${field} must not contain duplicates`);
  }
});
export type ContextProviderDescriptor = z.output<typeof ContextProviderDescriptor>;

export const ContextAuthorizationRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  request_id: BoundedId,
  principal: ContextPrincipal,
  manifest: ContextManifest,
  requested_contexts: list(ContextRef, 1, 128),
});
export type ContextAuthorizationRequest = z.output<typeof ContextAuthorizationRequest>;

/**
 * The decision word must agree with the two lists. Allow needs at least one authorized context and
 * none denied, partial needs at least one of each, and deny needs none authorized and at least one
 * denied. Two empty lists therefore fit no decision.
 */
export const ContextAuthorizationDecision = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  decision: z.enum(['allow', 'partial', 'deny']),
  authorized_contexts: list(ContextRef, 0, 128),
  denied_contexts: list(OmittedContext, 0, 128).default([]),
  policy_revision: text(1, 256),
}).superRefine(({ decision, authorized_contexts, denied_contexts }, context) => {
  // A missing denied_contexts has already become an empty list here, so its length can be read.
  const authorizes = authorized_contexts.length > 0;
  const denies = denied_contexts.length > 0;
  // The checks are separate and not chained with else, so that one value can report two faults: a
  // deny with one authorized and no denied context is refused here and again by the last check.
  if (decision === 'deny' && authorizes) {
    refuse(context, ['authorized_contexts'], 'deny decisions cannot authorize contexts');
  }
  if (decision === 'allow' && !authorizes) {
    refuse(context, ['authorized_contexts'], 'allow decisions require at least one authorized context');
  }
  if (decision === 'allow' && denies) {
    refuse(context, ['denied_contexts'], 'allow decisions cannot deny contexts');
  }
  // One issue covers both lists and sits on decision, since either list, or the word itself, may
  // be the one to change.
  if (decision === 'partial' && !(authorizes && denies)) {
    refuse(context, ['decision'], 'partial decisions require both authorized and denied contexts');
  }
  if (decision === 'deny' && !denies) {
    refuse(context, ['denied_contexts'], 'deny decisions must identify every denied context');
  }
});
export type ContextAuthorizationDecision = z.output<typeof ContextAuthorizationDecision>;

/**
 * At least one authorized context is required, so the empty list of a deny decision cannot be
 * turned into a retrieval. requested_kinds may be empty but must be given, as it has no default.
 * The deadline is a point in time with an offset, unlike the provider's default timeout, which is
 * a duration in milliseconds.
 */
export const ContextRetrievalRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  request_id: BoundedId,
  principal: ContextPrincipal,
  manifest: ContextManifest,
  authorized_contexts: list(ContextRef, 1, 128),
  query: text(1, 4000),
  query_embedding: list(z.number(), 1, 8192).optional(),
  requested_kinds: list(NamespacedId, 0, 128),
  max_candidates: int(1, 1000),
  token_budget: int(1, 1_000_000).optional(),
  deadline_at: OffsetTimestamp,
});
export type ContextRetrievalRequest = z.output<typeof ContextRetrievalRequest>;

/**
 * Tells how much of the contexts a provider reached. A complete result needs no reason_code; any
 * other status does, and the free text in reason does not replace it.
 */
export const RetrievalCoverage = closed({
  status: CoverageStatus,
  covered_contexts: list(ContextRef, 0, 128),
  omitted_contexts: list(OmittedContext, 0, 128).default([]),
  reason_code: NamespacedId.optional(),
  reason: text(1, 2048).optional(),
  truncated: z.boolean().default(false),
}).superRefine(({ status, covered_contexts, reason_code }, context) => {
  if (status !== 'complete' && reason_code === undefined) {
    refuse(context, ['reason_code'], 'partial and unavailable coverage require a reason_code');
  }
  // Partial coverage may list covered contexts or none, but unavailable coverage must list none.
  // An unavailable result that lists one and gives no reason_code gets both issues.
  if (status === 'unavailable' && covered_contexts.length > 0) {
    refuse(context, ['covered_contexts'], 'unavailable coverage cannot claim covered contexts');
  }
});
export type RetrievalCoverage = z.output<typeof RetrievalCoverage>;

/**
 * The ceiling of 1000 candidates equals the highest max_candidates of a request. A lower limit in
 * a particular request is unknown to this schema, so 50 candidates parse even where 10 were asked
 * for. A missing receipt is read as an empty object and parsed like a given one, so later code can
 * read its fields without first testing for the receipt.
 */
export const ContextRetrievalResponse = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  candidates: list(ContextEvidence, 0, 1000),
  coverage: RetrievalCoverage,
  receipt: closed({
    source_revision: text(1, 512).optional(),
    credential_binding_id: BoundedId.optional(),
    cost_microunits: SafeCount.optional(),
  }).prefault({}),
});
export type ContextRetrievalResponse = z.output<typeof ContextRetrievalResponse>;

/**
 * The credential is referred to by binding_id and has no field of its own here. An input left out
 * becomes an empty object.
 */
export const ConnectorOperationRequest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  /** The connector's credential binding. */
  binding_id: BoundedId,
  operation_id: NamespacedId,
  input: JsonObject.default({}),
});
export type ConnectorOperationRequest = z.output<typeof ConnectorOperationRequest>;

/**
 * Error statuses such as 404 or 500 are well-formed answers, so a parsed response does not mean
 * that the operation succeeded. The body has no length limit in this schema, and truncated is
 * false unless the sender says otherwise.
 */
export const ConnectorOperationResponse = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  /** An HTTP status. */
  status: int(100, 599),
  content_type: text(1, 256).optional(),
  body: z.string(),
  truncated: z.boolean().default(false),
  receipt_id: BoundedId,
  source_revision: text(1, 512).optional(),
});
export type ConnectorOperationResponse = z.output<typeof ConnectorOperationResponse>;
