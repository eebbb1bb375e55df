import { UNEXPLAINED } from '../failures/app.ts';
import { Failure } from '../failures/failure.ts';
import { type DeviceCode, deviceCodeMessages } from '../failures/host-code-messages.ts';
import { isKeyOf } from '../json.ts';
import { AgentRefusal } from './agent-refusal.ts';
import { failureFacts, isStatusBetween } from './errors.ts';

/** A refusal in the words of its area. Where the cause is one that a person can see to, its code brings them that. */
export class DeviceFailure extends Failure {
  readonly code: DeviceCode | undefined;

  constructor(message: string, code?: DeviceCode, options?: ErrorOptions) {
    super(code ? deviceCodeMessages[code] : UNEXPLAINED, message, options);
    this.code = code;
  }
}

/** The failure as one of the few that a request about devices may tell. */
export function toDeviceRefusal(failure: unknown): AgentRefusal {
  const code = deviceCodeOf(failure);
  const isOne = failure instanceof AgentRefusal && failure.code === code;
  return isOne ? failure : new AgentRefusal(code, undefined, { cause: failure });
}

export function deviceCodeOf(failure: unknown): DeviceCode {
  const { code, status, name } = failureFacts(failure);
  if (isKeyOf(deviceCodeMessages, code)) return code;
  if (code === 'NATIVE_CAPABILITY_DISABLED') return 'NATIVE_DEVICE_SERVICE_NOT_ENABLED';
  if (code === 'NATIVE_SIGN_IN_REQUIRED' || status === 401) return 'NATIVE_DEVICE_SIGN_IN_REQUIRED';
  if (code === 'NATIVE_ACCOUNT_MISMATCH' || status === 403) return 'NATIVE_DEVICE_ACCESS_DENIED';
  if (code === 'NATIVE_PROJECT_REQUIRED') return 'NATIVE_DEVICE_PROJECT_REQUIRED';
  if (code === 'NATIVE_PROJECT_CONFLICT' || code === 'NATIVE_PROJECT_UNAVAILABLE')
    return 'NATIVE_DEVICE_PROJECT_CHANGED';
  if (code === 'TARROWIND_PROTECTED_STORAGE_UNAVAILABLE') return 'NATIVE_DEVICE_PROTECTED_STORAGE';
  if (code === 'TARROWIND_PROTECTED_STORAGE_UNREADABLE') return 'NATIVE_DEVICE_STORAGE_UNREADABLE';
  if (status === 404) return 'NATIVE_DEVICE_NOT_FOUND';
  if (status === 409) return 'NATIVE_DEVICE_CHANGED';
  if (status === 423) return 'NATIVE_DEVICE_PRIVATE_MODE';
  if (status === 429) return 'NATIVE_DEVICE_RATE_LIMITED';
  if (isStatusBetween(status, 500, 599)) return 'NATIVE_DEVICE_SERVICE_UNAVAILABLE';
  if (code === 'NATIVE_NETWORK_UNAVAILABLE') return 'NATIVE_DEVICE_NETWORK_UNAVAILABLE';
  return name === 'TimeoutError' ? 'NATIVE_DEVICE_TIMED_OUT' : 'NATIVE_DEVICE_UNAVAILABLE';
}
