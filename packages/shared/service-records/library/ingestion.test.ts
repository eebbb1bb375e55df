/*
 * Starts from one acceptable record for each schema and lists changes to it, each with the issues
 * it must cause; a change with no issue listed must be accepted. The ingest cases cover the rules
 * between fields: the owner or project that a scope needs, the byte count, and the numbering of
 * chunks. The evidence cases cover the statuses that retrieval may return.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ResourceEvidence, ResourceIngest } from './ingestion.ts';

const id = crypto.randomUUID();
const content = { content: 'abc', content_sha256: 'a'.repeat(64) };
const locator = { kind: 'whole' };
const resource = {
  ...content,
  resource_id: id,
  kind: 'text',
  title: 'A note',
  canonical_uri: null,
  source_revision: '1',
  rights_basis: 'my own',
  license: null,
  observed_at: '2026-03-01T12:00:00Z',
};

/**
 * Gives each chunk a fresh ID, so cases about ordinals cannot also break the rule on unique IDs.
 */
function chunksNumbered(...ordinals: number[]) {
  return ordinals.map((ordinal) => ({ ...content, id: crypto.randomUUID(), ordinal, excerpt: 'abc', locator }));
}

const ingest = {
  ...resource,
  version: 1,
  ingest_id: 'i1',
  account_id: id,
  project_id: null,
  owner_id: null,
  scope: 'team',
  mime_type: 'text/plain',
  byte_size: 3,
  provenance: {},
  chunks: chunksNumbered(0, 1),
};
const outOfOrder = (index: number) => `chunks.${index}.ordinal: chunk ordinals must be unique and contiguous from zero`;

// The byte size stays 3 in the content cases. "abé" takes 1 + 1 + 2 = 4 bytes and is refused,
// while "e" with a combining accent takes 1 + 2 = 3 and passes. A lone surrogate is encoded as the
// replacement character, which is also 3 bytes. For ordinals 1, 1 the first chunk is refused for
// its place and the second only as a repeat.
describeRecord('ResourceIngest', ResourceIngest, ingest, [
  [{ scope: 'project' }, 'project_id: project-scoped resources require project_id'],
  [{ scope: 'project', project_id: id }],
  [{ scope: 'private' }, 'owner_id: private resources require owner_id'],
  [{ scope: 'private', owner_id: id }],
  [{ content: 'abé' }, 'byte_size: byte_size does not match normalized UTF-8 content'],
  [{ content: 'e\u0301' }],
  [{ content: '\ud800' }],
  [{ content: '', byte_size: 0 }],
  [{ 'chunks.0.id': id, 'chunks.1.id': id }, 'chunks.1.id: chunk ids must be unique'],
  [{ chunks: chunksNumbered(0, 2) }, outOfOrder(1)],
  [{ chunks: chunksNumbered(1, 0) }, outOfOrder(0), outOfOrder(1)],
  [{ chunks: chunksNumbered(1, 1) }, outOfOrder(0), outOfOrder(1)],
]);

const evidence = {
  ...resource,
  evidence_id: 'e1',
  resource_version_id: id,
  chunk_id: id,
  context_type: 'project',
  context_id: 'home',
  locator,
  occurred_at: null,
  authority: 'verified',
  resource_status: 'active',
  version_status: 'active',
  audience: 'team',
  classification: 'internal',
};

describeRecord('ResourceEvidence', ResourceEvidence, evidence, [
  [{ audience: 'private', authorized_principal_ids: ['ann', 'bo'] }],
  [{ resource_status: 'deleted' }, 'resource_status: *'],
  [{ version_status: 'superseded' }, 'version_status: *'],
]);
