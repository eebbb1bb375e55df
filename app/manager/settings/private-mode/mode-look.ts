import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import type { IconName } from '../../../windows/look/art/icon-paths.ts';
import type { Tone } from '../../../windows/look/tone.ts';

/** The same colours as the ring of the tray's icon. */
export const MODE_LOOKS: Record<PrivateModeLevel, { tone: Tone; icon: IconName }> = {
  read_only: { tone: 'warn', icon: 'eye' },
  private: { tone: 'private', icon: 'lock' },
};
