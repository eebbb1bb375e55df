import { appendFileSync, readdirSync, rmSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { inspect, isDeepStrictEqual } from 'node:util';
import { watchEffects } from '../files/disk.ts';
import { isRecord } from '../json.ts';
import { readFiles } from './folder-contents.ts';
import { pictureOf } from './folder-picture.ts';
import { instantFiles, toldInodes } from './instant-files.ts';
import { FolderCopy, KeptFolder } from './kept-folder.ts';
import { MortalProcess, runUntilKilled, type Step, watchMortalProcesses } from './mortal-process.ts';
import { ourShareOf } from './share-of-run.ts';
import { temporaryFolder } from './temporary-folder.ts';

/** Set by `npm run test:crashes`. */
const ALL_PAIRS = Boolean(process.env.CRASH_ALL_PAIRS);
const REAL_KILLS = ALL_PAIRS ? 30 : 4;
/**
 * One run shows what every death leaves. But only a step that dies itself shows whether it changes files past disk.ts,
 * once it has done something: so every so-manyth death is played, from the second on.
 */
const PLAYED_EVERY = 8;

/** The time limit for a test with `samplePairs`; all pairs have none. */
export const CRASH_TEST_TIMEOUT = ALL_PAIRS ? 0 : 60 * 60_000;

/** Every step is given a folder that is also `HOME`. Steps stand for separate processes: let them share no object. */
export interface Transaction {
  /** Lays out what is there before the work. Never interrupted. */
  prepare?: Step;
  work: Step;
  /** What the next start does. It also runs after work that was not interrupted. */
  recover?: Step;
  /** What is compared with `allowed` in the end: all files with their text (`readFiles`) unless given. */
  outcome?: Step;
  /** The outcomes that are sound. Unless given: the one before the work, and the one after undisturbed work. */
  allowed?: unknown[];
  /** For a transaction that may come to rest halfway: whether this is such a place. */
  alsoAllowed?(outcome: unknown, ends: { before: unknown; after: unknown }): boolean;
  /**
   * The user's second try, which finds what a kill has blocked for good. With it, a further recovery must write
   * nothing, and from every other outcome this step must lead to the undisturbed one.
   */
  retry?: Step;
  /**
   * For long transactions: the recovery dies too only after the first death to leave each set of file names. With
   * `CRASH_ALL_PAIRS` in the environment it does after every death all the same.
   */
  samplePairs?: boolean;
  /** For a transaction made of others whose recoveries have their own proofs: only every so-manyth pair of the sample. */
  pairStride?: number;
  /**
   * Node's arguments for a program that does what `work` does. Some of the deaths are repeated in it by SIGKILL, and
   * must leave the same entries and the same outcome as the pretended ones.
   */
  program?: string[];
}

interface Deaths {
  work?: number;
  recovery?: number;
  bySignal?: boolean;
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
  const trial = new Trial(transaction);
  const sampled = new Set<string>();
  const stride = ALL_PAIRS ? 1 : (transaction.pairStride ?? 1);
  const tally = { deaths: 0, pairs: 0, signals: 0 };
  using _files = transaction.samplePairs ? instantFiles() : undefined;
  watchEffects(watchMortalProcesses);
  try {
    const { workEffects } = await trial.attempt({});
    if (workEffects === 0) throw new Error('The work changed nothing through disk.ts, so there is nothing to prove.');
    const reallyKilled = transaction.program ? ourShareOf(spreadOver(workEffects, REAL_KILLS)) : [];
    const states = transaction.samplePairs && !ALL_PAIRS ? await trial.statesOfWork(workEffects) : [];
    for (let work = 0; work < workEffects; work++, tally.deaths++) {
      const isPlayed = reallyKilled.includes(work) || work % PLAYED_EVERY === 1;
      const pretended = await trial.attempt({ work }, isPlayed ? undefined : states[work]);
      const { remains } = pretended;
      using _kept = remains?.files;
      if (reallyKilled.includes(work)) {
        assertSameAftermath(work, pretended, await trial.attempt({ work, bySignal: true }));
        tally.signals++;
      }
      const names = remains?.files.names.map(withoutIds).sort().join('\n') ?? '';
      if (remains && !ALL_PAIRS && sampled.has(names)) continue;
      sampled.add(names);
      const { recoveryEffects } = pretended;
      const inTurn = range(sampled.size % stride, recoveryEffects, stride);
      const deaths = remains ? ourShareOf(inTurn, work) : inTurn;
      tally.pairs += deaths.length;
      if (!remains || ALL_PAIRS) for (const recovery of deaths) await trial.attempt({ work, recovery }, remains);
      else if (deaths.length > 0) {
        for (const state of await trial.statesOfRecovery(remains, deaths)) await trial.attempt({ work }, state);
        await trial.attempt({ work, recovery: work % recoveryEffects }, remains);
      }
    }
    if (process.env.CRASH_TALLY) appendFileSync(process.env.CRASH_TALLY, `${JSON.stringify(tally)}\n`);
    return trial.outcomes;
  } finally {
    watchEffects();
    setHome(home);
  }
}

/** What a death left, for a recovery. */
interface Remains {
  files: FolderCopy;
  story: string;
}

interface Scene {
  folder: string;
  /** Of the deaths so far. */
  story: string[];
  diesAt?: number | undefined;
}

/** Gives the number of the step's effects. */
async function run(name: string, step: Step, { folder, story, diesAt }: Scene): Promise<number> {
  const mortal = new MortalProcess(folder, diesAt);
  await mortal.run(step);
  if (mortal.death) story.push(`the ${name} died before ${mortal.death}`);
  return mortal.effects;
}

/** The runs of one transaction. The first must be the undisturbed one, by which the others are judged. */
class Trial {
  readonly outcomes: unknown[] = [];
  readonly #transaction: Transaction;
  readonly #recover: Step;
  readonly #readOutcome: Step;
  readonly #retried = new Set<string>();
  #before: unknown;

  constructor(transaction: Transaction) {
    this.#transaction = transaction;
    this.#recover = transaction.recover ?? (() => {});
    this.#readOutcome = transaction.outcome ?? readFiles;
  }

  async statesOfWork(effects: number): Promise<Remains[]> {
    const { prepare, work } = this.#transaction;
    const folder = temporaryFolder();
    return this.#statesOf('work', work, folder, { layOut: () => prepare?.(folder), deaths: range(0, effects, 1) });
  }

  statesOfRecovery({ files, story }: Remains, deaths: number[]): Promise<Remains[]> {
    return this.#statesOf('recovery', this.#recover, files.folder, { layOut: () => files.layOut(), story, deaths });
  }

  /**
   * What deaths of a step before these effects would leave. One run shows them all. What it makes is gone at its end,
   * but a temporary file system gives no inode twice.
   */
  async #statesOf(
    name: string,
    step: Step,
    folder: string,
    { layOut, story, deaths }: { layOut(): unknown; story?: string; deaths: number[] },
  ): Promise<Remains[]> {
    const states: Remains[] = [];
    const mortal = new MortalProcess(folder, undefined);
    mortal.onEffect = (effect) => {
      if (!deaths.includes(mortal.effects)) return;
      const death = `the ${name} died before ${effect}`;
      states.push({ files: new FolderCopy(folder), story: story ? `${story} and ${death}` : death });
    };
    await nextTurn();
    setHome(folder);
    try {
      await layOut();
      await mortal.run(step);
      if (states.length < deaths.length) throw new Error(`the ${name} had fewer effects than when they were counted`);
      return states;
    } finally {
      toldInodes.clear();
      rmSync(folder, { recursive: true, force: true });
    }
  }

  /** With the remains of an earlier death, the work is not done again. */
  async attempt(deaths: Deaths, earlier?: Remains) {
    const { samplePairs, program = [] } = this.#transaction;
    // With instant files nothing else would let the test runner's messages and time limit through.
    await nextTurn();
    const folder = earlier?.files.folder ?? temporaryFolder();
    const story = earlier ? [earlier.story] : [];
    setHome(folder);
    try {
      const workEffects = earlier ? 0 : await this.#prepareAndWork(folder, story, deaths);
      const entriesAtDeath = !earlier && program.length > 0 ? entriesIn(folder) : {};
      const canRepeat = samplePairs && deaths.work !== undefined && !deaths.bySignal;
      const remains = earlier ?? (canRepeat ? { files: new KeptFolder(folder), story: story.join() } : undefined);
      remains?.files.layOut();
      if (deaths.recovery !== undefined)
        await run('recovery', this.#recover, { folder, story, diesAt: deaths.recovery });
      const recoveryEffects = await run('recovery', this.#recover, { folder, story });
      const outcome = await this.#readOutcome(folder);
      if (!this.outcomes.some((seen) => isDeepStrictEqual(seen, outcome))) this.outcomes.push(outcome);
      this.#judge(outcome);
      await this.#retry(folder, outcome);
      return { workEffects, recoveryEffects, entriesAtDeath, outcome, remains };
    } catch (cause) {
      throw new Error(`After ${story.join(' and ') || 'an undisturbed run'}: ${cause}`, { cause });
    } finally {
      toldInodes.clear();
      rmSync(folder, { recursive: true, force: true });
    }
  }

  async #prepareAndWork(folder: string, story: string[], deaths: Deaths): Promise<number> {
    const { prepare, work, allowed, alsoAllowed, program = [] } = this.#transaction;
    await prepare?.(folder);
    if (this.outcomes.length === 0 && (!allowed || alsoAllowed)) this.#before = await this.#readOutcome(folder);
    if (!deaths.bySignal || deaths.work === undefined) return run('work', work, { folder, story, diesAt: deaths.work });
    story.push(`the program was killed before effect ${deaths.work + 1}`);
    await runUntilKilled(program, deaths.work);
    return 0;
  }

  #judge(outcome: unknown): void {
    const ends = { before: this.#before, after: this.outcomes[0] };
    const { allowed, alsoAllowed } = this.#transaction;
    if ((allowed ?? Object.values(ends)).some((sound) => isDeepStrictEqual(sound, outcome))) return;
    if (alsoAllowed?.(outcome, ends)) return;
    const shown = allowed
      ? outcome
      : { unlikeBefore: unlike(ends.before, outcome), unlikeAfter: unlike(ends.after, outcome) };
    throw new Error(`this outcome is not allowed: ${inspect(shown, { depth: null })}`);
  }

  /** Once for each outcome with each set of leftovers: many deaths come to the same. */
  async #retry(folder: string, outcome: unknown): Promise<void> {
    const { retry } = this.#transaction;
    if (!retry) return;
    const names = new Set(readdirSync(folder, { encoding: 'utf8', recursive: true }).map(withoutIds));
    const state = JSON.stringify([outcome, [...names].sort()]);
    if (this.#retried.has(state)) return;
    this.#retried.add(state);
    const again = new MortalProcess(folder, undefined);
    await again.run(this.#recover);
    if (again.effects > 0) throw new Error('a further recovery still wrote to the disk');
    if (isDeepStrictEqual(outcome, this.outcomes[0])) return;
    await retry(folder);
    const reached = await this.#readOutcome(folder);
    if (!isDeepStrictEqual(reached, this.outcomes[0])) {
      throw new Error(`a second try did not reach the end: ${inspect(unlike(this.outcomes[0], reached))}`);
    }
  }
}

type Aftermath = Awaited<ReturnType<Trial['attempt']>>;

function assertSameAftermath(diesAt: number, pretended: Aftermath, real: Aftermath): void {
  for (const what of ['entriesAtDeath', 'outcome'] as const) {
    if (isDeepStrictEqual(pretended[what], real[what])) continue;
    const difference = inspect(unlike(pretended[what], real[what]));
    throw new Error(`A real kill before effect ${diesAt + 1} left something else than a pretended one: ${difference}`);
  }
}

/** Of a record, only the members in which it differs from the expected one. */
function unlike(expected: unknown, found: unknown): unknown {
  if (!isRecord(expected) || !isRecord(found)) return found;
  const keys = Object.keys({ ...expected, ...found }).filter((key) => !isDeepStrictEqual(expected[key], found[key]));
  return Object.fromEntries(keys.map((key) => [key, found[key]]));
}

function range(start: number, end: number, step: number): number[] {
  return Array.from({ length: Math.max(0, Math.ceil((end - start) / step)) }, (_, index) => start + index * step);
}

function spreadOver(length: number, count: number): number[] {
  return Array.from({ length: count }, (_, index) => Math.floor(((index + 0.5) * length) / count));
}

/** Ids and long numbers differ from run to run. */
const withoutIds = (name: string) => name.replace(/[0-9a-f]{8}-[0-9a-f-]{27}|\d{3,}/g, '#');

/** Kinds and modes, but no contents: journals are full of inodes. */
function entriesIn(folder: string): Record<string, string> {
  const entries = Object.entries(pictureOf(folder));
  return Object.fromEntries(entries.map(([name, entry]) => [withoutIds(name), entry.replace(/ [0-9a-f]{64}/g, '')]));
}

function setHome(folder: string | undefined): void {
  process.env.HOME = folder;
  process.env.USERPROFILE = folder;
}
