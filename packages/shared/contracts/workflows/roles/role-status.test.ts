/*
 * These tests cover how the state of workflow roles is read: leniently where a newer device may
 * send words or keys unknown here, strictly where entries would contradict or duplicate each
 * other. They work upwards from a stop cause through a single activity to a whole status, each
 * built on small valid fixtures that the cases then alter. The last test sets apart what a paired
 * device and this device's own window receive.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../testing/cases.ts';
import { id, idOf, offsetTime, utcTime } from '../testing/records.ts';
import { StopCause, WorkflowActivity } from './activity.ts';
import { WindowRoles, WorkflowStatus } from './role-status.ts';

// Each row holds the input and what is read from it. An unknown but well-formed word becomes
// "unrecognized", a malformed limit is dropped, and a limit or detail beside the wrong reason
// disappears. A malformed reason such as "guard-limit" fails the whole cause, hence undefined.
test.each([
  [
    { reason: 'guard_limit', limit: 'turns', detail: 'signed_out' },
    { reason: 'guard_limit', limit: 'turns' },
  ],
  [
    { reason: 'guard_limit', limit: 'memory' },
    { reason: 'guard_limit', limit: 'unrecognized' },
  ],
  [{ reason: 'guard_limit', limit: 'No word', detail: 5 }, { reason: 'guard_limit' }],
  [
    { reason: 'access_changed', limit: 'turns', detail: 'signed_out' },
    { reason: 'access_changed', detail: 'signed_out' },
  ],
  [{ reason: 'access_changed', detail: 'moved' }, { reason: 'access_changed' }],
  [{ reason: 'power_lost', limit: 'turns', more: 1 }, { reason: 'unrecognized' }],
  [{ reason: 'guard-limit' }, undefined],
])('the stop cause %j reads as %j', (given, read) => {
  // The strict comparison matters: toEqual would not notice a key left behind with the value
  // undefined.
  expect(StopCause.safeParse(given).data).toStrictEqual(read);
});

const activity = {
  handoffId: id,
  runId: null,
  phase: 'executing',
  updatedAt: offsetTime,
  guardCheckedAt: null,
  leaseExpiresAt: null,
  checks: null,
};
const ATTENTION = 'Attention reasons describe only an observed attention state or an observed stop';

// The base phase, "executing", is a running one, so a stop cause fails on it but passes once the
// phase is "checking".
describeRecord('WorkflowActivity', WorkflowActivity, activity, [
  [{ attentionReason: 'stopped' }, ATTENTION],
  [{ phase: 'interrupted', attentionReason: 'lease_lost' }, ATTENTION],
  [{ phase: 'interrupted', attentionReason: 'stopped' }],
  [{ phase: 'needs_attention', attentionReason: 'of_a_newer_app' }],
  [{ stopCause: { reason: 'guard_limit' } }, 'A stop cause describes only a task that has already ended'],
  [{ phase: 'checking', stopCause: { reason: 'guard_limit' } }],
  [{ checks: { total: 0, passed: 0, failed: 0, notRun: 0 } }],
  [{ checks: { total: 2, passed: 1, failed: 1, notRun: 1 } }, 'checks: Observed checks cannot exceed required checks'],
  [{ notices: [{ kind: 'budget_warning', percent: 101, at: utcTime }] }, 'notices.0.percent: *'],
]);

const role = { id, personaId: 'a', agentName: 'A', personaName: 'B', enabled: true, state: 'ready' };
const agent = { id, name: 'A', paused: false };
/**
 * Two configurations differ only in approval and agent, so overwriting one of these ids is enough
 * to make a duplicate.
 */
const configuration = (number: number) => ({
  approvalId: idOf(number),
  agentId: idOf(number),
  nodeId: id,
  personaId: 'a',
  personaRevision: 1,
  execution: { kind: 'cli', provider: 'cursor' },
});
const status = { enabled: true, state: 'ready', roles: [role], configurations: [configuration(1), configuration(2)] };

// Sharing an agent is a duplicate only while node and persona match as well, so persona "b" makes
// the pair valid again. A null entry must give its own issue rather than make the duplicate checks
// throw.
describeRecord('WorkflowStatus', WorkflowStatus, status, [
  [{ roles: [role, role] }, 'roles: Duplicate workflow role'],
  [{ selectionAgents: [agent, agent] }, 'selectionAgents: Duplicate workflow agent'],
  [{ activity: [activity, activity] }, 'activity: Duplicate workflow activity'],
  [{ 'configurations.1.approvalId': idOf(1) }, 'configurations: Duplicate workflow approval'],
  [{ 'configurations.1.agentId': idOf(1) }, 'configurations: Duplicate workflow role'],
  [{ 'configurations.1.agentId': idOf(1), 'configurations.1.personaId': 'b' }],
  [
    { 'configurations.0.executorId': id, 'configurations.1.executorId': id },
    'configurations: Duplicate workflow executor',
  ],
  [{ 'configurations.1': null }, 'configurations.1: *'],
]);

test("a paired device never receives what only this device's window is told", () => {
  const roles = [{ ...role, attentionSince: utcTime }];
  // The status drops the keys it doesn't know, at the top and inside each role, and fills in an
  // empty activity list.
  expect(WorkflowStatus.parse({ ...status, roles, review: {}, credentialExpiresAt: utcTime })).toEqual({
    ...status,
    activity: [],
  });
  // The same roles keep attentionSince here, because the window's schema declares it.
  expect(WindowRoles.parse(roles)).toEqual(roles);
});
