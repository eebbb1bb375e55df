/** How a task passes to another agent: a frozen bundle, what it may still read live, and what it may do. */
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
  refuse,
  repeatsIn,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';
import { ContextBundle } from './bundle.ts';
import { ActorRef } from './manifest.ts';

/**
 * At least one permission is required, so a reference that allows nothing must be left out of the
 * list instead.
 */
export const LiveRef = closed({
  context_ref: ContextRef,
  permissions: list(z.enum(['read', 'comment', 'write', 'execute', 'delegate']), 1, 5),
  refresh_policy: z.enum(['never', 'on_open', 'on_demand']),
});
export type LiveRef = z.output<typeof LiveRef>;

/**
 * The hash and audit id are repeated outside the bundle and must agree with it. Permissions start
 * closed: `scopes` must be given, even if empty, and the other grants default to empty lists or
 * false.
 */
export const ContextHandoff = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  handoff_id: BoundedId,
  created_at: OffsetTimestamp,
  expires_at: OffsetTimestamp.optional(),
  from: ActorRef,
  to: closed({ agent_id: BoundedId.optional(), agent_kind: NamespacedId }),
  task: text(1, 16_000),
  frozen_bundle: ContextBundle,
  resolver_audit_id: BoundedId,
  manifest_hash: Sha256Digest,
  live_refs: list(LiveRef, 0, 128).default([]),
  permissions: closed({
    scopes: list(NamespacedId, 0, 256),
    provider_ids: list(NamespacedId, 0, 128).default([]),
    action_ids: list(NamespacedId, 0, 128).default([]),
    may_refresh_bundle: z.boolean().default(false),
    may_delegate: z.boolean().default(false),
  }),
}).superRefine(({ frozen_bundle, manifest_hash, resolver_audit_id, live_refs }, context) => {
  if (frozen_bundle.manifest_hash !== manifest_hash) {
    refuse(context, ['manifest_hash'], 'handoff manifest_hash must match the frozen bundle');
  }
  // A bundle may carry no audit id, and then the handoff's own stands unchecked; a conflict needs
  // both to be present.
  if (frozen_bundle.resolver_audit_id !== undefined && frozen_bundle.resolver_audit_id !== resolver_audit_id) {
    refuse(context, ['resolver_audit_id'], 'handoff audit must match the frozen bundle audit');
  }
  // The key includes the revision, so one context may be listed at `r1` and again at `r2`. The
  // same revision twice is refused even if permissions differ, as it would be unclear which entry
  // applies.
  const keys = live_refs.map(({ context_ref }) => contextRefKey(context_ref));
  for (const [index, key] of repeatsIn(keys, (key) => key)) {
    refuse(context, ['live_refs', index, 'context_ref'], `duplicate live reference ${key}`);
  }
});
export type ContextHandoff = z.output<typeof ContextHandoff>;
