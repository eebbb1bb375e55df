import type { SyncScene } from '../sync-scene.ts';
import type { Dice } from './dice.ts';
import type { Ledger } from './ledger.ts';
import type { Machine } from './machine.ts';

/** What every step of a history is given. */
export interface Scene {
  dice: Dice;
  ledger: Ledger;
  machines: Machine[];
  service: SyncScene;
  /** What happened so far, for the message of a failure. */
  story: string[];
}

/** Gives what happened. */
export type Step = (scene: Scene, machine: Machine) => string | Promise<string>;
