import { readdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Application, LoginItem } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { isMissing } from '@tarrowind/shared/files/is-missing.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import type { StartAtLoginNudge } from '../../windows/bridge/records/start-at-login.ts';
import { desktopEntryRegistration } from './desktop-entry.ts';
import { readAutostartIntent, writeAutostartIntent } from './intent.ts';
import { isNudgeDismissed, nudgeMessage, recordDismissal } from './nudge.ts';
import { loginItemRegistration, type Registration } from './registration.ts';

/** What start at login needs of the desktop. */
export interface LoginDesktop {
  application: Pick<Application, 'packaged' | 'executable' | 'paths'>;
  loginItem: LoginItem;
}

/**
 * Keeps two things apart: the system's registration, which others may change, and the user's saved intent. Where the
 * system has turned the registration off, the app asks and never turns it back on by itself.
 */
export class StartAtLogin {
  readonly #application: LoginDesktop['application'];
  readonly #folder: string;
  readonly #platform: NodeJS.Platform;
  readonly #registration: Registration;
  /** Two quick clicks must not leave the intent with one choice and the system with the other. */
  readonly #changes = new SerialQueue();

  constructor({ application, loginItem }: LoginDesktop, platform = process.platform) {
    this.#application = application;
    this.#folder = application.paths.applicationData;
    this.#platform = platform;
    this.#registration =
      platform === 'linux'
        ? desktopEntryRegistration(application.executable)
        : loginItemRegistration(loginItem, platform);
  }

  /** Whether the system will start the app at the next login. */
  isStartAtLoginEnabled(): Promise<boolean> {
    return this.#registration.isEnabled();
  }

  /** The user's choice. It is saved even when the system then refuses it. */
  setStartAtLogin(enabled: boolean): Promise<void> {
    return this.#changes.run(async () => {
      await writeAutostartIntent(this.#folder, enabled);
      await this.setPlatformStartAtLogin(enabled);
    });
  }

  /** Changes the system's registration and leaves the saved intent alone. */
  setPlatformStartAtLogin(enabled: boolean): Promise<void> {
    return this.#registration.set(enabled);
  }

  hasAutostartArgument(): Promise<boolean> {
    return this.#registration.hasMarker();
  }

  /** At each start of a packaged app: turns it on at the first run, later mends it. Tells whether it is on. */
  async applyStartAtLoginDefault(): Promise<boolean> {
    if (!this.#application.packaged) return false;
    return this.#changes.run(async () => {
      const intent = await readAutostartIntent(this.#folder);
      const enabled = await this.isStartAtLoginEnabled();
      const isLost = enabled && intent?.preferredEnabled !== false && (await this.#namesLostApp());
      if (isLost || (!intent && !enabled)) {
        await this.setPlatformStartAtLogin(true);
      } else if (intent && enabled && !(await this.hasAutostartArgument())) {
        // Without the marker the app still starts; it only opens its window too.
        await this.setPlatformStartAtLogin(true).catch(() => {});
      }
      if (!intent) await writeAutostartIntent(this.#folder, true);
      return this.isStartAtLoginEnabled();
    });
  }

  /** Whether the app that is registered was moved or replaced. While it is there, another copy leaves it its place. */
  async #namesLostApp(): Promise<boolean> {
    const program = await this.#registration.program();
    return program !== undefined && isGone(program).catch(() => false);
  }

  /** The nudge, when the user wants start at login, the system has it off, and this was not dismissed. */
  async startAtLoginRegression(): Promise<StartAtLoginNudge | undefined> {
    if (!this.#application.packaged) return undefined;
    await this.#changes.settled();
    const intent = await readAutostartIntent(this.#folder).catch(() => undefined);
    if (!intent?.preferredEnabled || (await this.isStartAtLoginEnabled())) return undefined;
    if (await isNudgeDismissed(this.#folder, intent.updatedAt)) return undefined;
    return { signature: intent.updatedAt, message: nudgeMessage(this.#platform) };
  }

  dismissStartAtLoginNudge(signature: string): Promise<void> {
    return this.#changes.run(() => recordDismissal(this.#folder, signature));
  }
}

/** Where systems put the folder of a drive, and take it away with the drive. */
const DRIVES = /^\/((run\/)?media(\/[^/]+)?|run|mnt|Volumes)?$/;

/** An app may only be away with its drive, whose own folder is then missing or empty. The nearest other one tells. */
async function isGone(program: string): Promise<boolean> {
  // What macOS ran before it was moved to its place: a download under a path of its own, or an app on its disk image.
  if (/\/AppTranslocation\/|^\/Volumes\/[^/]*Tarrowind/.test(program)) return true;
  if (!(await isMissing(program))) return false;
  for (const folder of foldersUpward(dirname(program))) {
    if (!(await isMissing(folder)) && (await readdir(folder)).length > 0) return !DRIVES.test(folder);
  }
  return false;
}
