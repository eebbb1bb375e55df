/** Something that runs from the engine's start to its stop. `stop` is also called when `start` never was. */
export interface BackgroundService {
  start(): void | Promise<void>;
  stop(): void | Promise<void>;
}
