/*
 * Builds the routes through which the manager window reads and changes the done gate, private mode
 * and start at login. Handlers that receive arguments check them first, then pass the work to the
 * engine's private-mode part or to `startAtLogin`. Some also have the tray refreshed, and they
 * work without a tray too.
 */
import { settings } from '../../windows/bridge/areas/settings.ts';
import {
  requireDismissal,
  requireOnOff,
  requirePrivateModeChoice,
  requirePrivateModeLevel,
} from '../gate/argument-checks.ts';
import { type Route, routes } from '../gate/handler.ts';
import { requireEngine, type Shell } from '../shell.ts';

const READ = { from: 'manager' } as const;
const CHANGE = { from: 'manager', changes: true, takes: 1 } as const;

export function answerSettings(shell: Shell): Route[] {
  const { startAtLogin } = shell;
  // A function and not a value, so the engine is asked for at each request and not while the
  // routes are being built.
  const switches = () => requireEngine(shell).privateMode;
  return routes(settings, {
    getDoneGate: { ...READ, run: () => switches().getEnforceDoneDeployed() },
    setDoneGate: {
      ...CHANGE,
      run: ([enabled]) => switches().setEnforceDoneDeployed(requireOnOff(enabled, 'Invalid enforcement setting.')),
    },

    getPrivateMode: {
      ...READ,
      async run() {
        const state = await switches().getPrivateMode({ fresh: true });
        shell.tray?.refreshInBackground();
        return state;
      },
    },
    setPrivateMode: {
      ...CHANGE,
      takes: 2,
      async run([choice, level]) {
        const setting = await switches().setPrivateMode(
          requirePrivateModeChoice(choice),
          requirePrivateModeLevel(level),
        );
        // Awaited, unlike the background refreshes here, so the page gets its answer only after
        // the tray's refresh has ended.
        await shell.tray?.refresh();
        return setting;
      },
    },

    getTrayProblem: { ...READ, run: () => shell.tray?.problem() ?? null },
    getAutostart: { ...READ, run: () => startAtLogin.isStartAtLoginEnabled() },
    setAutostart: {
      ...CHANGE,
      async run([enabled]) {
        await startAtLogin.setStartAtLogin(requireOnOff(enabled, 'Invalid start-at-login setting.'));
        shell.tray?.refreshInBackground();
        // Read back after the change, so the page learns what is in force and not merely what it
        // asked for.
        return startAtLogin.isStartAtLoginEnabled();
      },
    },
    getAutostartRegression: { ...READ, run: async () => (await startAtLogin.startAtLoginRegression()) ?? null },
    dismissAutostartRegression: {
      ...CHANGE,
      run: ([signature]) => startAtLogin.dismissStartAtLoginNudge(requireDismissal(signature)),
    },
  });
}
