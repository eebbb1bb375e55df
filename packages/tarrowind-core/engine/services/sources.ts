import type { LocalSource } from '@tarrowind/shared/app-records/local-sources.ts';
import type { BackgroundService } from './background-service.ts';

/** Local folders that are scanned as sources of a project. */
export interface SourceServices {
  coordinator: SourceCoordinator;
}

export interface SourceCoordinator extends BackgroundService {
  list(): LocalSource[];
}
