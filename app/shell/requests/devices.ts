/** The requests of the devices panel. Their checks are loaded at the first one that the service could answer. */
import { deviceOperations } from '@tarrowind/core/devices/requests/request-names.ts';
import type { DeviceOperation } from '@tarrowind/core/devices/requests/table.ts';
import { toDeviceRefusal } from '@tarrowind/shared/agent/device-refusal.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { withoutRepeats } from '@tarrowind/shared/logging/without-repeats.ts';
import { devices } from '../../windows/bridge/areas/devices.ts';
import type { Route } from '../gate/handler.ts';
import { refuse } from '../gate/refusal.ts';
import { requireEngine, type Shell } from '../shell.ts';

export function answerDevices(shell: Shell): Route[] {
  const log = withoutRepeats(shell.log);
  // Asked anew at each request, because the engine may come later than the routes. Without an
  // engine the chain gives undefined, which counts as off.
  const isOn = () => shell.engine?.services.devices.paired !== undefined;
  // The engine is looked up per call too, so a request that arrives without one is refused and the
  // routes can still be built.
  const call = (key: string, request: unknown) => requireEngine(shell).nativeAgent.nativeDeviceRequest(key, request);

  async function answer(operation: DeviceOperation, request: unknown): Promise<unknown> {
    try {
      // Thrown inside the try, so that this case takes the same way to a sentence and a code as a
      // failure of the service.
      if (!isOn()) throw new Failure(UNEXPLAINED, 'The agent preview is off.');
      const { answerDeviceRequest } = await import('@tarrowind/core/devices/requests/channels.ts');
      // The await matters: a promise returned without it would reject after the try had been left,
      // and its failure would miss the translation below.
      return await answerDeviceRequest(call, operation, request);
    } catch (failure) {
      const { code, sentence, cause } = toDeviceRefusal(failure);
      // The router logs only the sentence that replaces it.
      if (cause) log.warn(`device request ${operation} was refused: ${redactForLog(cause)} (${traceForLog(cause)})`);
      // The page gets the code in brackets after the sentence, such as
      // [NATIVE_DEVICE_UNAVAILABLE]. The cause itself stays in the log.
      refuse(`${sentence} [${code}]`);
    }
  }

  // One route for each name in deviceOperations, all through answer. The question of availability
  // stands apart, since it must be answered while the preview is off.
  return [
    [devices.available.channel, { from: 'manager', run: () => ({ available: isOn() }) }],
    ...deviceOperations.map(
      (operation): Route => [
        devices[operation].channel,
        { from: 'manager', takes: 2, run: ([request]) => answer(operation, request) },
      ],
    ),
  ];
}
