/*
 * Checks the shapes of map snapshots, incremental changes, and the requests and receipts for a
 * single thought or topic. Each schema gets one valid example, built from shared request and
 * receipt members, and most get altered copies with the issues they must raise. The examples sit
 * at the edge where there is one, such as 128 thoughts, so that one more entry fails.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import {
  MapChanges,
  MapChangesRequest,
  MapCommandReceipt,
  MapSnapshot,
  ThoughtArchiveReceipt,
  ThoughtArchiveRequest,
  ThoughtCreateRequest,
  ThoughtSettingsReceipt,
  ThoughtSettingsRequest,
  TopicDesignationReceipt,
  TopicDesignationRequest,
  TopicMembership,
} from './map-snapshots.ts';
import { id, snapshot, thought, time, times } from './testing/examples.ts';

const request = { version: 2, idempotency_key: 'k' };
const receipt = { version: 2, receipt_id: id, replayed: false };
const onThought = { ...receipt, thought_id: id, cursor: 1 };

// `resource_id` belongs to resource placements, so an ordinary placement refuses it. That shows
// the base layout stays closed after it is extended.
describeRecord('MapSnapshot', MapSnapshot, snapshot, [
  [{ 'capabilities.read': false }, 'capabilities.read: *'],
  [{ 'placements.0.resource_id': id }, 'placements.0: *'],
  [{ revision_token: '' }, 'revision_token: *'],
]);

// Index 128 is the 129th entry. The valid example repeats a single id, so the ids need not differ.
describeRecord('MapChangesRequest', MapChangesRequest, { version: 2, after_cursor: 0, thought_ids: times(128, id) }, [
  [{ 'thought_ids.128': id }, 'thought_ids: *'],
]);

const changes = { version: 2, root_thought_id: id, cursor: 1, requires_snapshot: false, missing_thought_ids: [] };
describeRecord('MapChanges', MapChanges, { ...changes, thoughts: times(128, thought) }, [
  [{ 'thoughts.128': thought }, 'thoughts: *'],
]);

/**
 * A created entry has just an id and a kind; revisions are reported under `changed`.
 */
const created = { a: { id, kind: 'thought' } };
describeRecord(
  'MapCommandReceipt',
  MapCommandReceipt,
  { ...receipt, root_thought_id: id, cursor: 1, created, changed: [] },
  [[{ 'created.a.revision': 1 }, 'created.a: *']],
);

/**
 * The rule works in both directions: a team home with a project id fails, and so does a project
 * home without one.
 */
const home = { scope: 'team', project_id: null };
describeRecord('ThoughtCreateRequest', ThoughtCreateRequest, { ...request, title: 'Idea', home }, [
  [{ 'home.project_id': id }, 'only a project home has a project ID'],
  [{ 'home.scope': 'project' }, 'only a project home has a project ID'],
  [{ home: { scope: 'project', project_id: id } }],
]);

/**
 * Importance 0 is a real change and not an empty patch. A patch cannot move a thought to the
 * `project` scope.
 */
const settings = { ...request, thought_id: id, expected_updated_at: time, patch: { importance: 0 } };
describeRecord('ThoughtSettingsRequest', ThoughtSettingsRequest, settings, [
  [{ patch: {} }, 'patch: empty patch'],
  [{ 'patch.scope': 'project' }, 'patch.scope: *'],
]);

/**
 * The receipt does accept the `project` scope that the patch refuses, since it reports where the
 * thought is.
 */
const settled = { ...onThought, updated_at: time, importance: 5, scope: 'project' };
describeRecord('ThoughtSettingsReceipt', ThoughtSettingsReceipt, settled, [[{ importance: 6 }, 'importance: *']]);

describeRecord('ThoughtArchiveRequest', ThoughtArchiveRequest, { ...request, thought_id: id, archived: true });
// The example is a restored thought, which has no archive time.
describeRecord('ThoughtArchiveReceipt', ThoughtArchiveReceipt, { ...onThought, archived: false, archived_at: null });

const designation = { ...request, root_thought_id: id, designate: true, expected_topic_revision: 0 };
describeRecord('TopicDesignationRequest', TopicDesignationRequest, designation);

describeRecord('TopicDesignationReceipt', TopicDesignationReceipt, {
  ...receipt,
  root_thought_id: id,
  is_topic: true,
  topic_revision: 1,
  connected_memberships: 0,
  archived_memberships: 0,
  changed: true,
});

/**
 * A membership has no `version` member, unlike the requests and receipts above, and refuses one.
 */
const membership = { id, topic_root_id: id, thought_id: id, parent_thought_id: id, placement_id: id, relation_id: id };
describeRecord('TopicMembership', TopicMembership, { ...membership, revision: 0 }, [[{ version: 2 }, '*']]);
