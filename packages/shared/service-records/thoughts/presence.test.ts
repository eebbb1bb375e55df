/*
 * Checks the records for presence, comments and room members. Most examples are valid records that
 * are altered by path, with the expected issues beside each change. The action records differ by
 * their `action`, so several cases switch it and then add or remove members to suit. Unknown
 * members are refused in a comment action but silently dropped from a room membership, which is
 * why that one has a test of its own.
 */
import { expect, test } from 'vitest';
import { changed, describeRecord } from '../../contracts/testing/cases.ts';
import {
  CommentAction,
  CommentReceipt,
  CommentThreadPage,
  PresenceTouch,
  PresenceView,
  RoomMemberAction,
  RoomMembership,
} from './presence.ts';
import { digest, id, time, times } from './testing/examples.ts';

const user = { user_id: id, name: 'Ada' };

// A missing selection becomes null rather than staying undefined, so later code has one value to
// test for.
test('a session id alone is a touch with nothing selected', () => {
  expect(PresenceTouch.parse({ session_id: id })).toEqual({
    session_id: id,
    action: 'touch',
    selected_thought_id: null,
  });
});

/**
 * The valid view already holds the full 100 participants; index 100 is one too many.
 */
const seen = { ...user, last_seen_at: time };
const presence = { root_thought_id: id, expires_at: null, participants: times(100, seen), more: true };
describeRecord('PresenceView', PresenceView, presence, [[{ 'participants.100': seen }, 'participants: *']]);

/**
 * Each action has its own members. Creating refuses a comment id, editing an existing comment
 * needs its expected revision, and archiving and resolving pass once the body is taken out. The
 * key of 96 characters is the longest allowed.
 */
const create = { action: 'create', subject_thought_id: id, idempotency_key: 'k'.repeat(96), body: 'Yes' };
describeRecord('CommentAction', CommentAction, create, [
  [{ body: ' ' }, 'body: *'],
  [{ comment_id: id }, '*'],
  [{ idempotency_key: 'k'.repeat(97) }, 'idempotency_key: *'],
  [{ action: 'edit', comment_id: id }, 'expected_revision: *'],
  [{ action: 'archive', comment_id: id, expected_revision: 1, body: undefined }],
  [{ action: 'resolve', comment_id: id, expected_revision: 1, body: undefined, resolved: false }],
]);

describeRecord('CommentReceipt', CommentReceipt, {
  comment_id: id,
  subject_thought_id: id,
  revision: 1,
  archived: false,
  replayed: false,
});

/**
 * These members occur in a comment and in each of its revisions. The time `today` is accepted, so
 * no timestamp format is asked for.
 */
const written = { revision: 1, body: '', author_name: 'Ada', created_at: 'today' };
const comment = {
  ...written,
  id,
  parent_comment_id: null,
  created_by: id,
  can_edit: true,
  updated_at: 'today',
  edited_at: null,
  resolved_at: null,
  revisions: [{ ...written, authored_by: id }],
};
/**
 * The subject's title may be empty. A page takes 50 comments, and index 50 is the first one
 * refused.
 */
const page = { root_thought_id: id, subject_thought_id: id, subject_title: '', can_comment: true, next_cursor: null };
describeRecord('CommentThreadPage', CommentThreadPage, { ...page, comments: times(50, comment) }, [
  [{ 'comments.50': comment }, 'comments: *'],
]);

// Setting a member needs a user and a role. Removing refuses the role that is left over from the
// example, and closing passes with neither.
describeRecord(
  'RoomMemberAction',
  RoomMemberAction,
  { action: 'set', expected_version: digest, user_id: id, role: 'commenter' },
  [
    [{ role: 'admin' }, 'role: *'],
    [{ action: 'remove' }, '*'],
    [{ action: 'close', user_id: undefined, role: undefined }],
  ],
);

// The unknown member is put at the top and inside both lists, since each nested record has to drop
// it by itself. The result must equal the room as it was.
test('a room membership loses unknown members at every level', () => {
  const room = {
    thought_id: id,
    title: '',
    scope: 'team',
    version: digest,
    is_room: true,
    can_manage: true,
    can_leave: false,
    participants: [{ ...user, role: 'editor', is_creator: true }],
    candidates: [{ ...user, account_role: 'admin' }],
  };
  expect(RoomMembership.parse(changed(room, { more: 1, 'participants.0.more': 1, 'candidates.0.more': 1 }))).toEqual(
    room,
  );
});
