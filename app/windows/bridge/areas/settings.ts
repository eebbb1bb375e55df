import type {
  DoneGateSetting,
  PrivateModeDuration,
  PrivateModeLevel,
  PrivateModeSetting,
  PrivateModeState,
} from '@tarrowind/shared/app-records/private-mode.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { area, ask, type Done, push } from '../define.ts';
import type { StartAtLoginNudge } from '../records/start-at-login.ts';

export const settings = area('settings', {
  getDoneGate: ask<[], DoneGateSetting>(),
  setDoneGate: ask<[enabled: boolean], { enabled: boolean }>(),
  getPrivateMode: ask<[], PrivateModeState>(),
  setPrivateMode: ask<[duration: PrivateModeDuration, level?: PrivateModeLevel], PrivateModeSetting>({
    shape: (duration, level = 'private') => [duration, level],
  }),
  /** Sent after each change in the tray, also one that failed: it may have gone through although its answer was lost. */
  onPrivateModeChanged: push<[]>(),
  /** Why there is no tray icon, if so. */
  getTrayProblem: ask<[], Sentence | null>(),
  getAutostart: ask<[], boolean>(),
  /** Answers whether the system will now start the app at login. */
  setAutostart: ask<[enabled: boolean], boolean>(),
  getAutostartRegression: ask<[], StartAtLoginNudge | null>(),
  dismissAutostartRegression: ask<[signature: string], void>(),
});

/** What opens outside the app. */
export const links = area('links', {
  openAccount: ask<[], Done>(),
  openHelp: ask<[], Done>(),
  emailSupport: ask<[], Done>(),
  openWebsite: ask<[], Done>(),
  openLogs: ask<[], Done>(),
  openCursorPlugins: ask<[], Done>(),
});
