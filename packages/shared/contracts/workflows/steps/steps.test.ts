/*
 * Checks the schemas for steps, bindings, receipts and check commands, mostly through tables that
 * change one good record at a time. A change followed by strings must give those issues, and a
 * change that stands alone must be accepted. Two separate tests look at the parsed value itself,
 * for what the tables do not show: defaults, trimming and dropped members.
 */
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../testing/cases.ts';
import { digest, id, letters, step, times } from '../testing/records.ts';
import { CliBinding, ModelBinding } from './bindings.ts';
import { CheckCommand } from './check-command.ts';
import { StepReceipt, WorkflowStep } from './steps.ts';

/**
 * Uses the lowest token limit, 128, so that 127 fails below; the endpoint route uses the highest,
 * 8192.
 */
const route = {
  provider: 'openai',
  catalog_model_id: 'm',
  provider_model_id: 'm',
  funding: 'vextal',
  max_output_tokens: 128,
};
const endpointRoute = {
  provider: 'endpoint',
  protocol: 'openai-chat',
  provider_model_id: 'm',
  funding: 'personal',
  max_output_tokens: 8192,
  execution_target: { kind: 'endpoint', endpoint_id: id },
};
const email = { to: 'a@example.com', subject: 'Done', attach_pdf: false, review: 'each_run' };

// The title of 159 letters and an emoji fails because the emoji takes two UTF-16 units, which
// makes 161 against a limit of 160. A condition may compare with false, but not with null.
describeRecord('WorkflowStep', WorkflowStep, step, [
  [{ more: 1 }, '*'],
  [{ id: 'a.b' }, 'id: *'],
  [{ title: letters(160), instructions: letters(8000), max_attempts: 5 }],
  [{ title: `${letters(159)}💡` }, 'title: *'],
  [{ instructions: letters(8001) }, 'instructions: *'],
  [{ max_attempts: 0 }, 'max_attempts: *'],
  [{ max_attempts: 6 }, 'max_attempts: *'],
  [{ sources: times(8, 'web') }, 'sources: *'],
  [{ result_email: { ...email, subject: 'Done\nBcc: b@example.com' } }, 'result_email.subject: must be one line'],
  [{ result_email: { ...email, to: 'nobody' } }, 'result_email.to: *'],
  [{ feed_history: { feed_key: 'a', days: 32 } }, 'feed_history.feed_key: *', 'feed_history.days: *'],
  [{ research_collection: { topics: ['ai'], sources: [] } }, 'research_collection.sources: *'],
  [{ condition: { step_id: 'a', field: 'b', equals: false } }],
  [{ condition: { step_id: 'a', field: 'b', equals: null } }, 'condition.equals: *'],
]);

// The subject ' Done\n' passes the one-line rule because it is trimmed first; a line break inside
// the subject, as in the table above, remains and fails.
test('a step gets its defaults and its texts trimmed, and what was given stays as it was', () => {
  const given = {
    ...step,
    result_email: { ...email, to: ' a@example.com ', subject: ' Done\n' },
    result_document: { title: ' Notes ' },
  };
  // A deep copy, because a change inside a nested record would also show in a shallow one and go
  // unnoticed.
  const before = structuredClone(given);
  expect(WorkflowStep.parse(given)).toEqual({
    ...step,
    instructions: '',
    execution: 'model',
    persona: null,
    sources: [],
    max_attempts: 2,
    result_email: email,
    result_document: { title: 'Notes', scope: 'personal' },
  });
  expect(given).toEqual(before);
});

// Three fallbacks are the most allowed, and both kinds of route may be mixed. A fallback cannot
// have fallbacks of its own, and reasoning_effort belongs to the endpoint route alone, so the
// provider route refuses it as an unknown member.
describeRecord('ModelBinding', ModelBinding, { ...route, fallbacks: [route, endpointRoute, route] }, [
  [{ fallbacks: times(4, route) }, 'fallbacks: *'],
  [{ 'fallbacks.0.fallbacks': [] }, 'fallbacks.0: *'],
  [{ 'fallbacks.1.execution_target': undefined }, 'fallbacks.1.execution_target: *'],
  [{ 'fallbacks.1.funding': 'vextal' }, 'fallbacks.1.funding: *'],
  [{ max_output_tokens: 127 }, 'max_output_tokens: *'],
  [{ reasoning_effort: 'high' }, '*'],
]);

// Leaving out the model fails only while an effort is set; without both, the binding is good.
describeRecord(
  'CliBinding',
  CliBinding,
  { provider: 'codex', funding: 'subscription', node_id: id, agent_id: id, model: 'a/b:c[d=1,e]', effort: 'high' },
  [
    [{ model: undefined }, 'Effort requires an explicit model.'],
    [{ model: undefined, effort: undefined }],
    [{ model: '--help' }, 'model: *'],
    [{ effort: 'High' }, 'effort: *'],
  ],
);

const usage = { input_tokens: 1, output_tokens: 0 };
/**
 * A null credential_id is accepted, but the member itself must be there, as a case below shows.
 */
const invocation = {
  ...endpointRoute,
  fallbacks: [route],
  credential_scope: 'platform',
  credential_id: null,
  actor_id: id,
};

// The output must be a map, so a list is refused, while a value nested 10,000 levels deep must not
// break the check. An additional count is an error in research_usage, unlike in usage, which the
// next test covers.
describeRecord(
  'StepReceipt',
  StepReceipt,
  { output: {}, invocation, citations: [{ source: 'web', id: 'a', revision: '1', title: '' }] },
  [
    [{ output: undefined }, 'output: *'],
    [{ output: [] }, 'output: *'],
    [{ 'output.deep': deeplyNested(10_000) }],
    [{ 'citations.0.url': '/relative' }, 'citations.0.url: *'],
    [{ 'invocation.credential_id': undefined }, 'invocation.credential_id: *'],
    [{ research_usage: { ...usage, cached: 1 } }, 'research_usage: *'],
  ],
);

test("a receipt's usage keeps only the two counts", () => {
  expect(StepReceipt.parse({ output: {}, usage: { ...usage, cached: 1 } })).toEqual({
    output: {},
    citations: [],
    usage,
  });
});

/**
 * What counts as absolute depends on the platform, so resolve builds the paths instead of fixed
 * strings.
 */
const file = { path: resolve('project/a.test.mjs'), sha256: digest };

// The time and output limits sit on their upper bounds. The last case goes wrong in two members
// and expects both issues from a single parse.
describeRecord(
  'CheckCommand',
  CheckCommand,
  {
    id,
    check: 'Tests pass',
    cwd: resolve('project'),
    executable: resolve('node'),
    executableSha256: digest,
    args: ['--test', file.path],
    files: [file],
    timeoutMs: 600_000,
    maxOutputBytes: 4096,
  },
  [
    [{ executable: 'node' }, 'executable: must be an absolute path'],
    [{ 'args.1': 'a\0b' }, 'args.1: must not hold a NUL character'],
    [{ files: [] }, 'files: *'],
    [{ files: [file, file] }, 'files: must name each file once'],
    [{ timeoutMs: 99, maxOutputBytes: 4097 }, 'timeoutMs: *', 'maxOutputBytes: *'],
  ],
);
