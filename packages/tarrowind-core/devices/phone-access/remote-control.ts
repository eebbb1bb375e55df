import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { EngineCore } from '../../engine/core.ts';
import { remoteControlEnabled } from './settings.ts';
import type { RemoteControlWorker } from './worker.ts';

const POLL_MS = 2000;

/** The worker begins with the first tick that finds a folder allowed. Without phone access, no timer wakes. */
export function buildRemoteControl(core: EngineCore, secrets: SecretVault, now = () => Date.now()) {
  let worker: Promise<RemoteControlWorker> | undefined;
  let timer: NodeJS.Timeout | undefined;
  let stopped = false;

  const setPolling = (isOn: boolean) => {
    if (!isOn) clearInterval(timer);
    timer = isOn ? (timer ?? setInterval(tick, POLL_MS).unref()) : undefined;
  };

  const tick = async () => {
    const isWanted = worker !== undefined || (await remoteControlEnabled());
    if (stopped || !isWanted) return;
    setPolling(true);
    worker ??= import('./on-the-engine.ts').then(({ workerOnEngine }) => workerOnEngine(core, secrets, now));
    await worker.then(
      async (loaded) => {
        await loaded.tick();
        // A pass that began before phone access was switched off leaves its agents for the next one to end.
        const isOn = loaded.isConnected || (await remoteControlEnabled());
        setPolling(isOn && !stopped);
      },
      (error) => {
        setPolling(false);
        core.log.error(`remote control could not be loaded: ${errorMessage(error)}`);
      },
    );
  };

  return {
    /** Polls now, unless a poll is under way. Never fails. */
    tick,
    start: () => void tick(),
    async stop() {
      stopped = true;
      setPolling(false);
      await (await worker)?.stop();
    },
  };
}
