import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { EngineCore } from '../../engine/modules.ts';
import type { RemoteControl } from '../../engine/services/devices.ts';
import { remoteControlEnabled } from './settings.ts';
import type { RemoteControlWorker } from './worker.ts';

const POLL_MS = 2000;

/** The worker and its timer begin with the first tick that finds a folder allowed. Without phone access, nothing wakes. */
export function buildRemoteControl(core: EngineCore, secrets: SecretVault, now = () => Date.now()): RemoteControl {
  let worker: Promise<RemoteControlWorker> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let stopped = false;

  const tick = async () => {
    const isWanted = worker !== undefined || (await remoteControlEnabled());
    if (stopped || !isWanted) return;
    timer ??= setInterval(tick, POLL_MS).unref();
    worker ??= import('./on-the-engine.ts').then(({ workerOnEngine }) => workerOnEngine(core, secrets, now));
    await worker.then(
      (loaded) => loaded.tick(),
      (error) => {
        clearInterval(timer);
        core.log.error(`remote control could not be loaded: ${errorMessage(error)}`);
      },
    );
  };

  return {
    tick,
    start: () => void tick(),
    async stop() {
      stopped = true;
      clearInterval(timer);
      await (await worker)?.stop();
    },
  };
}
