import { activity } from './activity.ts';
import { error, hostCode, updateError } from './failures/error.ts';
import { activation, planSummary } from './plans.ts';
import { nativeRoleAttention, nativeRoleExpiry } from './roles.ts';
import { scanStatus } from './scans.ts';
import { nativeGuardNotice, nativeStopCause } from './tasks.ts';

/**
 * The words in which the windows tell of failures and states. No window shows a failure's message, a server's text or an
 * installer's step as it arrived: all of it passes through here, and only the app's own sentences come out.
 */
export const TarrowindCopy = Object.freeze({
  error,
  hostCode,
  nativeStopCause,
  nativeGuardNotice,
  nativeRoleAttention,
  nativeRoleExpiry,
  updateError,
  activation,
  planSummary,
  activity,
  scanStatus,
});

Reflect.defineProperty(globalThis, 'TarrowindCopy', { value: TarrowindCopy });
