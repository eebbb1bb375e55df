/** A task sent from a thought map to one of the user's agents, with the map's context frozen. */
import { z } from 'zod';
import { closed, passing, Sha256Hex, text, trimmedText, Uuid } from '../../contracts/fields.ts';
import { AGENT_HOSTS } from '../../documents/vocabularies.ts';

export const ThoughtHandoffRequest = closed({
  version: z.literal(2),
  idempotency_key: text(1, 160),
  task: trimmedText(1, 8192),
  target_agent_installation_id: Uuid,
  focus_thought_id: Uuid.optional(),
  /** The map's context as the user saw it. */
  context_revision_token: Sha256Hex,
});
export type ThoughtHandoffRequest = z.output<typeof ThoughtHandoffRequest>;

export const ThoughtHandoff = passing({
  version: z.literal(2),
  kind: z.literal('thought_handoff_v2'),
  id: Uuid,
  root_thought_id: Uuid,
  project_id: Uuid.nullable(),
  target_agent_installation_id: Uuid,
  target_agent_kind: z.enum(AGENT_HOSTS),
  task: z.string(),
  status: z.enum(['preparing', 'pending', 'accepted', 'completed', 'cancelled']),
  context_bundle_id: Sha256Hex.nullable(),
  context_revision_token: z.string(),
  /** What the agent is given. */
  packet_markdown: z.string().nullable(),
  /** The agent's session that took the handoff. */
  target_session_id: z.string().nullable(),
  created_at: z.string(),
  /** The map changed after the packet was prepared. */
  stale: z.boolean(),
  replayed: z.boolean().optional(),
});
export type ThoughtHandoff = z.output<typeof ThoughtHandoff>;
