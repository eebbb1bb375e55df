/** How one version of a resource is handed to the service's index in chunks, and a chunk as retrieval returns it. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  CONTEXT_PROTOCOL_VERSION,
  closed,
  int,
  JsonObject,
  list,
  OffsetTimestamp,
  refuse,
  Sha256Digest,
  text,
  Uuid,
} from '../../contracts/fields.ts';
import { Classification } from '../context/evidence.ts';
import { AudienceKind } from '../context/manifest.ts';
import { ResourceKind, SourceLocator } from './resources.ts';

/**
 * The highest ordinal, 2047, fits the 2048 chunks that one ingest may hold, as numbering starts at
 * zero. Raising one limit calls for raising the other.
 */
export const ResourceChunk = closed({
  id: Uuid,
  ordinal: int(0, 2047),
  content: text(1, 32_000),
  excerpt: text(1, 2000),
  content_sha256: Sha256Digest,
  locator: SourceLocator,
  metadata: JsonObject.default({}),
});
/**
 * This is the shape after parsing, so metadata is present even when the sender left it out.
 */
export type ResourceChunk = z.output<typeof ResourceChunk>;

/**
 * Carries a whole version of a resource, with its text and the chunks cut from it, in one record.
 * At least one chunk is required, even where the content is empty.
 */
export const ResourceIngest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  ingest_id: BoundedId,
  account_id: Uuid,
  project_id: Uuid.nullable(),
  resource_id: Uuid,
  owner_id: Uuid.nullable(),
  scope: z.enum(['private', 'project', 'team', 'public']),
  kind: ResourceKind,
  title: text(1, 500),
  canonical_uri: BoundedUrl.nullable(),
  source_revision: text(1, 512),
  mime_type: text(1, 256),
  content: text(0, 2_000_000),
  content_sha256: Sha256Digest,
  byte_size: int(0, 100_000_000),
  rights_basis: text(1, 512),
  license: text(1, 512).nullable(),
  provenance: JsonObject,
  storage_locator: JsonObject.default({}),
  observed_at: OffsetTimestamp,
  occurred_at: OffsetTimestamp.nullable().default(null),
  chunks: list(ResourceChunk, 1, 2048),
}).superRefine(({ scope, project_id, owner_id, content, byte_size, chunks }, context) => {
  // The scope decides which ID may not be null: project needs project_id and private needs
  // owner_id. The rules do not work in reverse, so a team resource may name a project or an owner.
  if (scope === 'project' && project_id === null) {
    refuse(context, ['project_id'], 'project-scoped resources require project_id');
  }
  if (scope === 'private' && owner_id === null) {
    refuse(context, ['owner_id'], 'private resources require owner_id');
  }
  // Counts encoded bytes, not the string's length, which differs as soon as a character lies
  // outside ASCII: "abé" has length 3 but 4 bytes. The text is encoded exactly as received, so a
  // composed and a decomposed accent give different sizes.
  if (byte_size !== new TextEncoder().encode(content).length) {
    refuse(context, ['byte_size'], 'byte_size does not match normalized UTF-8 content');
  }
  const ids = new Set<string>();
  const ordinals = new Set<number>();
  // Chunks must arrive already sorted, because each ordinal is compared with its place in the
  // list. Every chunk is examined, so a list numbered 1, 0 yields two issues, each with the index
  // of its chunk.
  for (const [index, { id, ordinal }] of chunks.entries()) {
    if (ids.has(id)) refuse(context, ['chunks', index, 'id'], 'chunk ids must be unique');
    // An ordinal can match its index and still be a repeat. With 1, 1 the second chunk sits at
    // index 1 as it should, but the first has taken that number, so only the set catches it.
    if (ordinals.has(ordinal) || ordinal !== index) {
      refuse(context, ['chunks', index, 'ordinal'], 'chunk ordinals must be unique and contiguous from zero');
    }
    // The ID and ordinal are recorded after the checks; done earlier, each chunk would be found to
    // repeat itself.
    ids.add(id);
    ordinals.add(ordinal);
  }
});
export type ResourceIngest = z.output<typeof ResourceIngest>;

/** It names its audience as a security label does, but the label's rules do not bind it. */
export const ResourceEvidence = closed({
  evidence_id: BoundedId,
  resource_id: Uuid,
  resource_version_id: Uuid,
  chunk_id: Uuid,
  context_type: z.enum(['account', 'project', 'thought']),
  context_id: BoundedId,
  kind: ResourceKind,
  title: text(1, 1024),
  content: text(1, 2_000_000),
  source_revision: text(1, 512),
  content_sha256: Sha256Digest,
  canonical_uri: BoundedUrl.nullable(),
  locator: SourceLocator,
  rights_basis: text(1, 512),
  license: text(1, 512).nullable(),
  observed_at: OffsetTimestamp,
  occurred_at: OffsetTimestamp.nullable(),
  authority: z.enum(['provisional', 'verified']),
  resource_status: z.literal('active'),
  version_status: z.literal('active'),
  audience: AudienceKind,
  classification: Classification,
  authorized_principal_ids: list(BoundedId, 0, 500).default([]),
  audience_context_id: BoundedId.optional(),
  acl_revision: text(1, 256).optional(),
  embedding_profile_id: BoundedId.optional(),
  semantic_score: z.number().optional(),
  lexical_score: z.number().optional(),
  metadata: JsonObject.default({}),
});
export type ResourceEvidence = z.output<typeof ResourceEvidence>;
