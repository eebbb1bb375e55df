import type { EngineCore } from '../engine/core.ts';
import type { SourceServices } from '../engine/services/sources.ts';
import { LocalSourceCoordinator } from './coordinator.ts';

export function buildSourceServices({ log, options }: EngineCore): SourceServices {
  return { coordinator: new LocalSourceCoordinator(log, options.localSources) };
}
