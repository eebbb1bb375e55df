/*
 * Checks the life of a question: asked once at a time, shown while its task runs, and withdrawn by
 * a stop.
 */
import { expect, test } from 'vitest';
import { driveSession } from '../../cli/sessions/testing/drive-session.ts';
import { contextRuns } from '../context/testing/context-runs.ts';
import { type NativeRun, newAttempt } from '../run/run.ts';
import { waitingApproval } from './task-approvals.ts';

test('a model asks one question at a time, and a stop answers it with a "no" at once', async () => {
  const { approvals, newRun } = await contextRuns();
  const run = newRun();
  const ask = () => approvals.approveCoding(run, { operationId: 'run:tool:1:1', summary: 'Edit a.txt', detail: '' });
  const answer = ask();
  // The question appears only after approveCoding has awaited the authority check, hence the poll.
  await expect.poll(() => run.attempt.approval).toBeDefined();
  await expect(ask()).rejects.toThrow('Another action is waiting.');
  run.attempt.controller.abort();
  // Abort listeners run synchronously, so the question is gone before the promise is awaited.
  expect(run.attempt.approval).toBeUndefined();
  expect(await answer).toBe(false);
});

test('only a running task shows a question, and not once it is stopped, though its CLI still waits', async () => {
  const { session, asked } = driveSession('Codex');
  // Holds only what waitingApproval reads. The session keeps its request throughout; just the
  // state and the abort signal change what is shown.
  const run = { snapshot: { state: 'running' }, attempt: newAttempt({ cliSession: session }) } as NativeRun;
  await session.send('run: true');
  const { id } = await asked();
  expect(waitingApproval(run)).toMatchObject({ id });
  run.snapshot.state = 'needs_attention';
  expect(waitingApproval(run)).toBeUndefined();
  run.snapshot.state = 'running';
  run.attempt.controller.abort();
  expect(waitingApproval(run)).toBeUndefined();
});
