/** One item of evidence with its security label, and the rule for who may be shown it. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  refuse,
  SafeCount,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';
import { AudienceKind, type ContextAudience, type ContextManifest } from './manifest.ts';

export const EvidenceScore = closed({
  semantic: z.number().optional(),
  lexical: z.number().optional(),
  provider: z.number().optional(),
  freshness: z.number().optional(),
  final: z.number().optional(),
});
export type EvidenceScore = z.output<typeof EvidenceScore>;

/**
 * Retrieval time and content hash are the two required fields; a source that knows no author,
 * version or date can leave those out.
 */
export const EvidenceProvenance = closed({
  canonical_uri: BoundedUrl.optional(),
  source_version: text(1, 512).optional(),
  author: text(1, 512).optional(),
  occurred_at: OffsetTimestamp.optional(),
  retrieved_at: OffsetTimestamp,
  locator: text(1, 4096).optional(),
  content_hash: Sha256Digest,
  rights: text(1, 512).optional(),
});
export type EvidenceProvenance = z.output<typeof EvidenceProvenance>;

export const Classification = z.enum(['public', 'internal', 'confidential', 'restricted']);

/**
 * The label's own rules are checked here, so `evidencePermitted` can rely on them: room and
 * external labels name recipients and a context, and a label that is not public carries an ACL
 * revision. A team label needs no recipients, which matters later when the evidence is restricted.
 */
export const EvidenceSecurity = closed({
  audience: AudienceKind,
  classification: Classification,
  policy_tags: list(NamespacedId, 0, 64).default([]),
  authorized_principal_ids: list(BoundedId, 0, 500).default([]),
  audience_context_id: BoundedId.optional(),
  acl_revision: text(1, 256).optional(),
}).superRefine(({ audience, authorized_principal_ids, audience_context_id, acl_revision }, context) => {
  const namesItsContext = audience === 'room' || audience === 'external';
  // Exactly one, so both an empty list and `['ann', 'bo']` are refused.
  if (audience === 'private' && authorized_principal_ids.length !== 1) {
    refuse(context, ['authorized_principal_ids'], 'private evidence must bind exactly one authorized recipient');
  }
  if (namesItsContext && authorized_principal_ids.length === 0) {
    refuse(context, ['authorized_principal_ids'], `${audience} evidence must bind its authorized recipients`);
  }
  if (namesItsContext && audience_context_id === undefined) {
    refuse(context, ['audience_context_id'], `${audience} evidence must bind its exact context`);
  }
  // Public evidence is exempt because `evidencePermitted` decides it before it compares ACL
  // revisions.
  if (audience !== 'public' && acl_revision === undefined) {
    refuse(context, ['acl_revision'], 'non-public evidence must bind an exact ACL revision');
  }
});
export type EvidenceSecurity = z.output<typeof EvidenceSecurity>;

export const ContextEvidence = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  id: BoundedId,
  /** The provider that returned it. */
  provider_id: NamespacedId,
  context_ref: ContextRef,
  kind: NamespacedId,
  title: text(1, 1024),
  content: text(0, 2_000_000),
  score: EvidenceScore.prefault({}),
  provenance: EvidenceProvenance,
  security: EvidenceSecurity,
  embedding_profile_id: BoundedId.optional(),
  estimated_tokens: SafeCount.optional(),
  metadata: JsonObject.default({}),
});
export type ContextEvidence = z.output<typeof ContextEvidence>;

export const EvidenceRef = closed({
  provider_id: NamespacedId,
  evidence_id: BoundedId,
  source_version: text(1, 512).optional(),
});
export type EvidenceRef = z.output<typeof EvidenceRef>;

/** Whether evidence with this label, which belongs to the context `ref`, may be shown to the manifest's audience. */
export function evidencePermitted(security: EvidenceSecurity, manifest: ContextManifest, ref: ContextRef): boolean {
  // Public evidence is decided by its classification alone, whoever asks. A label with audience
  // `public` but classification `internal` is therefore shown to nobody.
  if (security.audience === 'public') return security.classification === 'public';
  // The match is exact, with no notion of newer or older: once the manifest carries another
  // revision, evidence labelled under the previous one is withheld until it is labelled again.
  if (security.acl_revision !== manifest.acl_revision) return false;
  const { audience } = manifest;
  if (!reaches(security, audience, ref)) return false;
  if (security.classification !== 'restricted') return true;
  // Restricted evidence needs named recipients, even where `reaches` did not ask for them. Team
  // evidence with an empty list reaches the private audience `['ann']`, but if it is restricted it
  // stops here. Team and external audiences are refused outright.
  return (audience.kind === 'private' || audience.kind === 'room') && authorizesAll(security, audience);
}

/**
 * Decides by audience kind whether the label extends to the people asking; classification is left
 * to the caller. Public evidence has been settled before this runs, so a public audience gets
 * nothing here.
 */
function reaches(security: EvidenceSecurity, audience: ContextAudience, ref: ContextRef): boolean {
  const meantFor = security.audience;
  // Two undefined ids would compare equal, but this is read just for room and external labels,
  // whose schema requires the id.
  const sameContext = security.audience_context_id === audience.context_id;
  switch (audience.kind) {
    case 'public':
      return false;
    case 'external':
      return meantFor === 'external' && sameContext && authorizesAll(security, audience);
    case 'team':
      return meantFor === 'team';
    case 'room':
      // Team evidence may enter a room without a matching context, yet it must still name each
      // participant, since a room can hold people whom the label does not cover.
      return (meantFor === 'team' || (meantFor === 'room' && sameContext)) && authorizesAll(security, audience);
    case 'private':
      if (meantFor === 'team') return true;
      // A private audience need not carry a context id, so room and external evidence is matched
      // against the context it belongs to instead. The one recipient must still be on its list.
      return (meantFor === 'private' || isBoundTo(security, ref)) && authorizesAll(security, audience);
  }
}

function authorizesAll({ authorized_principal_ids }: EvidenceSecurity, { participant_ids }: ContextAudience): boolean {
  const authorized = new Set(authorized_principal_ids);
  // `every` is true for an empty list, so without the length check an audience that names nobody
  // would count as authorized. With `['ann', 'bo']` authorized, `['ann']` passes and `['ann',
  // 'cy']` fails.
  return participant_ids.length > 0 && participant_ids.every((id) => authorized.has(id));
}

/** Whether the label names the very room or outside collection that the evidence belongs to. */
function isBoundTo({ audience, audience_context_id }: EvidenceSecurity, { type, id }: ContextRef): boolean {
  if (audience_context_id !== id) return false;
  // The type must fit as well as the id, because a room and an outside collection could share the
  // same id.
  return (audience === 'room' && type === 'room') || (audience === 'external' && type === 'external_collection');
}
