/*
 * Checks the bundle's schema, its defaults and the rules that tie its parts to its manifest. The
 * full bundle passes as it stands, and each change then breaks one agreement between evidence,
 * coverage or receipts and the manifest, or moves both sides so that they agree again. Another
 * test parses a bundle without the optional account to see what is filled in. The lanes of the
 * required core have a table of their own.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ContextBundle, RequiredCoreLane } from './bundle.ts';
import { bundle, digest, elsewhere, home, time } from './testing/samples.ts';

const provider = { provider_id: 'index', provider_version: '1' };
const omitted = { context_ref: home, reason_code: 'timeout' };
/**
 * Stands twice in the conflict below, to reach its minimum of two references; equal ones are not
 * refused.
 */
const evidence_ref = { provider_id: 'index', evidence_id: 'e1' };

/**
 * Passes because every context in its coverage is `home` and the receipt's 'acl1' is the
 * manifest's own ACL revision. A change to either in the samples has to be made here too.
 */
const fullBundle = {
  ...bundle,
  coverage: [
    {
      ...provider,
      status: 'partial',
      attempted_contexts: [home],
      covered_contexts: [home],
      omitted_contexts: [omitted],
      started_at: time,
      completed_at: time,
    },
  ],
  receipts: [{ ...provider, request_hash: digest, policy_revision: 'acl1', latency_ms: 0, retrieved_at: time }],
  conflicts: [
    { id: 'c1', kind: 'fact', summary: 'Two dates', evidence_refs: [evidence_ref, evidence_ref], status: 'unresolved' },
  ],
  omissions: [{ subject: { kind: 'required_core', lane: 'governance' }, reason_code: 'budget' }],
  retractions: [{ evidence_ref, reason_code: 'deleted', retracted_at: time }],
  safety: { status: 'clear', findings: [{ code: 'secret', severity: 'info' }] },
};

const evidenceOutside = 'evidence.0.context_ref: bundle evidence is outside the exact manifest contexts';
const coverageOutside = 'provider coverage is outside the exact manifest contexts';

// Evidence that is both elsewhere and of an old ACL revision gets the first refusal only, as the
// place is checked before the permission. Adding that place to the linked contexts makes it valid.
// A manifest moved to 'acl2' no longer agrees with the evidence nor with the receipt, and both are
// reported.
describeRecord('ContextBundle', ContextBundle, fullBundle, [
  [{ 'evidence.0.context_ref.revision': 'r2' }, evidenceOutside],
  [{ 'evidence.0.context_ref': elsewhere, 'evidence.0.security.acl_revision': 'old' }, evidenceOutside],
  [{ 'evidence.0.context_ref': elsewhere, 'manifest.linked_contexts': [elsewhere] }],
  [
    { 'manifest.audience.kind': 'public' },
    'evidence.0.security: bundle evidence is not permitted for the public audience',
  ],
  [{ 'coverage.0.attempted_contexts.1': elsewhere }, `coverage.0.attempted_contexts.1: ${coverageOutside}`],
  [{ 'coverage.0.covered_contexts.0.revision': undefined }, `coverage.0.covered_contexts.0: ${coverageOutside}`],
  [
    { 'coverage.0.omitted_contexts.0.context_ref': elsewhere },
    `coverage.0.omitted_contexts.0.context_ref: ${coverageOutside}`,
  ],
  [
    { 'manifest.acl_revision': 'acl2' },
    'evidence.0.security: bundle evidence is not permitted for the team audience',
    'receipts.0.policy_revision: provider receipt policy revision must match the bundle ACL revision',
  ],
  [{ 'conflicts.0.evidence_refs': [evidence_ref] }, 'conflicts.0.evidence_refs: *'],
  [{ 'omissions.0.subject': { kind: 'evidence', evidence_ref } }],
  [{ 'omissions.0.subject': { kind: 'provider' } }, 'omissions.0.subject.provider_id: *'],
  [{ manifest: null }, 'manifest: *'],
]);

// The lanes are expected with their empty lists, although the bundle's own fallback names only a
// status: that fallback is parsed like input, and so gains the inner defaults.
test('a bundle that leaves its account out reads as not evaluated, with every inner default', () => {
  const lane = { status: 'not_evaluated', expected_ids: [], delivered_ids: [], missing_ids: [], errors: [] };
  // The manifest is matched in part, since parsing fills in fields of its own that the sample
  // leaves out.
  expect(ContextBundle.parse({ ...bundle, evidence: [] })).toEqual({
    ...bundle,
    manifest: expect.objectContaining({ linked_contexts: [], audience: { kind: 'team', participant_ids: [] } }),
    evidence: [],
    required_core_status: { governance: lane, project_overview: lane },
    conflicts: [],
    omissions: [],
    retractions: [],
    safety: { status: 'not_evaluated', policy_tags: [], findings: [] },
    token_accounting: { limit: null, used: 0, reserved: 0, omitted: 0, truncated: false },
    warnings: [],
  });
});

const notComplete = 'status: complete required core status cannot contain missing items or errors';

// Both 'a' and 'b' are delivered and missing, but the search follows the order of `missing_ids`:
// 'c' is not delivered, 'b' is, and there it stops. The status is 'partial' so that the other rule
// stays silent.
describeRecord('RequiredCoreLane', RequiredCoreLane, { status: 'complete', delivered_ids: ['a', 'b'] }, [
  [{ missing_ids: ['c'] }, notComplete],
  [{ errors: ['timeout'] }, notComplete],
  [
    { status: 'partial', missing_ids: ['c', 'b', 'a'] },
    'missing_ids: required core item b cannot be both delivered and missing',
  ],
]);
