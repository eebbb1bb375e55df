import { area, ask, type Done, push } from '../define.ts';
import type { SetupAction, SetupProgress } from '../records/setup.ts';

export const setup = area('setup', {
  getSetupProgress: ask<[], SetupProgress>(),
  updateSetupProgress: ask<[action: SetupAction], SetupProgress>(),
  /** Goes back to the sign-in window. */
  reviewAccount: ask<[], void>(),
  /** Opens the manager; refused unless setup is complete. */
  finishSetup: ask<[], void>(),
  /** Opens the setup window where the user left it, or the sign-in window when signed out. */
  resumeSetup: ask<[], void>(),
  /** Starts setup over, from the sign-in window. */
  openSetup: ask<[], Done>(),
  onSetupChanged: push<[]>(),
});
