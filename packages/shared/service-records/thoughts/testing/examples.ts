/**
 * Holds the sample values that the tests of these records share, from single ids up to a whole map
 * snapshot. Nearly all samples reuse one id, so the relation and the connector point from a thing
 * to itself; they show the shape of a record, not a sensible map.
 */
export const id = '11111111-1111-4111-8111-111111111111';
export const otherId = '22222222-2222-4222-8222-222222222222';
/**
 * 64 characters that are all hex digits, the written length of a SHA-256 digest.
 */
export const digest = 'a'.repeat(64);
export const time = '2026-01-05T10:00:00+01:00';
export const position = { x: 0, y: 0 };
export const size = { width: 80, height: 40 };

/**
 * Repeats the same object rather than copying it, so changing one entry changes them all. A count
 * of 0 gives an empty list.
 */
export function times<T>(count: number, item: T): T[] {
  return Array.from({ length: count }, () => item);
}

export const thought = {
  id,
  account_id: id,
  project_id: null,
  created_by: id,
  scope: 'personal',
  title: '',
  body: '',
  kind: 'thought',
  workflow_status: 'active',
  authority: 'authored',
  revision: 0,
  current_revision_id: id,
  updated_at: time,
};

/**
 * `order` and `z_index` are fractions on purpose of range: the sample would fail if either had to
 * be a whole number.
 */
const layout = { id, revision: 0, position, size, parent_id: null, collapsed: false, order: 0.5, z_index: 0.5 };

export const snapshot = {
  version: 2,
  root: thought,
  cursor: 0,
  revision_token: 't',
  thoughts: [thought],
  relations: [{ id, revision: 0, source_thought_id: id, target_thought_id: id, relation: 'expands', label: null }],
  placements: [{ ...layout, thought_id: id }],
  resources: [
    { id, title: '', kind: 'pdf', current_version_id: null, canonical_uri: null, status: '', coverage: 'pending' },
  ],
  resource_placements: [{ ...layout, resource_id: id, thought_id: id }],
  canvas_elements: [{ ...layout, kind: 'frame', body: '' }],
  canvas_connectors: [{ id, revision: 0, source_id: id, target_id: id, label: '' }],
  capabilities: { read: true, edit: false, comment: false },
};
