/*
 * Pins the wording, the field path and the order of the issues that a pack manifest yields. The
 * first table calls packPathProblem directly, so that the path rules are seen without the rest of
 * the schema. The second runs FlowPackManifest on a valid manifest with a few changes per row.
 * That manifest is put together from small constants which some rows use again to add entries, so
 * a change to one of them can reach several rows.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { RESULT_CONTRACT_SCHEMA_ID } from './identifiers.ts';
import { packPathProblem } from './pack-checks.ts';
import { FlowPackManifest } from './pack-manifest.ts';

// Paths with two faults show which rule wins: `a\0%2e` is reported for its control character, not
// its encoded dot. The first row holds near misses: `1:a` begins with a digit and `a/b:c` has a
// slash before its colon, so neither reads as a scheme, and the dots in `..b` are part of a longer
// name.
test.each([
  [undefined, ['a', '.a/..b/c..', 'a/b:c', '1:a', '100%']],
  ['path must be relative', ['/a', '\\..\\a']],
  ['drive-qualified paths and URI schemes are not allowed', ['C:\\a', 'git+ssh://a']],
  ['control characters are not allowed', ['a\0%2e', 'a\x7f']],
  ['encoded path traversal is not allowed', ['%2E%2E/a', 'a%2f\\b', 'a%5C']],
  ['path must use forward slashes', ['a\\b/..']],
  ['path traversal and dot segments are not allowed', ['..', './a', 'a//../b', 'a/.']],
  ['path cannot contain empty segments', ['a//b', 'a/', '']],
])('%s: %j', (problem, paths) => {
  expect(paths.map(packPathProblem)).toEqual(paths.map(() => problem));
});

const capabilities = { required: [], recommended: [], optional: [] };
const role = { id: 'author', path: 'roles/author/SKILL.md', description: 'Writes.', capabilities };
const author = { id: 'author', description: 'Writes.', quality_contract: 'careful', independence: null };
const independence = {
  fresh_context: true,
  cross_provider: false,
  cross_family: true,
  compare_against_roles: ['author'],
};
/**
 * Must stay valid as it stands, since the rows describe departures from it. `flow.YML` also shows
 * that the case of the extension does not matter.
 */
const manifest = {
  schema_version: 'v1',
  id: 'delivery',
  name: 'Delivery',
  description: 'From a change to its release.',
  version: '1.0.0-rc.1+build.5',
  publisher: { id: 'vextal', name: 'Vextal' },
  license: 'MIT',
  compatibility: { vextal: '>=1' },
  activation: 'opt_in',
  flow: 'flow.YML',
  roles: [role],
  schemas: [{ id: RESULT_CONTRACT_SCHEMA_ID, path: 'result.json' }],
  policies: [{ id: 'risk', path: 'policies/risk.yaml' }],
  evals: [{ id: 'happy', path: 'happy.txt' }],
  model_roles: [author, { ...author, id: 'judge', independence }],
};
/**
 * Index 1 is the judge, the one model role here with an independence policy.
 */
const AGAINST = 'model_roles.1.independence.compare_against_roles';

// In a row the changes come first, then the issues expected for them. `paths.2` counts over the
// joined list: the flow is 0, the first role 1 and the added role 2. In the row with five
// references the duplicate at index 2 comes before the self reference at index 1, because
// duplicates are reported before the references are walked.
describeRecord('FlowPackManifest', FlowPackManifest, manifest, [
  [{ version: '1.0' }, 'version: version must be valid semantic versioning'],
  [{ schemas: [] }, 'schemas: *'],
  [
    { 'schemas.0.id': RESULT_CONTRACT_SCHEMA_ID.toUpperCase() },
    `schemas: missing_result_contract: manifest must include ${RESULT_CONTRACT_SCHEMA_ID}`,
  ],
  [
    {
      'roles.1': { ...role, path: 'SKILL.md' },
      'schemas.1': { id: 'a', path: 'a' },
      'schemas.2': { id: 'A', path: 'b' },
      'policies.1': { id: 'risk', path: 'policies/b.yml' },
      'evals.1': { id: 'happy', path: 'c' },
      'model_roles.2': author,
    },
    'roles.1: duplicate_role_id: "author" duplicates entry 0',
    'schemas.2: duplicate_schema_id: "A" duplicates entry 1',
    'policies.1: duplicate_policy_id: "risk" duplicates entry 0',
    'evals.1: duplicate_eval_id: "happy" duplicates entry 0',
    'model_roles.2: duplicate_model_role_id: "author" duplicates entry 0',
  ],
  [{ [AGAINST]: [] }, `${AGAINST}: *`],
  [
    {
      [AGAINST]: ['author', 'judge', 'author', 'nobody', 'critic'],
      'model_roles.2': { ...author, id: 'critic', independence },
    },
    `${AGAINST}.2: duplicate_independence_reference: "author" duplicates entry 0`,
    `${AGAINST}.1: self_referential_model_independence: a model role cannot require independence from itself`,
    `${AGAINST}.3: missing_independence_model_role: independence policy references undeclared model role "nobody"`,
    `${AGAINST}.4: independence_reference_not_author: independence policy must compare against an author role; "critic" declares its own independence policy`,
  ],
  [
    { 'roles.1': { ...role, id: 'other', path: 'roles/author/skill.md' } },
    'paths.2: duplicate_pack_path: "roles/author/skill.md" duplicates entry 1',
    'roles.1.path: invalid_role_path: role paths must end in SKILL.md',
  ],
  [{ 'roles.0.path': 'MYSKILL.md' }, 'roles.0.path: invalid_role_path: role paths must end in SKILL.md'],
  [
    { flow: '/flow.json', 'evals.0.path': '../a' },
    'flow: unsafe_pack_path: path must be relative',
    'evals.0.path: unsafe_pack_path: path traversal and dot segments are not allowed',
    'flow: invalid_flow_path: flow must reference a .yaml or .yml file',
  ],
  [
    { 'policies.0.path': 'risk.yaml' },
    'policies.0.path: invalid_policy_path: policy paths must be YAML files under policies/',
  ],
]);
