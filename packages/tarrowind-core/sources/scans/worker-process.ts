import { spawn } from 'node:child_process';
import { constants, setPriority } from 'node:os';
import { createInterface } from 'node:readline';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import type { ScanProgress } from '../../scan-worker/records.ts';

const KEPT_ERROR_TEXT = 8000;
/** Far beyond any real scan; a worker that hangs would hold its slot for good. */
const TIME_LIMIT_MINUTES = 30;

export interface WorkerProcess {
  /** Resolves once the worker has ended: to why it failed, or to nothing when it did its job. */
  failure: Promise<string | undefined>;
  stop(): void;
}

export function startWorker(
  workerPath: string,
  jobFile: string,
  onProgress: (progress: Partial<ScanProgress>) => void,
): WorkerProcess {
  // In a group of its own, so that the compiler which it starts is stopped with it.
  const child = spawn(process.execPath, [workerPath, jobFile], {
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
    detached: IN_OWN_GROUP,
  });
  // Not SIGTERM: the compiler takes that only between two questions, and one question can last for ever.
  const stop = () => signalGroup(child.pid, 'SIGKILL');
  try {
    if (child.pid) setPriority(child.pid, constants.priority.PRIORITY_LOW);
  } catch {
    // It has ended already.
  }

  let errorText = '';
  child.stderr?.setEncoding('utf8').on('data', (text) => {
    errorText = (errorText + text).slice(-KEPT_ERROR_TEXT);
  });
  if (child.stdout) {
    createInterface(child.stdout).on('line', (line) => {
      const progress = parseJson(line);
      if (isRecord(progress)) onProgress(progress);
    });
  }

  const { promise: failure, resolve } = Promise.withResolvers<string | undefined>();
  const timeLimit = setTimeout(() => {
    errorText = `The scan took longer than ${TIME_LIMIT_MINUTES} minutes and was stopped.`;
    stop();
  }, TIME_LIMIT_MINUTES * 60_000).unref();
  child.on('error', (error) => resolve(error.message));
  // A compiler that outlives its worker would hold the pipes open, and with them the scan.
  if (IN_OWN_GROUP) child.on('exit', stop);
  // Not "exit", at which its last lines may still be on their way.
  child.on('close', (code, signal) =>
    resolve(code === 0 ? undefined : errorText.trim() || `worker exited with ${signal ?? code}`),
  );
  return { failure: failure.finally(() => clearTimeout(timeLimit)), stop };
}
