import { AsyncLocalStorage } from 'node:async_hooks';
import { existsSync, rmSync } from 'node:fs';
import { relative } from 'node:path';
import { inspect, isDeepStrictEqual } from 'node:util';
import { watchEffects } from '../files/disk.ts';
import { readFiles } from './folder-contents.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** Thousands of runs flush thousands of times, which on a busy disk takes minutes and proves nothing about a kill. */
const IN_MEMORY = existsSync('/dev/shm') ? '/dev/shm' : undefined;

type Step = (folder: string) => unknown;

/** Every step is given a folder that is also `HOME`. Steps stand for separate processes: let them share no object. */
export interface Transaction {
  /** Lays out what is there before the work. Never interrupted. */
  prepare?: Step;
  work: Step;
  /** What the next start does. It also runs after work that was not interrupted. */
  recover?: Step;
  /** What is compared with `allowed` in the end: all files with their text (`readFiles`) unless given. */
  outcome?: Step;
  /** The outcomes that are sound; usually the state before and the state after. */
  allowed: unknown[];
  /**
   * For long transactions: the recovery dies too only after the first death to leave each set of file names. With
   * `CRASH_ALL_PAIRS` in the environment it does after every death all the same.
   */
  samplePairs?: boolean;
}

/**
 * Proves that a kill loses nothing. Lets the work die before each of its effects on the disk in turn, each time in a
 * fresh folder, and then the recovery before each of its own; fails, naming the deaths, on an outcome not allowed.
 * Gives the different outcomes that it saw, the undisturbed one first.
 *
 * @example
 * await crashAtEveryEffect({
 *   prepare: (folder) => writeFiles(folder, { state: 'old' }),
 *   work: (folder) => replaceFile(join(folder, 'state'), 'new'),
 *   outcome: (folder) => readFiles(folder, /\.tmp$/),
 *   allowed: [{ state: 'old' }, { state: 'new' }],
 * });
 */
export async function crashAtEveryEffect(transaction: Transaction): Promise<unknown[]> {
  const home = process.env.HOME;
  const outcomes: unknown[] = [];
  const sampled = new Set<string>();

  async function attempt(workDiesAt?: number, recoveryDiesAt?: number) {
    const result = await runScenario(transaction, workDiesAt, recoveryDiesAt);
    if (!outcomes.some((seen) => isDeepStrictEqual(seen, result.outcome))) outcomes.push(result.outcome);
    return result;
  }

  watchEffects(({ kind, path }) => currentProcess.getStore()?.beforeEffect(kind, path));
  try {
    const { workEffects } = await attempt();
    if (workEffects === 0) throw new Error('The work changed nothing through disk.ts, so there is nothing to prove.');
    for (let first = 0; first < workEffects; first++) {
      const { recoveryEffects, namesAtDeath } = await attempt(first);
      if (transaction.samplePairs && !process.env.CRASH_ALL_PAIRS && sampled.has(namesAtDeath)) continue;
      sampled.add(namesAtDeath);
      for (let second = 0; second < recoveryEffects; second++) await attempt(first, second);
    }
    return outcomes;
  } finally {
    watchEffects();
    setHome(home);
  }
}

async function runScenario(transaction: Transaction, workDiesAt?: number, recoveryDiesAt?: number) {
  const { prepare, work, recover = () => {}, outcome: readOutcome = readFiles, allowed } = transaction;
  const folder = temporaryFolder(IN_MEMORY);
  const story: string[] = [];
  setHome(folder);

  async function run(name: string, step: Step, diesAt?: number): Promise<number> {
    const mortal = new MortalProcess(folder, diesAt);
    await mortal.run(step);
    if (mortal.death) story.push(`the ${name} died before ${mortal.death}`);
    return mortal.effects;
  }

  try {
    await prepare?.(folder);
    const workEffects = await run('work', work, workDiesAt);
    const namesAtDeath = transaction.samplePairs ? namesIn(folder) : '';
    if (recoveryDiesAt !== undefined) await run('recovery', recover, recoveryDiesAt);
    const recoveryEffects = await run('recovery', recover);
    const outcome = await readOutcome(folder);
    if (!allowed.some((sound) => isDeepStrictEqual(sound, outcome))) {
      throw new Error(`this outcome is not allowed: ${inspect(outcome, { depth: null })}`);
    }
    return { workEffects, recoveryEffects, namesAtDeath, outcome };
  } catch (cause) {
    throw new Error(`After ${story.join(' and ') || 'an undisturbed run'}: ${cause}`, { cause });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The names of a folder's files, with the ids and long numbers that differ from run to run made equal. */
function namesIn(folder: string): string {
  const names = Object.keys(readFiles(folder)).map((name) => name.replace(/[0-9a-f]{8}-[0-9a-f-]{27}|\d{3,}/g, '#'));
  return names.sort().join('\n');
}

function setHome(folder: string | undefined): void {
  process.env.HOME = folder;
  process.env.USERPROFILE = folder;
}

const currentProcess = new AsyncLocalStorage<MortalProcess>();

/**
 * One step, as a process that may be killed. From its death on every effect of it fails, so that no `catch` or
 * `finally` can tidy the disk. It is left to unwind rather than to hang, because a real kill would also free its file
 * handles and its places in module-wide queues, which the recovery needs.
 */
class MortalProcess {
  effects = 0;
  /** The effect that it did not live to cause. */
  death: string | undefined;
  readonly #folder: string;
  readonly #diesAt: number | undefined;
  #filesAtDeath: unknown;

  constructor(folder: string, diesAt: number | undefined) {
    this.#folder = folder;
    this.#diesAt = diesAt;
  }

  beforeEffect(kind: string, path: string): void {
    // A kill loses nothing that is unflushed, so one before a flush leaves what one before the next effect does.
    if (!this.death && kind !== 'flush' && this.effects++ === this.#diesAt) {
      this.death = `effect ${this.effects} (${kind} ${relative(this.#folder, path)})`;
      this.#filesAtDeath = readFiles(this.#folder);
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
