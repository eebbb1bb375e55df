import type { DesktopLog, DesktopSystem, Tray, TrayOptions } from '../desktop-platform.ts';
import { KeyringKey } from './keyring-key.ts';
import { createLoginItem } from './login-item.ts';
import { Notices } from './notices.ts';
import { createOpener } from './opener.ts';
import { SampledPower } from './power.ts';
import { EncryptedStorage, type StorageKey } from './protected-storage.ts';
import { SessionBus } from './session-bus.ts';

export interface SystemOptions {
  /** The launcher that a login item starts. */
  executable: string;
  log: DesktopLog;
  /** In place of the key in the system's keyring. */
  storageKey?: StorageKey;
  /** Called when the Linux desktop session that the app belongs to has ended. */
  onSessionEnd?: (() => void) | undefined;
}

/** Builds the half of the desktop that needs no window. Nothing is loaded, opened or started until it is used. */
export function createSystem(options: SystemOptions): DesktopSystem {
  const log = withoutRepeats(options.log);
  const bus = new SessionBus(log, options.onSessionEnd);
  const notices = new Notices(bus, log);
  const power = new SampledPower(bus, log);
  const keyring = new KeyringKey(bus, log);
  const trays: Tray[] = [];
  return {
    async openTray(trayOptions) {
      const tray = await openTray(trayOptions, bus, log);
      trays.push(tray);
      return tray;
    },
    showNotice: (notice) => notices.show(notice),
    loginItem: createLoginItem(options.executable),
    power,
    protectedStorage: new EncryptedStorage(options.storageKey ?? keyring),
    stopAsking: () => keyring.stopAsking(),
    opener: createOpener(bus),
    async dispose() {
      for (const tray of trays.splice(0)) tray.destroy();
      power.dispose();
      await notices.settled();
      await bus.dispose();
    },
  };
}

async function openTray(options: TrayOptions, bus: SessionBus, log: DesktopLog): Promise<Tray> {
  if (process.platform === 'linux') {
    const { StatusNotifier } = await import('../tray/status-notifier.ts');
    return new StatusNotifier(options, bus, log);
  }
  const { PackagedTray, startTrayHelper } = await import('../tray/packaged-tray.ts');
  return new PackagedTray(options, startTrayHelper, log);
}

/** What a computer lacks, it lacks at every try: once in the log is enough. */
function withoutRepeats(log: DesktopLog): DesktopLog {
  const said = new Set<string>();
  return (message) => {
    if (said.has(message)) return;
    said.add(message);
    log(message);
  };
}
