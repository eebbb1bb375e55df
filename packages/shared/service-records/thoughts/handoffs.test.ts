/*
 * Checks what may be sent to hand a task to an agent and what is read back about the handoff. The
 * request is strict about its context token and its task text, while the record read back keeps
 * members it does not know.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ThoughtHandoff, ThoughtHandoffRequest } from './handoffs.ts';
import { digest, id } from './testing/examples.ts';

const task = { version: 2, task: 'Build it', target_agent_installation_id: id, context_revision_token: digest };
const handoff = {
  ...task,
  kind: 'thought_handoff_v2',
  id,
  root_thought_id: id,
  project_id: null,
  target_agent_kind: 'tarrowind',
  status: 'preparing',
  context_bundle_id: null,
  packet_markdown: null,
  target_session_id: null,
  created_at: 'today',
  stale: false,
};

// The token must be a lowercase digest of full length. A task of one space is refused because it
// is trimmed first, but an idempotency key of one space passes, as it is not trimmed.
describeRecord('ThoughtHandoffRequest', ThoughtHandoffRequest, { ...task, idempotency_key: ' ' }, [
  [{ context_revision_token: digest.toUpperCase() }, 'context_revision_token: *'],
  [{ context_revision_token: digest.slice(1) }, 'context_revision_token: *'],
  [{ task: ' ' }, 'task: *'],
]);

describeRecord('ThoughtHandoff', ThoughtHandoff, handoff, [
  [{ kind: 'thought_handoff' }, 'kind: *'],
  [{ target_agent_kind: 'claude' }, 'target_agent_kind: *'],
]);

// Equality with the extra member included proves that parsing neither refuses nor drops it.
test('a handoff keeps the members that it does not know', () => {
  expect(ThoughtHandoff.parse({ ...handoff, more: 1 })).toEqual({ ...handoff, more: 1 });
});
