/*
 * Checks the persona, evidence and research schemas against one good record each. Every table
 * names a schema, a record that it takes, and cases that change a few members of that record,
 * where a dotted key reaches into a nested member. The strings after a change are the issues
 * expected from it, led by the member's path when one member is at fault; a change that stands
 * alone is to be accepted. The records build on each other: the source and the protocol go into
 * the research policy, and that goes into the persona.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../testing/cases.ts';
import { id, idOf, times, utcTime } from '../testing/records.ts';
import { PersonaDefinition } from './personas.ts';
import { EvaluationResult, EvidenceSource, ResearchPolicy } from './research-policy.ts';

const document = { document_id: id, version_id: id, revision: 1 };
/**
 * Both counts are 2, the highest reviewed count that two samples allow; a case below raises it to
 * 3 to break the rule.
 */
const evaluation = { cohort: 'a', protocol_ref: 'b', samples: 2, reviewed_samples: 2 };
const source = {
  id,
  kind: 'public_benchmark',
  title: 'A',
  url: 'https://a.example/#part',
  source_version: '1',
  retrieved_at: utcTime,
  fresh_until: '2030-02-01T00:00:00Z',
  configuration: { runtime: 'api', provider: 'a', model: 'b', tools: [] },
  claims: ['Fast'],
  caveats: [],
};
const protocol = {
  task_type: 'review',
  cohort: 'a',
  protocol_version: 'v1.0',
  minimum_results: 2,
  required_checks: ['Builds'],
  maximum_failed_results_percent: 2.5,
  require_human_acceptance: true,
};
const research = {
  schema_version: 1,
  mode: 'recommend_only',
  task_types: ['review'],
  known_failures: [],
  evaluation_protocols: [protocol],
  sources: [source],
};
/**
 * Leaves out skill_bindings, so that the default can be tested below, and sits on the upper bound
 * of five attempts.
 */
const persona = {
  id: 'a',
  revision: 1,
  name: 'A',
  instructions: '',
  skills: [],
  checks: [],
  evidence: '',
  research,
  capabilities: ['reasoning'],
  cadence: { debounce_seconds: 0, followup_seconds: 0, max_attempts: 5 },
};

describeRecord('PersonaDefinition', PersonaDefinition, persona, [
  [{ capabilities: ['agent chat'] }, 'capabilities.0: *'],
  [{ 'cadence.max_attempts': 6 }, 'cadence.max_attempts: *'],
  [{ skill_bindings: times(9, document) }, 'skill_bindings: *'],
]);

test('a persona that binds no skills reads with an empty list', () => {
  expect(PersonaDefinition.parse(persona).skill_bindings).toEqual([]);
});

/**
 * The rules that compare several members report on the record as a whole, so these two messages
 * carry no path; the URL rule belongs to one member and does.
 */
const UNLOCATED = 'A source URL or pinned document version is required.';
const UNPINNED =
  'Team outcomes and reproducible evaluations require a pinned document and cohort/protocol/sample metadata.';
const NOT_HTTPS = 'url: Use an HTTPS citation without credentials.';

// 13:00+01:00 is the same instant as the retrieval at 12:00Z. Freshness must end later, so it
// fails there, while publication may fall on that very instant. The last case expects three issues
// at once: a title that is too short does not keep the record's own rules from running.
describeRecord('EvidenceSource', EvidenceSource, source, [
  [{ url: undefined }, UNLOCATED],
  [{ url: undefined, document }],
  [{ url: 'http://a.example' }, NOT_HTTPS],
  [{ url: 'https://me@a.example' }, NOT_HTTPS],
  [{ url: 'no address' }, NOT_HTTPS],
  [{ kind: 'team_outcome', document }, UNPINNED],
  [{ kind: 'vextal_evaluation', evaluation }, UNPINNED],
  [{ kind: 'team_outcome', document, evaluation }],
  [{ evaluation: { ...evaluation, reviewed_samples: 3 } }, 'Reviewed samples cannot exceed the cohort.'],
  [{ fresh_until: '2030-01-01T13:00:00+01:00' }, 'Freshness must end after retrieval.'],
  [{ published_at: '2030-01-01T13:00:00+01:00' }],
  [{ published_at: '2030-01-01T12:00:01Z' }, 'Publication cannot follow retrieval.'],
  [{ title: '', url: undefined, supersedes: id }, 'title: *', UNLOCATED, 'An evidence record cannot supersede itself.'],
]);

/** Sources numbered from 1, each superseding the one whose number stands in its place. */
const superseding = (...older: number[]) =>
  older.map((number, index) => ({ ...source, id: idOf(index + 1), supersedes: idOf(number) }));
const CYCLE = 'sources: Evidence supersession cannot contain a cycle.';
const PROTOCOLS = 'Evaluation protocols must be unique and use a declared task type.';

// In superseding(9, 3, 4, 3), source 1 leads out of the list, while 3 and 4 supersede each other.
// In superseding(3, 3, 9), two chains share source 3 and end outside, which is no cycle. The
// protocols 'a:b' with 'c' and 'a' with 'b:c' would look alike if their names were joined by
// colons, yet both must be kept.
describeRecord('ResearchPolicy', ResearchPolicy, research, [
  [{ sources: [source, source] }, 'sources: Evidence record IDs must be unique.'],
  [{ sources: superseding(2, 1) }, CYCLE],
  [{ sources: superseding(9, 3, 4, 3) }, CYCLE],
  [{ sources: superseding(3, 3, 9) }],
  [{ sources: [null] }, 'sources.0: *'],
  [{ task_types: ['build'] }, PROTOCOLS],
  [{ evaluation_protocols: [protocol, protocol] }, PROTOCOLS],
  [
    {
      evaluation_protocols: [
        { ...protocol, cohort: 'a:b', protocol_version: 'c' },
        { ...protocol, protocol_version: 'b:c' },
      ],
    },
  ],
  [{ evaluation_protocols: undefined }],
  [
    { 'evaluation_protocols.0.required_checks': ['Builds', ' Builds '] },
    'evaluation_protocols.0.required_checks: Required check names must be unique.',
  ],
]);

// The largest safe integer is still a good duration, and the base record shows that null is one
// too.
describeRecord(
  'EvaluationResult',
  EvaluationResult,
  { id: 'a', status: 'unable', duration_ms: null, checks: [{ check: 'Builds', status: 'not_run' }] },
  [[{ duration_ms: 2 ** 53 - 1 }], [{ duration_ms: -1 }, 'duration_ms: *']],
);
