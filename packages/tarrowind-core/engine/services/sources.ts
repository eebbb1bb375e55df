import type { BackgroundService } from './background-service.ts';

/** Local folders that are scanned as sources of a project. */
export interface SourceServices {
  coordinator: BackgroundService;
}
