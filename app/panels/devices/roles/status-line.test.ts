/*
 * Checks the words for a role in two places: its option in the chooser and the status line below.
 * Each case changes some facts of the same Developer role, and both texts are compared at one
 * fixed time, so the minutes and dates in them do not depend on when the tests run.
 */
import { expect, test } from 'vitest';
import { localDateTime } from '../panel/local-time.ts';
import { inMinutes, NOON, type Role, roleNamed, statusOf } from '../testing/role-records.ts';
import { roleOption, statusLine } from './status-line.ts';

const now = NOON.getTime();
/**
 * The minutes count from noon, and a negative number lies in the past: -1 means that the approval
 * ended a minute ago.
 */
const forADay = (minutes: number) =>
  ({ approvalLifetime: '24_hours', credentialExpiresAt: inMinutes(minutes) }) as const;
const at = (minutes: number) => localDateTime(inMinutes(minutes));
/**
 * The same reason leads to different advice. With a 24-hour approval the role must be approved
 * again, while one that lasts until it is removed only needs a retry.
 */
const expired = { state: 'needs_attention', attentionReason: 'credential_expired' } as const;
const RETRY = 'Retry checks the current approval without creating new access.';

// A 24-hour approval gets no warning with 120 minutes left but does with 30. The first case has
// just 5 minutes left on its credential and still gets none, because its approval does not end
// with it.
test.each<[string, Partial<Role>, option: string, line: string]>([
  [
    'whose credential is about to be refreshed',
    { state: 'working', credentialExpiresAt: inMinutes(5) },
    'working · until you remove access',
    'Workflow access enabled until you remove access. An agent is working.',
  ],
  [
    'with two hours left',
    forADay(120),
    `ready · until ${at(120)}`,
    `Workflow access enabled until ${at(120)}. Waiting for approved assignments.`,
  ],
  [
    'with half an hour left',
    forADay(30),
    `ready · until ${at(30)}`,
    `Workflow access enabled until ${at(30)}. Waiting for approved assignments. Developer · Ann: This role’s 24-hour approval ends in 30 minutes and cannot be renewed. Work still running then may be interrupted. To keep using it, stop and disable the role, then approve it again.`,
  ],
  [
    'whose day is over',
    { ...forADay(-1), ...expired, attentionSince: inMinutes(-1) },
    'needs attention · approval expired',
    `Workflow access needs attention. Developer · Ann: This role’s 24-hour approval has expired. Stop and disable it, then approve the role again. (since ${at(-1)}) ${RETRY}`,
  ],
  [
    'that only lacks a fresh credential',
    { ...expired, credentialExpiresAt: inMinutes(-1) },
    'needs attention · until you remove access',
    `Workflow access needs attention. Developer · Ann: Approval is saved. Reconnect Tarrowind and choose Retry to refresh access. ${RETRY}`,
  ],
  [
    'that gives no reason',
    { state: 'needs_attention', approvalLifetime: undefined },
    'needs attention',
    `Workflow access needs attention. ${RETRY} Stop and disable to reconcile an expired or changed grant.`,
  ],
  [
    'that is off',
    { ...forADay(30), enabled: false, state: 'disabled' },
    `disabled · until ${at(30)}`,
    'Workflow execution is off for this project.',
  ],
])('a role %s', (_, facts, option, line) => {
  const role = roleNamed('Developer', facts);
  expect([roleOption(role, now), statusLine(statusOf([role]), now).text]).toEqual([
    `Developer · Ann · ${option}`,
    line,
  ]);
});

test('the line is about the selected role, whatever the others do', () => {
  const status = statusOf([roleNamed('Developer'), roleNamed('Reviewer', expired)]);
  // The folder as a whole needs attention because of the Reviewer, but the Developer is selected.
  // The pattern is tied to the end of the line, so no advice may follow.
  expect(statusLine({ ...status, state: 'needs_attention' }, now).text).toMatch(/Waiting for approved assignments\.$/);
});
