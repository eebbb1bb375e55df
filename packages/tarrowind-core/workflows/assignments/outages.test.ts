import { codedError } from '@tarrowind/shared/agent/errors.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Dispatcher } from '../../agent/service/execution/dispatch.ts';
import { RunRecords } from '../../agent/service/records/run-records.ts';
import { startWorkflows } from '../testing/start-workflows.ts';

test.each(['model', 'codex'] as const)(
  'a %s role’s stage runs once and arrives, though the service is busy at its claim, its usage and its result, and away at its end',
  async (agent) => {
    const { approveRole, phone, standIn } = await startWorkflows();
    const role = await approveRole({ agent });
    for (const call of ['claim', 'result'])
      await standIn.fault({ path: `/workflow-handoffs/*/${call}`, status: 429, times: 1 });
    await standIn.fault({ path: '/agent/native/sessions/*/usage', status: 503, times: 1 });
    const { dispatch } = Dispatcher.prototype;
    const lookUps = vi.spyOn(RunRecords.prototype, 'authorizedRun');
    const starts = vi.spyOn(Dispatcher.prototype, 'dispatch').mockImplementation(function (this: Dispatcher, run) {
      // Armed at dispatch, so the next `authorizedRun` call fails once and later ones reach the
      // real method again.
      lookUps.mockRejectedValueOnce(codedError('NATIVE_NETWORK_UNAVAILABLE', 'The service is away.'));
      return dispatch.call(this, run);
    });
    onTestFinished(() => void vi.restoreAllMocks());

    const stage = await phone.startStage(role, { task: 'say: marzipan' });
    expect(await stage.result(100_000)).toMatchObject({
      text: expect.stringContaining('marzipan'),
      output: { passed: true },
      execution: { accounting: { unconfirmedCalls: 0 } },
    });
    // Repeating a request must rejoin the first run; a repeat that started a run of its own would
    // make this 2.
    expect(starts).toHaveBeenCalledTimes(1);
  },
  120_000,
);
