import { uptime } from 'node:os';
import { errorCode } from './errors.ts';

/** The boot time is computed from two clocks and so is only roughly known. */
const BOOT_TIME_MARGIN_MS = 2 * 60_000;

export function isProcessId(value: unknown): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0;
}

/** In doubt a process is alive: one of another user answers the null signal with a refusal. */
export function isProcessAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return errorCode(error) !== 'ESRCH';
  }
}

/** A process id that was noted before the computer last started is somebody else's by now. */
export function isBeforeLastBoot(timeMs: number): boolean {
  return timeMs < Date.now() - uptime() * 1000 - BOOT_TIME_MARGIN_MS;
}
