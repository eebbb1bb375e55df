import type { BackgroundService } from './background-service.ts';

/** The coding agents' own memory, and its sync with the service. */
export interface MemoryServices {
  watcher: BackgroundService & { refreshSignedIn(): Promise<void> };
  /** Built only with `features.memorySync`. */
  coordinator?: BackgroundService;
}
