/** The coding agent's side of the protocol: its session, its hook events, and how context is delivered to it. */
import { z } from 'zod';
import {
  BoundedId,
  CONTEXT_PROTOCOL_VERSION,
  closed,
  int,
  JsonObject,
  list,
  NamespacedId,
  OffsetTimestamp,
  Sha256Digest,
  text,
} from '../../contracts/fields.ts';

export const HostCapability = closed({
  name: NamespacedId,
  state: z.enum(['enabled', 'limited', 'blocked']),
  /** Whether the host enforces the state, only reports it, or it was derived. */
  source: z.enum(['enforced', 'reported', 'derived']),
  scope: text(1, 512).optional(),
});
export type HostCapability = z.output<typeof HostCapability>;

export const HostSession = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  host_kind: NamespacedId,
  host_instance_id: BoundedId,
  client_version: text(1, 128).optional(),
  session_id: BoundedId,
  cwd: text(1, 4096).optional(),
  git_remote: text(1, 1024).optional(),
  git_branch: text(1, 512).optional(),
  workspace_fingerprint: Sha256Digest.optional(),
  capabilities: list(HostCapability, 0, 256).default([]),
});
export type HostSession = z.output<typeof HostSession>;

export const HostEvent = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  event_id: BoundedId,
  event: z.enum(['session_start', 'user_prompt_submit', 'pre_tool_use', 'post_tool_use', 'stop']),
  occurred_at: OffsetTimestamp,
  host: HostSession,
  context_manifest_hash: Sha256Digest.optional(),
  payload: JsonObject.default({}),
});
export type HostEvent = z.output<typeof HostEvent>;

export const DeliveryCapabilities = closed({
  version: z.literal(CONTEXT_PROTOCOL_VERSION),
  modes: list(z.enum(['inline', 'bundle_handle', 'mcp_resource']), 1, 3),
  max_inline_bytes: int(1, 10_000_000),
  supports_manifest_invalidation: z.boolean(),
  supports_structured_citations: z.boolean(),
});
export type DeliveryCapabilities = z.output<typeof DeliveryCapabilities>;

/** It has no version, and may carry neither a text nor a resource. */
export const ContextDelivery = closed({
  manifest_hash: Sha256Digest,
  bundle_id: Sha256Digest.optional(),
  inline_markdown: text(0, 10_000_000).optional(),
  resource_uri: text(1, 4096).optional(),
});
export type ContextDelivery = z.output<typeof ContextDelivery>;
