/*
 * Drives the card in a browser page through openTask: a first status opens it, poll brings later
 * ones, and functions set on host answer the calls that the card makes. The tests then read what
 * is visible and, through callsOf, what was asked of the host. Several turn on the order of steps,
 * because what they check is what survives a poll or changes with it.
 */
import type { GuardNotice, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { nativeCodeMessages, taskFailures } from '@tarrowind/shared/failures/tasks.ts';
import { expect, test } from 'vitest';
import { SHOP } from '../../../testing/records.ts';
import { openTask, savedFile, TASK } from '../../testing/open-tasks.ts';

/**
 * The root ends in a slash on purpose: the copied path is expected as /copies/one/src/1.ts, with
 * no doubled separator.
 */
const working = { state: 'running', codingWorkspace: { root: '/copies/one/', branch: 'task' } } as const;
const files = (count: number) => Array.from({ length: count }, (_, number) => savedFile(number));

test('guard notices stand open while the task runs, and fold under the reason once it has stopped', async () => {
  const guardNotices = Array.from(
    { length: 9 },
    (_, number): GuardNotice => ({ kind: 'budget_warning', percent: 80 + number, at: '2026-03-02T14:05:00Z' }),
  );
  // The stop cause is there from the start, so the first half proves that the card does not speak
  // of it while the state is still running.
  const stopped = { guardNotices, stopCause: { reason: 'guard_limit', limit: 'cost' } } satisfies Partial<RunStatus>;
  const { card, poll, alerts } = await openTask({ ...stopped, state: 'running' });
  const notices = await card.getByRole('listitem').allTextContents();
  // Nine notices run from 80% to 88%. Eight are listed and the first reads 81%, so it is the
  // oldest that drops out. The time expects 14:05 UTC to read as 2:05 PM, which needs a page in
  // UTC with a twelve-hour locale; \s also accepts the narrow space some locale data puts before
  // PM.
  expect([notices.length, notices[0]]).toEqual([8, expect.stringMatching(/: 81% of .* · 2:05\sPM$/)]);
  expect(await card.innerText()).not.toContain('Why it stopped');

  await poll({ ...stopped, state: 'limited', error: taskFailures.didNotComplete });
  expect(await card.innerText()).toMatch(/Why it stopped: The task reached its cost limit.*\s+8 guard notices/);
  // Folded items are not in the accessibility tree, so the count by role falls to zero although
  // the summary still tells of eight.
  expect(await card.getByRole('listitem').count()).toBe(0);
  expect(await alerts()).toEqual([taskFailures.didNotComplete]);
});

// The third member is the one alert expected. Where it is left out, as for the plain abort, the
// card must show no alert although the status carries an error.
test.each<[string, Partial<RunStatus>, string?]>([
  ['nothing of what only broke off with it', { state: 'aborted', error: taskFailures.unexplained }],
  [
    'why Private mode stopped it',
    { state: 'aborted', error: nativeCodeMessages.NATIVE_PRIVATE_MODE },
    taskFailures.stoppedByPrivateMode,
  ],
  [
    'nothing of resuming what cannot be resumed',
    {
      state: 'needs_attention',
      error: taskFailures.interrupted,
      recovery: { state: 'review_required', reason: 'uncertain_operation' },
    },
    taskFailures.brokenOff,
  ],
  [
    'nothing of resuming what only its workflow can restore',
    { state: 'needs_attention', error: taskFailures.interrupted },
    taskFailures.brokenOff,
  ],
])('a task that was stopped tells %s', async (_what, status, told) => {
  const { alerts } = await openTask(status);
  expect(await alerts()).toEqual(told ? [told] : []);
});

test('what the reader has unfolded stays so through the polls', async () => {
  // The 1,250 ms become 1.3s in the title, as toFixed(1) rounds the exact tie 1.25 upwards.
  const command = { operationId: 'a', args: ['--test'], exitCode: 1, stdout: 'out', stderr: 'err', durationMs: 1_250 };
  const first = { ...command, truncated: true };
  const { host, card, poll } = await openTask(working);
  host.checkSavedFiles = () => ({ files: [] });
  const shownFiles = () => card.getByRole('listitem').count();
  await poll({ ...working, savedFiles: files(5) });
  expect(await shownFiles()).toBe(5);
  // The sixth file passes the limit for an open list, so the list folds by itself. From here on
  // the reader's own clicks decide.
  await poll({ ...working, savedFiles: files(6), codingCommands: [first] });
  expect(await shownFiles()).toBe(0);

  await card.getByText('Files this task saved · 6').click();
  await card.getByText('Command results · 1 · 1 needs review').click();
  await card.getByText('Node · Exit 1 · 1.3s · Output shortened').click();
  // The second command differs from the first in its operationId alone. That just one output is
  // visible afterwards shows that the unfolding belongs to that command and does not spread to its
  // like.
  await poll({ ...working, savedFiles: files(7), codingCommands: [first, { ...first, operationId: 'b' }] });
  expect(await shownFiles()).toBe(7);
  expect(await card.locator('pre:visible').allTextContents()).toEqual(['Arguments: ["--test"]\nout\nErrors:\nerr']);
});

test('a saved file is checked when the list opens, and shown by its name only', async () => {
  const { host, card, poll, button, callsOf } = await openTask(working);
  const [plain, secret] = [savedFile(1), savedFile(2, { path: '.env', withheld: true })];
  // The host answers by name only; the component has to turn that into the version it listed.
  host.checkSavedFiles = () => ({ files: [{ name: plain.name, state: 'changed' }] });
  host.copyText = () => ({ copied: true });
  host.revealSavedFile = () => Promise.reject(new Error('gone'));
  await poll({ ...working, savedFiles: [plain, secret] });
  const changed = card.getByText('Changed or removed since the task saved it', { exact: true });
  await changed.waitFor();
  await card.getByText('Files this task saved · 2 · 1 withheld').waitFor();

  await button('Copy path of src/1.ts').click();
  await card.getByText('Path copied').waitFor();
  // The pattern fits each label that revealLabel can give, whatever the platform. It must find a
  // single button, as a click on several matches fails, so this also shows that the withheld file
  // has none.
  await card.getByRole('button', { name: /^(Show|Reveal) in/ }).click();
  await card.getByText('Not found · it may have been moved or removed').waitFor();
  expect(callsOf('nativeAgent.copyText')).toEqual([['/copies/one/src/1.ts']]);
  expect(callsOf('nativeAgent.revealSavedFile')).toEqual([[{ runId: TASK, name: plain.name, cwd: SHOP }]]);

  // Same name, new hash: the stored version no longer fits and the mark goes. One call in all
  // shows that a poll with the list already open does not ask again.
  await poll({ ...working, savedFiles: [{ ...plain, sha256: 'b' }, secret] });
  expect([await changed.count(), callsOf('nativeAgent.checkSavedFiles').length]).toEqual([0, 1]);
});

test('the answer is copied as it was written, once there is one', async () => {
  const { host, card, poll, button, callsOf } = await openTask({ state: 'running', text: '' });
  await card.getByText('Working on your task…').waitFor();
  expect(await button('Copy answer').count()).toBe(0);
  await poll({ text: '**Done**' });

  // The message is one that must not reach the reader, so waiting for the fallback sentence proves
  // that it was replaced.
  host.copyText = () => Promise.reject(new Error('raw words of the host'));
  await button('Copy answer').click();
  await card.getByText('Couldn’t copy this answer. Try again.').waitFor();
  host.copyText = () => ({ copied: true });
  await button('Copy answer').click();
  await card.getByText('Answer copied.').waitFor();
  // The last call is taken because the failed attempt was recorded too. The asterisks show that
  // the source text is copied, not the rendered answer.
  expect(callsOf('nativeAgent.copyText').at(-1)).toEqual(['**Done**']);
});
