/** `node scanning-program.ts <source id>`: starts a scan, says so, and stays to be killed. */
import { join } from 'node:path';
import { createLogger } from '@tarrowind/shared/logging/logger.ts';
import { LocalSourceCoordinator } from '../coordinator.ts';

const workerPath = join(import.meta.dirname, 'held-worker.ts');
const coordinator = new LocalSourceCoordinator(createLogger(), {
  workerPath,
  systemIdleSeconds: () => 0,
  onBatteryPower: () => false,
});
await coordinator.start();
await coordinator.scan(process.argv[2]!);
console.log('scanning');
