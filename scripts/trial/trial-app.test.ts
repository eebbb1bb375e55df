/*
 * Starts a real child under a pretended platform and checks whether the SIGINT handler that
 * TrialApp registers passes the signal on.
 */
import { ChildProcess } from 'node:child_process';
import { homedir } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { TrialApp } from './trial-app.ts';

test.each([
  ['linux', [['SIGINT']]],
  ['win32', []],
] as const)('on %s, Ctrl+C is passed on to the app %j', async (platform, passedOn) => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform);
  const listeners = vi.spyOn(process, 'on').mockReturnValue(process);
  const kill = vi.spyOn(ChildProcess.prototype, 'kill').mockReturnValue(true);
  const app = new TrialApp({ HOME: homedir() });
  const { pid } = app;
  onTestFinished(async () => {
    // The mocked `kill` ends nothing, so the child is killed by its pid, and only then does
    // `exited` settle.
    process.kill(pid!, 'SIGKILL');
    await app.exited;
  });
  const onCtrlC = listeners.mock.calls.find(([signal]) => signal === 'SIGINT')![1];
  onCtrlC();
  expect(kill.mock.calls).toEqual(passedOn);
});
