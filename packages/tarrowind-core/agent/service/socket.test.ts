/*
 * Checks what the control socket lets out and in: failures shrink to fixed replies, and an
 * approval can only be declined. Both tests use the built family and methods directly, without
 * opening a socket.
 */
import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { expect, test } from 'vitest';
import { agentSocket } from './socket.ts';

test('the socket tells nothing of a failure but that a run is unknown', () => {
  const { describeFailure } = agentSocket({}).family;
  expect(describeFailure(codedError('NATIVE_AGENT_BUSY', 'Busy in /secret'))).toEqual({
    reply: { error: 'Native agent request could not be completed' },
  });
  expect(describeFailure(codedError('NATIVE_RUN_UNAVAILABLE', 'No run in /secret'))).toEqual({
    reply: { error: expect.stringMatching(/^No saved task status is available/), code: 'NATIVE_RUN_UNAVAILABLE' },
  });
});

test('over the socket an action can only be declined', () => {
  const answer = agentSocket({ 'agent.approval.answer': (body) => body }).methods['agent.approval.answer'];
  // The refusal is thrown during the call, not as a rejected promise, hence the wrapping function.
  expect(() => answer?.({ decision: 'allow' })).toThrow('Only the user');
  expect(answer?.({ decision: 'deny' })).toEqual({ decision: 'deny' });
});
