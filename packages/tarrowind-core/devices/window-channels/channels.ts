import type { DeviceOperation } from '../device-service/request-names.ts';
import { checkDeviceReply, type DeviceReplies } from './replies.ts';
import { checkDeviceRequest } from './requests.ts';

/** Answers whatever the devices panel sent. `call` runs an entry of the device service's request table. */
export async function answerDeviceRequest<Operation extends DeviceOperation>(
  call: (key: string, request: unknown) => Promise<unknown>,
  operation: Operation,
  request: unknown,
): Promise<DeviceReplies[Operation]> {
  return checkDeviceReply(operation, await call(`nativeDevices.${operation}`, checkDeviceRequest(operation, request)));
}
