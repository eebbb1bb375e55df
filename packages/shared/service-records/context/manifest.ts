/** How a request for context is bounded, and who makes it. The protocol's other records refer to these. */
import { z } from 'zod';
import {
  BoundedId,
  CONTEXT_PROTOCOL_VERSION,
  ContextRef,
  closed,
  contextIdentityKey,
  contextRefKey,
  list,
  NamespacedId,
  OffsetTimestamp,
  oneOf,
  refuse,
  text,
  Uuid,
} from '../../contracts/fields.ts';

/**
 * The `kind` selects one set of fields and the others are refused: a `thought` focus that also has
 * a `card_id` fails, while a `card` focus needs both ids.
 */
export const ContextFocus = oneOf('kind', {
  thought: { thought_id: BoundedId, revision: text(1, 256).optional() },
  card: { thought_id: BoundedId, card_id: BoundedId, map_id: BoundedId.optional(), revision: text(1, 256).optional() },
  resource: { resource_id: BoundedId, version: text(1, 512).optional(), locator: text(1, 4096).optional() },
  jira_issue: { provider_binding_id: BoundedId, issue_key: BoundedId, source_revision: text(1, 512).optional() },
  conversation: { conversation_id: BoundedId, message_id: BoundedId.optional() },
  action: { action_id: BoundedId, execution_id: BoundedId.optional() },
});
export type ContextFocus = z.output<typeof ContextFocus>;

export const ContextCapability = z.enum(['explore', 'explain', 'research', 'decide', 'plan', 'act', 'review']);
export type ContextCapability = z.output<typeof ContextCapability>;

export const AudienceKind = z.enum(['private', 'team', 'room', 'external', 'public']);
export type AudienceKind = z.output<typeof AudienceKind>;

/**
 * Who will see the answer. Participants are forbidden for public, exactly one for private,
 * required for room and external, and optional for team. `evidencePermitted` compares this list
 * and `context_id` with each evidence label.
 */
export const ContextAudience = closed({
  kind: AudienceKind,
  participant_ids: list(BoundedId, 0, 500).default([]),
  context_id: BoundedId.optional(),
}).superRefine(({ kind, participant_ids, context_id }, context) => {
  if (kind === 'public' && participant_ids.length > 0) {
    refuse(context, ['participant_ids'], 'public audiences cannot name private participants');
  }
  if (kind === 'private' && participant_ids.length !== 1) {
    refuse(context, ['participant_ids'], 'private audiences must name exactly one recipient');
  }
  // Private, team and public audiences are finished here. The two checks below are independent, so
  // `{ kind: 'external' }` alone gives two issues.
  if (kind !== 'room' && kind !== 'external') return;
  if (participant_ids.length === 0) refuse(context, ['participant_ids'], `${kind} audiences must name every recipient`);
  if (context_id === undefined) refuse(context, ['context_id'], `${kind} audiences require an exact context boundary`);
});
export type ContextAudience = z.output<typeof ContextAudience>;

/**
 * A manifest may name the same context as both home and policy anchor, but must not name one
 * context at two revisions or link it twice. `focus` may be null yet cannot be left out, so a
 * request has to say that it has none.
 */
export const ContextManifest = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  account_id: Uuid,
  /** The context that the request starts from. */
  home: ContextRef,
  /** The context whose policy governs the request. */
  policy_anchor: ContextRef,
  linked_contexts: list(ContextRef, 0, 64).default([]),
  focus: ContextFocus.nullable(),
  capability: ContextCapability,
  audience: ContextAudience,
  /** The revision of access control under which the manifest was authorized. */
  acl_revision: text(1, 256),
}).superRefine((manifest, context) => {
  // Order matters: home comes first, so a later conflict is reported on the policy anchor or
  // linked entry and not on home.
  const places = [
    { path: ['home'], ref: manifest.home },
    { path: ['policy_anchor'], ref: manifest.policy_anchor },
    ...manifest.linked_contexts.map((ref, index) => ({ path: ['linked_contexts', index], ref })),
  ];
  const firstPlaces = new Map<string, { location: string; revision: string | undefined }>();
  for (const { path, ref } of places) {
    // This key leaves the revision out. With the revision in it, `r1` and `r2` of one context
    // would look like two contexts and the conflict would go unseen.
    const key = contextIdentityKey(ref);
    const location = path.join('.');
    const first = firstPlaces.get(key);
    if (!first) {
      // Stored once and never replaced, so later places are all compared with the first. An absent
      // revision counts as a value: home at `r1` and an anchor without one conflict.
      firstPlaces.set(key, { location, revision: ref.revision });
    } else if (first.revision !== ref.revision) {
      refuse(context, path, `context ${key} has conflicting revisions in ${first.location} and ${location}`);
    } else if (path[0] === 'linked_contexts') {
      // Reached when the revision agrees. A policy anchor equal to home passes without an issue; a
      // linked context that repeats an earlier place adds nothing and is refused.
      refuse(context, path, `duplicate linked context ${key}`);
    }
  }
});
export type ContextManifest = z.output<typeof ContextManifest>;

/** The distinct contexts of a manifest, in the order in which each is first named. */
export function manifestContexts({ home, policy_anchor, linked_contexts }: ContextManifest): ContextRef[] {
  // Setting a key again in a `Map` keeps its position but replaces its value. So if home and
  // anchor are the same context, the result has one entry, in home's place, holding the anchor's
  // reference. The key includes the revision, which separates nothing further in a parsed
  // manifest, where a context has one revision.
  const byKey = new Map([home, policy_anchor, ...linked_contexts].map((ref) => [contextRefKey(ref), ref]));
  return [...byKey.values()];
}

export const ActorRef = closed({ type: z.enum(['human', 'service', 'agent', 'end_user', 'connector']), id: BoundedId });
export type ActorRef = z.output<typeof ActorRef>;

/**
 * The actor is who makes the call, and `on_behalf_of` is a second, optional one. The credential
 * appears by id and scopes, not by its secret, and `scopes` has no default, so a credential
 * without any must say so with an empty list.
 */
export const ContextPrincipal = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  account_id: Uuid,
  actor: ActorRef,
  on_behalf_of: ActorRef.optional(),
  credential: closed({ id: BoundedId, scopes: list(NamespacedId, 0, 256), expires_at: OffsetTimestamp.optional() }),
  installation: closed({ id: BoundedId, trust: z.enum(['verified', 'reported']) }).optional(),
  /** An identity at an outside provider. */
  external: closed({
    provider: NamespacedId,
    tenant_id: BoundedId,
    subject_id: BoundedId,
    mapped_user_id: Uuid.optional(),
  }).optional(),
  session_id: BoundedId.optional(),
});
export type ContextPrincipal = z.output<typeof ContextPrincipal>;
