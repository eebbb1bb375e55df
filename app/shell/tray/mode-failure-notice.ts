/*
 * Words the notice for a failed change of mode, with the failure's own sentence as the body or
 * general advice when it has none.
 */
import type { DesktopNotice } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { PrivateModeDuration, PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import { sentenceOf } from '@tarrowind/shared/failures/failure.ts';

const NOT_ON = { private: 'Private mode was not turned on', read_only: 'Read-only mode was not turned on' };

export function modeFailureNotice(
  duration: PrivateModeDuration,
  level: PrivateModeLevel,
  failure: unknown,
): DesktopNotice {
  // For "off" the level is the mode being left, so the NOT_ON text would report the wrong change.
  return {
    title: `Vextal — ${duration === 'off' ? 'Couldn’t switch back to normal' : NOT_ON[level]}`,
    body: sentenceOf(failure) ?? 'Try again, or open Tarrowind to check the mode.',
  };
}
