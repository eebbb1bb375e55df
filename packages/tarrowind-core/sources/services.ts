import type { EngineCore } from '../engine/core.ts';
import { LocalSourceCoordinator } from './coordinator.ts';

/** Local folders that are scanned as sources of a project. */
export function buildSourceServices({ log, options }: EngineCore) {
  return { coordinator: new LocalSourceCoordinator(log, options.localSources) };
}
