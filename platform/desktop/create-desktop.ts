import { type ApplicationFacts, NodeApplication } from './application.ts';
import type { DesktopLog, DesktopPlatform } from './desktop-platform.ts';
import { createDialogs } from './dialogs/create-dialogs.ts';
import { filePicker } from './dialogs/file-picker.ts';
import { raiseMessageBoxes } from './dialogs/message-box.ts';
import { createSystem } from './system/create-system.ts';
import type { StorageKey } from './system/protected-storage.ts';
import { TEST_MODE_VARIABLE, TestMode } from './test-mode.ts';
import { BrowserHost } from './windows/browser-host.ts';
import { sweepProfiles } from './windows/browser-profile.ts';
import { pageAddress } from './windows/page-files.ts';

const PAGES_ORIGIN = 'https://tarrowind.invalid';

/** What the entry of a trial does in its own way. It is passed in code, so an installed app cannot be led to it. */
export interface TrialWays {
  storageKey?: StorageKey;
  /** Called as the process ends, in place of starting the next one apart from it. */
  startAgain?: () => void;
}

export interface DesktopOptions extends ApplicationFacts, TrialWays {
  /** The folder of the windows' built pages. */
  pages: string;
  log: DesktopLog;
}

/**
 * The desktop of this computer, headless when it has no display. It holds the process until the application quits or
 * the desktop is disposed, and starts nothing before it is used.
 *
 * @example
 * const desktop = createDesktop({ pages, packaged: false, version, resources, executable, log });
 * const window = await desktop.windows.open({ page: 'manager.html', bounds, bridge, onRequest });
 * await window.load();
 * await window.show();
 */
export function createDesktop(options: DesktopOptions): DesktopPlatform {
  const test = testMode(options);
  // Only on Linux can a test have a display of its own.
  const headless = isHeadless() || (test !== undefined && process.platform !== 'linux');
  const site = { origin: PAGES_ORIGIN, folder: options.pages };
  const host = new BrowserHost({ headless, onDebuggable: test && ((profile) => test.announceBrowser(profile)) });
  // Without a display, as over SSH, the app belongs to no session.
  const onSessionEnd = headless ? undefined : () => application.quit();
  const realSystem = createSystem({ ...options, onSessionEnd });
  const system = test?.standInFor(realSystem) ?? realSystem;
  const audience = test ? 'test' : headless ? 'nobody' : 'user';
  const swept = sweepProfiles();

  const dispose = async () => {
    await Promise.all([host.dispose(), system.dispose(), swept]);
    application.dispose();
  };
  const application = new NodeApplication(options, {
    closeWindows: () => host.closeWindows(),
    dispose,
    startAgain: options.startAgain,
  });
  application.onQuitRequested(raiseMessageBoxes);

  return {
    ...system,
    application,
    windows: {
      pageAddress: (file) => pageAddress(site, file),
      open: (window) => host.open(site, window),
      onMissed(handler) {
        host.onMissed = handler;
      },
    },
    screens: host.screens,
    dialogs: createDialogs({ host, picker: test?.picker ?? filePicker, audience }),
    opener: { ...system.opener, copyText: (text) => host.copyText(text) },
    dispose,
  };
}

export function isHeadless(): boolean {
  return process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY;
}

/** A debugging port would let anybody on this computer act as the user, so an installed app never opens one. */
function testMode({ packaged, log }: DesktopOptions): TestMode | undefined {
  const folder = process.env[TEST_MODE_VARIABLE];
  if (!folder) return undefined;
  if (!packaged) return new TestMode(folder);
  log(`${TEST_MODE_VARIABLE} is ignored: an installed app has no test mode.`);
  return undefined;
}
