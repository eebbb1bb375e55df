/*
 * Builds small roles and assignments and passes them to the functions that write a stage's text.
 * Accepted assignments are parsed back to see which members they hold, and refused ones must
 * throw. The claims are built once, in the clear and inside the input alike, so that a refusal
 * case can alter one side and leave the other as it was.
 */
import { grantedClaim, id, idOf } from '@tarrowind/shared/contracts/workflows/testing/records.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test } from 'vitest';
import type { StepAssignment } from '../results/execution.ts';
import { persona } from '../results/testing/executions.ts';
import type { RoleApproval } from '../role-approval.ts';
import { roomForStage, stepAssignmentText } from './assignment-text.ts';

const task = 'Review it';
const child = { requestId: id, parentHandoffId: id, agentId: id, approvalId: id };
const privateChild = { ...child, privateResult: 'human_only', taskHash: sha256Hex(task) };
const grant = { ...grantedClaim, task_hash: sha256Hex(task) };
/**
 * The same claim goes to both places, since the two are compared.
 */
const asChild = (claimed: object) => ({ nativeChild: claimed, input: { task, native_child: claimed } });
const asGranted = { nativeGrantChild: grant, input: { task, native_grant_child: grant } };
const talker = { ...persona, capabilities: ['agent_chat'] };

/**
 * It shares its persona with the assignments below, which the persona comparison needs. Having a
 * cliAgent puts it under the 30,000 limit.
 */
const role = { id, persona: talker, cliAgent: { id }, allowMemoryWrites: false } as RoleApproval;

/**
 * The assignment is spread last, so a case that gives an input or a step replaces the whole
 * default one, task included.
 */
function textOf(assignment: object, approval: object = {}) {
  return stepAssignmentText({ ...role, ...approval }, {
    persona: talker,
    step: { id: 'build', kind: 'task' },
    input: { task },
    ...assignment,
  } as unknown as StepAssignment);
}

// The expected names follow the order in which the members are written. The private child gets no
// conversation, although its persona has the capability for it.
test.for<[string, object, string]>([
  ['a stage', {}, 'step input conversation'],
  ['a private child', asChild(privateChild), 'privateResult step input'],
  ['a granted child', asGranted, 'privateNativeGrant step input conversation'],
])('%s is told what it may do', ([, assignment, members]) => {
  expect(Object.keys(JSON.parse(textOf(assignment))).join(' ')).toBe(
    `kind execution_context persona skills ${members}`,
  );
});

// Each "a" takes one character in the JSON, so a task as long as the room gives exactly 30,000 and
// one more character is refused. The ids here are the role's own id, as in the measurement.
test('the room that a role is found to leave is what a stage can fill', () => {
  const room = roomForStage(role);
  const filled = (length: number) =>
    textOf({
      handoffId: id,
      runId: id,
      step: { id, kind: 'task', instructions: '' },
      input: { task: 'a'.repeat(length) },
    });
  expect(filled(room).length).toBe(30_000);
  expect(() => filled(room + 1)).toThrow('requires local review');
});

// Each case departs from an accepted assignment in one respect. The optional third member changes
// the role instead, as for memory writes, which both kinds of private work rule out.
test.for<[string, object, object?]>([
  ['a child that the service passes off as a stage', { input: asChild(privateChild).input }],
  ['a granted child that the service passes off as a stage', { input: asGranted.input }],
  ['a stage that the service passes off as a child', { nativeChild: child }],
  ['a private child that the service calls an ordinary one', { ...asChild(privateChild), nativeChild: child }],
  ['a child of another role', asChild({ ...child, approvalId: idOf(1) })],
  ['a private child with another task', asChild({ ...privateChild, taskHash: sha256Hex('Other') })],
  ['a granted child with another task', { ...asGranted, input: { ...asGranted.input, task: 'Other' } }],
  ['a private child for a role that writes memory', asChild(privateChild), { allowMemoryWrites: true }],
  ['a granted child for a role that writes memory', asGranted, { allowMemoryWrites: true }],
  [
    'a wait for children by a role that may have none',
    { input: { native_grant_setup: { version: 1, wait_for_permission: true } } },
  ],
  ['a step for another approval', { step: { executor_binding: { approval_id: idOf(1) } } }],
  ['a task that is too long', { input: { task: 'a'.repeat(32_000) } }],
])('no agent gets %s', ([, assignment, approval]) => {
  expect(() => textOf(assignment, approval)).toThrow('requires local review');
});
