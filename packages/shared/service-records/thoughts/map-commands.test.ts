/*
 * Checks which map changes are accepted and what is reported for the rest. One valid batch holds
 * every command type except the two proposal reviews, and each case alters it by path and lists
 * the issues expected; a case that lists none must pass. The cases address commands by position,
 * so the order of the list matters. Layout patches and the defaults of a new thought are checked
 * apart from the batch.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { LayoutPatch, MapCommand, MapCommandBatch } from './map-commands.ts';
import { id, position, size, times } from './testing/examples.ts';

/**
 * Key `a` is used again below: the placement refers to it, and the duplicate cases repeat it.
 */
const create = { type: 'thought.create', key: 'a', title: 'Idea' };
const accept = { type: 'proposal.accept', id };
const guard = { kind: 'thought', id, revision: 1 };
/**
 * New commands belong at the end, because cases such as `commands.8.body` count positions from 0.
 * The handle `unknown` names no creation and still passes, and the empty body, the null parent and
 * the false flag all count as changes.
 */
const commands = [
  create,
  { type: 'thought.update', id, patch: { body: '' } },
  {
    type: 'relation.create',
    key: 'b',
    source: { id },
    target: { created: 'unknown' },
    relation: 'answers',
    label: null,
  },
  { type: 'placement.create', key: 'c', thought: { created: 'a' }, position },
  { type: 'placement.update', id, patch: { parent_id: null } },
  { type: 'resource.link', key: 'd', resource_id: id, thought: { id } },
  { type: 'resource_placement.update', id, patch: { collapsed: false } },
  { type: 'canvas_element.create', key: 'e', kind: 'frame', position, size },
  { type: 'canvas_element.update', id, patch: {}, body: '' },
  { type: 'canvas_connector.create', key: 'f', source_id: id, target_id: id },
  ...['thought', 'relation', 'placement', 'canvas_element', 'canvas_connector'].map((kind) => ({
    type: `${kind}.archive`,
    id,
  })),
  { type: 'resource.unlink', id },
];
const batch = {
  version: 2,
  root_thought_id: id,
  base_cursor: 0,
  idempotency_key: 'k',
  preconditions: [guard],
  commands,
};

const REPEATED_KEY = 'duplicate creation key';
const NOT_ALONE = 'proposal review must be its own atomic batch';

// Repetitions are reported one by one, so three creations with one key give two issues. Keys are
// compared after trimming but with case kept: ` a ` clashes with `a`, while `A` does not. A
// precondition clashes on kind and id even if its revision differs. The last case shows that an
// error inside a command does not hide one of the whole batch.
describeRecord('MapCommandBatch', MapCommandBatch, batch, [
  [{ commands: [] }, 'commands: *'],
  [{ commands: times(51, { type: 'thought.archive', id }) }, 'commands: *'],
  [{ 'commands.0': null }, 'commands.0: *'],
  [{ 'commands.0.title': '  ' }, 'commands.0.title: *'],
  [{ 'commands.1.patch': {} }, 'commands.1.patch: empty patch'],
  [{ 'commands.2.source': { id, created: 'a' } }, 'commands.2.source: *'],
  [{ 'commands.4.patch': {} }, 'commands.4.patch: empty patch'],
  [{ 'commands.6.patch': {} }, 'commands.6.patch: empty patch'],
  [{ 'commands.8.body': undefined }, 'commands.8.patch: Canvas content or layout is required'],
  [{ 'commands.8.body': undefined, 'commands.8.patch': { order: 0 } }],
  [{ 'commands.9.key': ' a ' }, REPEATED_KEY],
  [{ 'commands.9.key': 'A' }],
  [{ commands: times(3, create) }, REPEATED_KEY, REPEATED_KEY],
  [{ commands: [accept] }],
  [{ commands: [accept, create, { type: 'proposal.reject', id }] }, NOT_ALONE, NOT_ALONE],
  [{ 'preconditions.1': { ...guard, revision: 2 } }, 'duplicate entity precondition'],
  [{ 'preconditions.1': { ...guard, kind: 'relation' } }],
  [{ 'commands.1.patch': {}, 'commands.2.key': 'a' }, 'commands.1.patch: empty patch', REPEATED_KEY],
]);

// `order` takes fractions, which leaves room between two neighbours, while `z_index` takes whole
// numbers up to 100,000.
describeRecord('LayoutPatch', LayoutPatch, { order: 0.5, z_index: 100_000 }, [
  [{ z_index: 100_001 }, 'z_index: *'],
  [{ z_index: 0.5 }, 'z_index: *'],
  [{ more: 1 }, '*'],
]);

test('a new thought is a plain one with an empty body', () => {
  expect(MapCommand.parse({ ...create, title: ' Idea ' })).toEqual({ ...create, body: '', kind: 'thought' });
});
