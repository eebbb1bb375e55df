/** How a connector reports a changed or removed outside item to the service's index, and the index's answer. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  int,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  refuse,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';
import { EvidenceSecurity } from './evidence.ts';

/**
 * An event describes one outside item. A delete may omit the body and its hash, but it still needs
 * the title, media type and security label, as those are required whatever the operation. Attempts
 * count from 1, which is also the default.
 */
export const IngestionEvent = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  event_id: BoundedId,
  /** By this a repeated delivery is known as a duplicate. */
  idempotency_key: text(1, 1024),
  operation: z.enum(['upsert', 'delete']),
  source: closed({
    provider_id: NamespacedId,
    tenant_id: BoundedId,
    collection_id: BoundedId,
    external_id: BoundedId,
    canonical_uri: BoundedUrl.optional(),
    source_revision: text(1, 512).optional(),
    occurred_at: OffsetTimestamp.optional(),
    observed_at: OffsetTimestamp,
  }),
  content: closed({
    title: text(1, 1024),
    media_type: text(1, 256),
    body: text(0, 2_000_000).optional(),
    content_hash: Sha256Digest.optional(),
    language: text(2, 64).optional(),
  }),
  provenance: closed({
    author_external_id: BoundedId.optional(),
    author_display_name: text(1, 512).optional(),
    locator: text(1, 4096).optional(),
    rights: text(1, 512).optional(),
  }).prefault({}),
  security: EvidenceSecurity,
  context_refs: list(ContextRef, 0, 128).default([]),
  /** Where the connector can resume. */
  cursor: closed({ stream: BoundedId, value: text(1, 4096) }).optional(),
  attempt: int(1).default(1),
  metadata: JsonObject.default({}),
}).superRefine(({ operation, content }, context) => {
  if (operation !== 'upsert') return;
  // Compared with undefined, not tested for truth, so an empty document with body `''` can be
  // indexed. If both fields are missing, both are reported.
  for (const field of ['body', 'content_hash'] as const) {
    if (content[field] === undefined) refuse(context, ['content', field], `upsert events require content.${field}`);
  }
});
export type IngestionEvent = z.output<typeof IngestionEvent>;

/**
 * Event id and idempotency key are repeated so that the sender can match the answer to its
 * delivery. `evidence_ids` defaults to an empty list, so a reader need not test for its absence.
 */
export const IngestionReceipt = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  event_id: BoundedId,
  idempotency_key: text(1, 1024),
  status: z.enum(['accepted', 'duplicate', 'indexed', 'deleted', 'rejected', 'retry']),
  evidence_ids: list(BoundedId, 0, 10_000).default([]),
  index_job_id: BoundedId.optional(),
  next_cursor: text(1, 4096).optional(),
  error_code: NamespacedId.optional(),
  error: text(1, 4096).optional(),
  recorded_at: OffsetTimestamp,
}).superRefine(({ status, error_code }, context) => {
  // A sender needs a code to act on when the item was not taken, so both failing statuses require
  // one; `error` is optional text beside it. The other statuses may carry a code too, as nothing
  // here forbids it.
  if ((status === 'rejected' || status === 'retry') && error_code === undefined) {
    refuse(context, ['error_code'], `${status} receipts require error_code`);
  }
});
export type IngestionReceipt = z.output<typeof IngestionReceipt>;
