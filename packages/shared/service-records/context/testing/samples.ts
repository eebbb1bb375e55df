/** Good values of the records that other records hold, with nothing in them that may be left out. */
export const uuid = '00000000-0000-0000-0000-000000000001';
/**
 * A SHA-256 digest written in hex has 64 digits, and a is one of them. The value is fixed, so the
 * hashes in the samples below are not computed from their contents.
 */
export const digest = 'a'.repeat(64);
export const otherDigest = 'b'.repeat(64);
/**
 * The offset is not Z, so the samples also show that a local offset is accepted.
 */
export const time = '2026-03-01T12:00:00+01:00';

export const home = { type: 'project', id: 'home', revision: 'r1' };
/**
 * Unlike home it has no revision.
 */
export const elsewhere = { type: 'project', id: 'elsewhere' };

/**
 * home and policy_anchor are the same object, and other samples hold it too, so a test should copy
 * a sample and not change it in place.
 */
export const manifest = {
  version: 1,
  account_id: uuid,
  home,
  policy_anchor: home,
  focus: null,
  capability: 'explore',
  audience: { kind: 'team' },
  acl_revision: 'acl1',
};

export const principal = {
  version: 1,
  account_id: uuid,
  actor: { type: 'human', id: 'ann' },
  credential: { id: 'token', scopes: ['context:read'] },
};

export const security = { audience: 'team', classification: 'internal', acl_revision: 'acl1' };

export const evidence = {
  version: 1,
  id: 'e1',
  provider_id: 'index',
  context_ref: home,
  kind: 'note',
  title: 'A note',
  content: '',
  provenance: { retrieved_at: time, content_hash: digest },
  security,
};

export const bundle = {
  version: 1,
  bundle_id: digest,
  stage: 'resolved',
  manifest,
  manifest_hash: digest,
  query: 'How do we deploy?',
  requested_kinds: [],
  created_at: time,
  evidence: [evidence],
  coverage: [],
  receipts: [],
};
