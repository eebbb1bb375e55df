import { codedError } from '@tarrowind/shared/native/errors.ts';
import { recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { expect, onTestFinished, test } from 'vitest';
import { ControlSocketServer } from '../../engine/control-socket/server.ts';
import { callSocket } from '../../engine/testing/call-socket.ts';
import { agentSocket } from './socket.ts';

const GENERAL = { status: 503, body: { error: 'Native agent request could not be completed' } };

test('the socket tells nothing of a failure but that a run is unknown, and lets an action only be declined', async () => {
  const answers: unknown[] = [];
  const { methods, family } = agentSocket({
    'agent.status': () => Promise.reject(codedError('NATIVE_RUN_UNAVAILABLE', 'No run in /secret')),
    'agent.start': () => Promise.reject(codedError('NATIVE_AGENT_BUSY', 'Busy in /secret')),
    'agent.approval.answer': (body) => ({ accepted: answers.push(body) > 0 }),
  });
  const log = recordingLogger();
  const server = await ControlSocketServer.open({ log, handlers: methods, families: [family] });
  onTestFinished(() => server.close());

  expect(await callSocket('agent.start')).toEqual(GENERAL);
  expect(await callSocket('agent.status')).toEqual({
    status: 503,
    body: { error: expect.stringMatching(/^No saved task status is available/), code: 'NATIVE_RUN_UNAVAILABLE' },
  });
  expect(JSON.stringify(log)).not.toContain('secret');

  expect(await callSocket('agent.approval.answer', { decision: 'allow' })).toEqual(GENERAL);
  expect(await callSocket('agent.approval.answer', { decision: 'deny' })).toHaveProperty('status', 200);
  expect(answers).toEqual([{ decision: 'deny' }]);
});
