import { codedError } from '@tarrowind/shared/agent/errors.ts';
import type { CaptureMode } from '@tarrowind/shared/app-records/private-mode.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';

/** The mode that an account's policy sets now. A reply that is not plainly one fails: privacy is never guessed. */
export function captureModeOf(reply: unknown, now: number): CaptureMode {
  const { active, until, level } = fieldsOf(reply);
  const endsAt = until === 'infinity' ? Infinity : typeof until === 'string' ? Date.parse(until) : Number.NaN;
  const mode = level ?? 'private';
  const hasTimes = typeof active === 'boolean' && (until === null ? !active : !Number.isNaN(endsAt));
  if (!hasTimes || (mode !== 'private' && mode !== 'read_only')) {
    throw codedError('NATIVE_CAPTURE_POLICY_UNAVAILABLE', 'Native capture policy unavailable');
  }
  return endsAt > now ? mode : 'normal';
}

export function stricterMode(a: CaptureMode, b: CaptureMode): CaptureMode {
  return a === 'private' || b === 'normal' ? a : b;
}
