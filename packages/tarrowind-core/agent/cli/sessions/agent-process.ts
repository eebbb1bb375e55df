import { type ChildProcess, spawn } from 'node:child_process';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { AgentPrograms } from './agent-programs.ts';
import type { SpawnProcess } from './contract.ts';
import { type LineListener, readLines } from './lines.ts';

/** A program that left the agent's group may hold its output open for good. */
const LAST_OUTPUT_MS = 1000;

export interface AgentProcessOptions extends LineListener {
  executable: string;
  args: string[];
  cwd: string;
  spawnProcess?: SpawnProcess | undefined;
  /** Set besides the app's own. */
  variables?: Record<string, string>;
  /** Variables of the app that the agent must not see. */
  withoutVariables?: string[];
  programs?: AgentPrograms | undefined;
  /** Asked when the agent has ended. If so, what it has started for that turn ends too. */
  wasCutShort?: (() => boolean) | undefined;
  /** Told once, after the last line. */
  onEnd(end: ProcessEnd): void;
}

export interface ProcessEnd {
  started: boolean;
  exitCode: number | null;
}

/** All counted from the moment at which the input is closed. */
export interface StopSchedule {
  termAfterMs: number;
  killAfterMs: number;
  giveUpAfterMs: number;
}

/** For an agent that is given time to end by itself. */
export function afterGrace(graceMs: number): StopSchedule {
  return { termAfterMs: graceMs, killAfterMs: graceMs + 2000, giveUpAfterMs: graceMs + 4000 };
}

/** A coding agent's process, spoken to in lines. */
export class AgentProcess {
  /** Completes after `onEnd`. */
  readonly ended: Promise<void>;
  readonly #child: ChildProcess | undefined;
  #hasExited = false;
  #stopping: Promise<boolean> | undefined;

  constructor(options: AgentProcessOptions) {
    const { programs = new AgentPrograms() } = options;
    this.#child = start(options, programs.family);
    const end = this.#child
      ? this.#watch(this.#child, programs, options)
      : Promise.resolve({ started: false, exitCode: null });
    this.#hasExited = !this.#child;
    this.ended = end.then(options.onEnd);
  }

  get hasExited(): boolean {
    return this.#hasExited;
  }

  get pid(): number | undefined {
    return this.#hasExited ? undefined : this.#child?.pid;
  }

  get inputIsOpen(): boolean {
    return !this.#hasExited && this.#child?.stdin?.writable === true;
  }

  /** Completes when the message has been handed to the system, as one line of JSON. */
  write(message: object): Promise<void> {
    return this.writeText(`${JSON.stringify(message)}\n`);
  }

  writeText(text: string): Promise<void> {
    return new Promise((resolve, reject) => {
      if (!this.inputIsOpen) throw new Error("The agent's input is closed.");
      this.#child?.stdin?.write(text, (error) => (error ? reject(error) : resolve()));
    });
  }

  /** Closes the input, then signals. False when the process outlives all that. Later calls share the first. */
  stop(schedule: StopSchedule): Promise<boolean> {
    this.#stopping ??= this.#stop(schedule);
    return this.#stopping;
  }

  async #stop({ termAfterMs, killAfterMs, giveUpAfterMs }: StopSchedule): Promise<boolean> {
    this.#child?.stdin?.end();
    const timers = [
      setTimeout(() => this.#signal('SIGTERM'), termAfterMs),
      setTimeout(() => this.#signal('SIGKILL'), killAfterMs),
    ];
    await waitAtMost(giveUpAfterMs, this.ended);
    timers.forEach(clearTimeout);
    // A loop that was held up runs all its timers before it hears of the exit.
    if (!this.#hasExited) await waitAtMost(100, this.ended);
    if (this.#hasExited) await this.ended;
    return this.#hasExited;
  }

  #signal(signal: 'SIGTERM' | 'SIGKILL'): void {
    signalGroup(this.pid, signal);
  }

  async #watch(child: ChildProcess, programs: AgentPrograms, options: AgentProcessOptions): Promise<ProcessEnd> {
    programs.agent = child.pid;
    const pipes = [child.stdin, child.stdout, child.stderr];
    // A failed write tells its writer.
    for (const pipe of pipes) pipe?.on('error', () => {});
    child.stderr?.resume();
    if (child.stdout) readLines(child.stdout, options);
    const outputEnded = new Promise((resolve) => child.once('close', resolve));
    const end = await new Promise<ProcessEnd>((resolve) => {
      child.on('error', () => resolve({ started: false, exitCode: null }));
      child.once('exit', (exitCode) => resolve({ started: true, exitCode }));
    });
    if (IN_OWN_GROUP) this.#signal('SIGKILL');
    this.#hasExited = true;
    // Its group is still named meanwhile: what was killed there may be seen for a moment.
    if (options.wasCutShort?.()) await programs.endUnfinished().catch(() => {});
    programs.agent = undefined;
    if (end.started) await waitAtMost(LAST_OUTPUT_MS, outputEnded);
    await new Promise(setImmediate);
    for (const pipe of pipes) pipe?.destroy();
    return end;
  }
}

/** Some failures to start are thrown, the others come as an event. */
function start(
  { executable, args, cwd, spawnProcess = spawn, variables, withoutVariables = [] }: AgentProcessOptions,
  family: string,
) {
  const ours = { VEXTAL_REMOTE_CONTROL_MANAGED: '1', [FAMILY_VARIABLE]: family };
  const env: NodeJS.ProcessEnv = { ...process.env, ...variables, ...ours };
  for (const name of withoutVariables) delete env[name];
  try {
    return spawnProcess(executable, args, { cwd, env, stdio: 'pipe', detached: IN_OWN_GROUP, windowsHide: true });
  } catch {
    return undefined;
  }
}
