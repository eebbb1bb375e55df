/** People on the same map: who looks at it now, what they comment, and which role each has in a room. */
import { z } from 'zod';
import {
  closed,
  int,
  list,
  OffsetTimestamp,
  oneOf,
  open,
  Sha256Hex,
  text,
  trimmedText,
  Uuid,
} from '../../contracts/fields.ts';
import { ACCOUNT_ROLES } from '../../documents/vocabularies.ts';
import { ThoughtScope } from './map-snapshots.ts';

/**
 * A bare `{ session_id }` is a full request: `action` then parses to 'touch' and
 * `selected_thought_id` to null. Leaving has to be said outright with 'leave'.
 */
export const PresenceTouch = closed({
  session_id: Uuid,
  action: z.enum(['touch', 'leave']).default('touch'),
  selected_thought_id: Uuid.nullable().default(null),
});
export type PresenceTouch = z.output<typeof PresenceTouch>;

/**
 * The list holds at most 100 people, so with 130 present the sender has to cut it to 100 and set
 * `more`; a longer list fails to parse.
 */
export const PresenceView = closed({
  root_thought_id: Uuid,
  expires_at: OffsetTimestamp.nullable(),
  participants: list(closed({ user_id: Uuid, name: z.string(), last_seen_at: OffsetTimestamp }), 0, 100),
  /** There are more participants than listed. */
  more: z.boolean(),
});
export type PresenceView = z.output<typeof PresenceView>;

/**
 * Shared by `create` and `edit`, so a body that can be created can also be saved again by an edit.
 * At least one character other than white space is needed.
 */
const CommentBody = trimmedText(1, 5000);
/**
 * Plain fields rather than a schema, so that `edit` and `resolve` can spread them and add their
 * own, while `archive` uses them as they are. `expected_revision` starts at 1, like the `revision`
 * of a comment.
 */
const existingComment = { comment_id: Uuid, expected_revision: int(1) };

/**
 * The value of `action` picks the set of fields, and the last argument adds the subject and the
 * idempotency key to each of them. `create` names no revision because there is no comment yet. Its
 * `parent_comment_id` may be absent or null, so readers must handle both.
 */
export const CommentAction = oneOf(
  'action',
  {
    create: { body: CommentBody, parent_comment_id: Uuid.nullish() },
    edit: { ...existingComment, body: CommentBody },
    archive: existingComment,
    resolve: { ...existingComment, resolved: z.boolean() },
  },
  { subject_thought_id: Uuid, idempotency_key: text(1, 96) },
);
export type CommentAction = z.output<typeof CommentAction>;

/**
 * `revision` has the same range as `expected_revision`, so the number returned here fits the next
 * action on that comment.
 */
export const CommentReceipt = closed({
  comment_id: Uuid,
  subject_thought_id: Uuid,
  revision: int(1),
  archived: z.boolean(),
  replayed: z.boolean(),
});
export type CommentReceipt = z.output<typeof CommentReceipt>;

const CommentRevision = closed({
  revision: int(1),
  body: z.string(),
  authored_by: Uuid,
  author_name: z.string(),
  created_at: z.string(),
});

/**
 * `revisions` is capped at 20 but `revision` is not, so a comment at revision 25 can't carry its
 * whole history here. Don't take the length of the list for the revision number.
 */
const Comment = closed({
  id: Uuid,
  parent_comment_id: Uuid.nullable(),
  body: z.string(),
  revision: int(1),
  created_by: Uuid,
  author_name: z.string(),
  can_edit: z.boolean(),
  created_at: z.string(),
  updated_at: z.string(),
  edited_at: z.string().nullable(),
  resolved_at: z.string().nullable(),
  revisions: list(CommentRevision, 0, 20),
});

/** Its times are plain texts: the service promises no format for them. */
export const CommentThreadPage = closed({
  root_thought_id: Uuid,
  subject_thought_id: Uuid,
  subject_title: z.string(),
  can_comment: z.boolean(),
  next_cursor: z.string().nullable(),
  comments: list(Comment, 0, 50),
});
export type CommentThreadPage = z.output<typeof CommentThreadPage>;

export const RoomRole = z.enum(['owner', 'editor', 'commenter', 'viewer']);
export type RoomRole = z.output<typeof RoomRole>;

/**
 * `close` has no fields of its own and needs only the `expected_version` that goes with each
 * action. `set` takes any RoomRole, 'owner' included.
 */
export const RoomMemberAction = oneOf(
  'action',
  { set: { user_id: Uuid, role: RoomRole }, remove: { user_id: Uuid }, close: {} },
  { expected_version: Sha256Hex },
);
export type RoomMemberAction = z.output<typeof RoomMemberAction>;

/**
 * A participant has a `role` from RoomRole, a candidate an `account_role` from ACCOUNT_ROLES.
 * These are separate vocabularies, so one can't be copied into the other.
 */
export const RoomMembership = open({
  thought_id: Uuid,
  title: z.string(),
  scope: ThoughtScope,
  /** Of the membership, not of this record's form. An action names it as its `expected_version`. */
  version: Sha256Hex,
  is_room: z.boolean(),
  can_manage: z.boolean(),
  can_leave: z.boolean(),
  participants: list(open({ user_id: Uuid, name: z.string(), role: RoomRole, is_creator: z.boolean() })),
  candidates: list(open({ user_id: Uuid, name: z.string(), account_role: z.enum(ACCOUNT_ROLES) })),
});
export type RoomMembership = z.output<typeof RoomMembership>;
