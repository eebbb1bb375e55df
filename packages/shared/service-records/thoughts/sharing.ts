/** How a thought reaches beyond its map: by a share link, as a to-do or goal whose outcome is reviewed, as a decision. */
import { z } from 'zod';
import {
  ClientKey,
  closed,
  int,
  list,
  OffsetTimestamp,
  oneOf,
  SafeCount,
  Sha256Hex,
  text,
  trimmedText,
  Uuid,
} from '../../contracts/fields.ts';

/**
 * Without a span a new link gets 7 days; only 1, 7 and 30 are accepted, so 14 fails. The other
 * fields of `create` have no default and stay undefined when left out.
 */
export const ShareLinkAction = oneOf('action', {
  create: {
    expires_in_days: z.literal([1, 7, 30]).default(7),
    allow_template: z.boolean().optional(),
    preview_sha256: Sha256Hex.optional(),
  },
  revoke: { id: Uuid },
});
export type ShareLinkAction = z.output<typeof ShareLinkAction>;

/**
 * `expires_at` may be null although `create` offers only spans that end, so readers must handle a
 * link without an end date.
 */
const ShareLink = closed({
  id: Uuid,
  created_at: OffsetTimestamp,
  expires_at: OffsetTimestamp.nullable(),
  revoked_at: OffsetTimestamp.nullable(),
  allow_template: z.boolean().optional(),
});

/**
 * The pattern ends in `*` and would accept an empty text; the length of 32 to 128 comes from
 * `text`, so keep both checks. The allowed characters need no escaping in a URL.
 */
export const ShareLinks = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  /** Of a link that was just created. */
  token: text(32, 128)
    .regex(/^[A-Za-z0-9_-]*$/)
    .nullable(),
  links: list(ShareLink),
});
export type ShareLinks = z.output<typeof ShareLinks>;

/**
 * Shared by the request, its receipt, the linked documents and the converted items, so a new kind
 * is accepted in all four at once.
 */
const ConvertedKind = z.enum(['todo', 'goal']);

/**
 * Leave `completion_criteria` out when there are none, as an empty list is refused.
 * `expected_revision` may be 0 here, unlike in DecisionRequest, where it starts at 1.
 */
export const ConvertRequest = closed({
  target: ConvertedKind,
  expected_revision: SafeCount,
  idempotency_key: ClientKey,
  outcome: trimmedText(1, 2000).optional(),
  completion_criteria: list(trimmedText(1, 500), 1, 20).optional(),
});
export type ConvertRequest = z.output<typeof ConvertRequest>;

export const ConvertReceipt = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  thought_id: Uuid,
  document_id: Uuid,
  target: ConvertedKind,
  replayed: z.boolean(),
});
export type ConvertReceipt = z.output<typeof ConvertReceipt>;

/**
 * The two actions name different things: `link` takes the id of the document, `unlink` the id of
 * the link itself, which is `id` and not `document_id` in a DocumentLink.
 */
export const DocumentLinkAction = oneOf('action', { link: { document_id: Uuid }, unlink: { id: Uuid } });
export type DocumentLinkAction = z.output<typeof DocumentLinkAction>;

const DocumentLink = closed({
  id: Uuid,
  document_id: Uuid,
  title: z.string(),
  kind: ConvertedKind,
  created_at: OffsetTimestamp,
  reviews: list(closed({ id: Uuid, created_at: OffsetTimestamp })),
});

export const LinkedDocuments = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  thought_id: Uuid,
  can_manage: z.boolean(),
  can_convert: z.boolean(),
  links: list(DocumentLink),
});
export type LinkedDocuments = z.output<typeof LinkedDocuments>;

export const ConvertedItems = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  thought_id: Uuid,
  items: list(closed({ id: Uuid, title: z.string(), kind: ConvertedKind })),
});
export type ConvertedItems = z.output<typeof ConvertedItems>;

/**
 * An omitted `note` parses to null, while an empty text is kept as it is, so code that asks
 * whether there is a note must consider both.
 */
export const OutcomeReviewRequest = closed({
  idempotency_key: ClientKey,
  verdict: z.enum(['held', 'broke', 'inconclusive']),
  note: text(0, 4000).nullable().default(null),
});
export type OutcomeReviewRequest = z.output<typeof OutcomeReviewRequest>;

/**
 * `legacy_receipt` can't be false, so a new receipt has to leave it out. `command_receipt_id` may
 * be null whether or not that mark is present.
 */
export const OutcomeReviewReceipt = closed({
  version: z.literal(2),
  review_id: Uuid,
  root_thought_id: Uuid,
  replayed: z.boolean(),
  command_receipt_id: Uuid.nullable(),
  /** Only on receipts of the older form. */
  legacy_receipt: z.literal(true).optional(),
});
export type OutcomeReviewReceipt = z.output<typeof OutcomeReviewReceipt>;

/**
 * The two comparisons must agree: with neither question field it is true === true and passes, with
 * only `question_id` it is false === true and fails. The rule spans two fields, so it can't sit on
 * either one and its issue names no path.
 */
export const DecisionRequest = closed({
  expected_revision: int(1),
  idempotency_key: text(1, 120),
  chosen_direction: trimmedText(1, 2000).optional(),
  rationale: trimmedText(1, 6000).optional(),
  supersedes_document_id: Uuid.optional(),
  question_id: Uuid.optional(),
  question_revision: int(1).optional(),
}).refine(
  ({ question_id, question_revision }) => (question_id === undefined) === (question_revision === undefined),
  'Question identity and revision are required together',
);
export type DecisionRequest = z.output<typeof DecisionRequest>;

/**
 * `question_id` and `question_revision_id` are nullable because a request may come without a
 * question. `cursor` starts at 1, so 0 never appears as a valid position.
 */
export const DecisionReceipt = closed({
  version: z.literal(2),
  root_thought_id: Uuid,
  thought_id: Uuid,
  thought_revision_id: Uuid,
  document_id: Uuid,
  document_version_id: Uuid,
  projection_id: Uuid,
  question_id: Uuid.nullable(),
  question_revision_id: Uuid.nullable(),
  command_receipt_id: Uuid,
  cursor: int(1),
  replayed: z.boolean(),
});
export type DecisionReceipt = z.output<typeof DecisionReceipt>;
