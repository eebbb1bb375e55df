import { checkPageRequest, checkReply, type Taken, type Told } from '@tarrowind/shared/agent/exchange.ts';
import { type DeviceOperation, type DeviceTable, deviceTable } from './table.ts';

/** It names no member and no value: it is written to the log. */
const INVALID = 'Invalid device metadata';

/** Answers whatever the devices panel sent. `call` runs an entry of the device service's request table. */
export async function answerDeviceRequest<Operation extends DeviceOperation>(
  call: (key: string, request: unknown) => Promise<unknown>,
  operation: Operation,
  request: unknown,
): Promise<Told<DeviceTable[Operation]>> {
  return checkDeviceReply(operation, await call(`nativeDevices.${operation}`, checkDeviceRequest(operation, request)));
}

export function checkDeviceRequest<Operation extends DeviceOperation>(
  operation: Operation,
  request: unknown,
): Taken<DeviceTable[Operation]> {
  return checkPageRequest(deviceTable[operation], request, INVALID);
}

export function checkDeviceReply<Operation extends DeviceOperation>(
  operation: Operation,
  reply: unknown,
): Told<DeviceTable[Operation]> {
  return checkReply(deviceTable[operation], reply, INVALID);
}
