import type { Notice } from '@tarrowind/shared/logging/notifier.ts';
import { type RecordingLogger, recordingLogger } from '@tarrowind/shared/testing/recording-logger.ts';
import { onTestFinished } from 'vitest';
import type { EngineStartOptions } from '../../engine/start-options.ts';
import { Engine } from '../engine.ts';
import type { EngineModules } from '../modules.ts';
import { amongStandIns } from './recording-modules.ts';

/** An engine in the running test's process and home, until the test has finished. Modules that are not given only pretend. */
export async function startEngine(
  modules: Partial<EngineModules> = {},
  options: EngineStartOptions = {},
): Promise<{ engine: Engine; log: RecordingLogger; notices: Notice[] }> {
  const log = recordingLogger();
  const notices: Notice[] = [];
  const started = await Engine.start(
    { logger: log, notifySink: (notice) => void notices.push(notice), ...options },
    amongStandIns(modules),
  );
  if (started.kind !== 'running') throw new Error(`An engine runs already, as process ${started.pid}.`);
  // The promise of stop is returned, so vitest waits for it before the test counts as finished.
  onTestFinished(() => started.engine.stop());
  return { engine: started.engine, log, notices };
}
