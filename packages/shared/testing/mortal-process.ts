/** A step that dies before one of its effects on the disk: played in this process, or by a child that is really killed. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { relative } from 'node:path';
import { text } from 'node:stream/consumers';
import { isDeepStrictEqual } from 'node:util';
import type { Effect } from '../files/disk.ts';
import { readFiles } from './folder-contents.ts';

export type Step = (folder: string) => unknown;

const currentProcess = new AsyncLocalStorage<MortalProcess>();

/** For `watchEffects`. */
export function watchMortalProcesses({ kind, path }: Effect): void {
  currentProcess.getStore()?.beforeEffect(kind, path);
}

/**
 * One step, as a process that may be killed. From its death on every effect of it fails, so that no `catch` or
 * `finally` can tidy the disk. It is left to unwind rather than to hang, because a real kill would also free its file
 * handles and its places in module-wide queues, which the recovery needs.
 */
export class MortalProcess {
  effects = 0;
  /** The effect that it did not live to cause. */
  death: string | undefined;
  /** Told of each effect before it is counted and comes about. */
  onEffect: ((effect: string) => void) | undefined;
  readonly #folder: string;
  readonly #diesAt: number | undefined;
  #filesAtDeath: unknown;

  constructor(folder: string, diesAt: number | undefined) {
    this.#folder = folder;
    this.#diesAt = diesAt;
  }

  beforeEffect(kind: string, path: string): void {
    // A kill loses nothing that is unflushed, so one before a flush leaves what one before the next effect does.
    if (!this.death && kind !== 'flush') {
      const effect = `effect ${this.effects + 1} (${kind} ${relative(this.#folder, path)})`;
      this.onEffect?.(effect);
      if (this.effects++ === this.#diesAt) {
        this.death = effect;
        this.#filesAtDeath = readFiles(this.#folder);
      }
    }
    if (this.death) throw new Error('The process was killed.');
  }

  async run(step: Step): Promise<void> {
    try {
      await currentProcess.run(this, step, this.#folder);
    } catch (error) {
      if (!this.death) throw error;
    }
    if (this.#diesAt === undefined) return;
    if (!this.death) throw new Error('a step had fewer effects than when they were counted');
    if (!isDeepStrictEqual(readFiles(this.#folder), this.#filesAtDeath)) {
      throw new Error(`files changed after the death before ${this.death}: past disk.ts, or by effects side by side`);
    }
  }
}

/** Runs Node with these arguments, in this process's environment, until it sends itself SIGKILL before that effect. */
export async function runUntilKilled(args: readonly string[], diesAt: number): Promise<void> {
  const child = spawn(process.execPath, ['--import', import.meta.resolve('./kill-at-effect.ts'), ...args], {
    env: { ...process.env, KILL_AT_EFFECT: String(diesAt) },
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  const [errors] = await Promise.all([text(child.stderr), once(child, 'close')]);
  if (child.signalCode !== 'SIGKILL') throw new Error(`the program ended before it was to be killed: ${errors}`);
}
