/** The list of a user's thoughts, a question to the assistant about one, and the changes that it proposes. */
import { z } from 'zod';
import {
  ClientKey,
  closed,
  int,
  list,
  OffsetTimestamp,
  SafeCount,
  Sha256Hex,
  text,
  trimmedText,
  Uuid,
  unique,
} from '../../contracts/fields.ts';
import { EntityPrecondition, MapCommand } from './map-commands.ts';
import { Importance, ThoughtScope } from './map-snapshots.ts';

/** The last item of the previous page. */
export const ListCursor = closed({ updated_at: OffsetTimestamp, id: Uuid });
export type ListCursor = z.output<typeof ListCursor>;

/**
 * `{}` is a valid query: the 30 most 'recent' thoughts from the start of the list. For the next
 * page, send the `next_cursor` of the last one as `cursor`.
 */
export const ThoughtListQuery = closed({
  query: trimmedText(0, 160).default(''),
  filter: z.enum(['recent', 'personal', 'team', 'project', 'starred', 'rooms', 'archived']).default('recent'),
  limit: int(1, 100).default(30),
  cursor: ListCursor.nullable().default(null),
});
export type ThoughtListQuery = z.output<typeof ThoughtListQuery>;

/**
 * `title`, `summary` and `tags` may be empty texts, so a reader needs its own fallback for
 * display. `due_dates` can hold a day that doesn't exist, such as 2025-13-45; check before turning
 * one into a date.
 */
const ListedThought = closed({
  id: Uuid,
  title: text(0, 500),
  summary: text(0, 320),
  scope: ThoughtScope,
  project_id: Uuid.nullable(),
  created_by: Uuid,
  is_room: z.boolean(),
  importance: Importance,
  revision: SafeCount,
  updated_at: OffsetTimestamp,
  from_ask: z.boolean(),
  tags: list(text(0, 40), 0, 4),
  /** Only their shape is checked, not the calendar. */
  due_dates: list(z.string().regex(/^\d{4}-\d{2}-\d{2}$/), 0, 12),
  card_count: SafeCount,
  connection_count: SafeCount,
  can_edit_workspace: z.boolean(),
  can_edit_thought: z.boolean(),
});

/**
 * The cap of 100 items equals the highest `limit` of a query, so raise both together. Stop at a
 * null `next_cursor`: sent back as `cursor`, null asks for the first page again.
 */
export const ThoughtListPage = closed({
  version: z.literal(2),
  items: list(ListedThought, 0, 100),
  next_cursor: ListCursor.nullable(),
});
export type ThoughtListPage = z.output<typeof ThoughtListPage>;

/**
 * These don't match the filters one to one: 'recent', 'project' and 'archived' have no count here.
 */
export const ThoughtListCounts = closed({
  all: SafeCount,
  starred: SafeCount,
  rooms: SafeCount,
  team: SafeCount,
  personal: SafeCount,
});
export type ThoughtListCounts = z.output<typeof ThoughtListCounts>;

/**
 * `focus` and `context` may be left out, but a `context` needs both of its fields; `resource_ids`
 * may be empty, holds at most 8 and no id twice. `audience` has no default, so the client must
 * always state who the question is for.
 */
export const AskRequest = closed({
  version: z.literal(2),
  thought_id: Uuid,
  focus: closed({ kind: z.enum(['thought', 'resource']), id: Uuid }).optional(),
  context: closed({
    scope: z.enum(['selected', 'branch', 'workspace']),
    resource_ids: unique(list(Uuid, 0, 8), (id) => id, 'duplicate resource'),
  }).optional(),
  capability: z.enum([
    'explore',
    'research',
    'plan',
    'review',
    'explain',
    'decide',
    'refine',
    'tag',
    'branch',
    'handoff',
  ]),
  audience: z.enum(['private', 'team', 'public']),
  message: trimmedText(1, 20_000),
  presentation: z
    .enum([
      'default',
      'explain-like-tovik',
      'hope',
      'simple',
      'teach',
      'peer',
      'expert',
      'executive',
      'concise',
      'challenge',
    ])
    .default('default'),
  /** Of the context that the client saw. */
  expected_context_hash: Sha256Hex.optional(),
  idempotency_key: ClientKey,
});
export type AskRequest = z.output<typeof AskRequest>;

/**
 * Also used by the conversation and citation records in workspace-views.ts. A changed limit must
 * hold there too, or a citation that a proposal accepts could not be shown later.
 */
export const CitationText = text(1, 1024);

/** Each command keeps its own rule; the rules of a batch do not apply to these lists. */
export const AskProposal = closed({
  version: z.literal(1),
  id: Uuid,
  root_thought_id: Uuid,
  assist_run_id: Uuid,
  revision: SafeCount,
  context_bundle_id: Sha256Hex,
  context_bundle_sha256: Sha256Hex,
  preconditions: list(EntityPrecondition),
  commands: list(MapCommand, 1, 50),
  citations: list(CitationText, 0, 100),
  status: z.enum(['pending', 'accepted', 'rejected', 'expired', 'stale']),
  expires_at: OffsetTimestamp,
  acceptance_receipt_id: Uuid.nullable(),
});
/**
 * `status` and `acceptance_receipt_id` are checked separately, so the type allows a null receipt
 * with any status, 'accepted' included. Check for null before using it.
 */
export type AskProposal = z.output<typeof AskProposal>;
