/** The task says what happens, one step a line, and it happens for real. The README lists the steps. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { IN_OWN_GROUP, signalGroup } from '@tarrowind/shared/processes/process-group.ts';
import { delegation } from '../delegation.ts';
import { taskSteps } from '../task-steps.ts';

/** How one agent shows, and asks for, what the task makes it do. */
export interface Stage {
  cwd: string;
  stopped: AbortSignal;
  /** Codex leaves its turn's command at work, and ends it only when asked to. */
  commandsStopped?: AbortSignal;
  /** What `$thread` and `$turn` stand for in a printed line. */
  ids: { thread: string; turn?: string };
  say(text: string): void;
  /** Shows the action and asks where this agent does. Gives what to call at the action's end; nothing when refused. */
  begin(action: Action): Promise<((outcome: Outcome) => void) | undefined>;
  tool(name: string, input: object): Promise<string>;
  question(text: string): Promise<void>;
}

/** A harmless action is an edit inside the folder, or an `echo`, `touch` or `sleep` with nothing but plain words. */
export type Action = { harmless: boolean } & (
  | { kind: 'command'; command: string; inBackground: boolean }
  | { kind: 'edit'; path: string; content: string }
);

export interface Outcome {
  output: string;
  exitCode: number;
}

export type Ending = 'done' | 'stopped' | 'failed' | 'signed-out' | 'limit' | 'refusal';

const STEPS: Record<string, (rest: string, stage: Stage) => unknown> = {
  say: (text, stage) => stage.say(text),
  ramble: (length, stage) => stage.say('x'.repeat(Number(length))),
  wait: (seconds, { stopped }) => sleep(Number(seconds) * 1000, undefined, { signal: stopped }).catch(() => {}),
  question: (text, stage) => stage.question(text),
  run: (command, stage) => act(commandAction(command), stage),
  serve: (command, stage) => act(commandAction(command, true), stage),
  write(rest, stage) {
    const [, name = rest, content = ''] = /^(.*?) *= *(.*)$/.exec(rest) ?? [];
    const path = resolve(stage.cwd, name);
    return act({ kind: 'edit', path, content: `${content}\n`, harmless: isSameOrInside(path, stage.cwd) }, stage);
  },
  async tool(rest, stage) {
    const [, name = '', input] = /^(\w+) *(.*)$/.exec(rest) ?? [];
    try {
      stage.say(await stage.tool(name, JSON.parse(input || '{}')));
    } catch (error) {
      stage.say(`${name} failed: ${errorMessage(error)}`);
    }
  },
  async delegate(rest, stage) {
    const calls = delegation(rest);
    let call = calls.next({});
    while (!call.done) {
      await sleep(200);
      const answer = await stage.tool(call.value.name, call.value.input);
      call = calls.next(answer.startsWith('{') ? JSON.parse(answer) : { message: answer });
    }
    stage.say(call.value);
  },
  print: (line, { ids }) => print(line.replaceAll('$thread', ids.thread).replaceAll('$turn', ids.turn ?? '')),
  flood: (megabytes) => print(JSON.stringify({ flood: 'x'.repeat(Number(megabytes) * 1024 * 1024) })),
};

export async function followTask(message: string, stage: Stage): Promise<Ending> {
  const steps = taskSteps(message.split('\nUser task:\n').at(-1) ?? '', [...Object.keys(STEPS), 'end']);
  const stopped = once(stage.stopped, 'abort');
  for (const { verb, rest } of steps) {
    if (stage.stopped.aborted) break;
    if (verb === 'end') return end(rest.trim());
    await Promise.race([STEPS[verb]?.(rest, stage), stopped]);
  }
  return stage.stopped.aborted ? 'stopped' : 'done';
}

async function end(how: string): Promise<Ending> {
  if (how === 'crash') await print('').then(() => process.exit(70));
  if (how === 'silence') await new Promise(() => {});
  return (['signed-out', 'limit', 'refusal'] as const).find((known) => known === how) ?? 'failed';
}

/** Completes when this line and all before it have left. */
const print = (line: string) => new Promise((written) => process.stdout.write(`${line}\n`, written));

function commandAction(command: string, inBackground = false): Action {
  return { kind: 'command', command, inBackground, harmless: /^(echo|touch|sleep) [\w .-]*$/.test(command) };
}

async function act(action: Action, stage: Stage): Promise<void> {
  const finish = await stage.begin(action);
  if (stage.stopped.aborted) return;
  if (!finish) return stage.say('That was not allowed, so I left it.');
  const outcome = await (action.kind === 'command' ? run(action, stage) : write(action.path, action.content));
  if (!stage.stopped.aborted) finish(outcome);
}

/** In a group of its own, which an agent ends before itself unless it is killed. */
async function run(
  { command, inBackground }: Action & { kind: 'command' },
  { cwd, stopped, commandsStopped = stopped }: Stage,
): Promise<Outcome> {
  const shell = spawn(command, { cwd, shell: true, detached: IN_OWN_GROUP, stdio: ['ignore', 'pipe', 'pipe'] });
  const end = () => signalGroup(shell.pid, 'SIGKILL');
  process.once('exit', end);
  commandsStopped.addEventListener('abort', end);
  if (inBackground) {
    for (const stream of [shell.stdout, shell.stderr]) stream.resume();
    return { output: '', exitCode: 0 };
  }
  const [output, problems] = await Promise.all([text(shell.stdout), text(shell.stderr), once(shell, 'close')]);
  process.off('exit', end);
  return { output: output + problems, exitCode: shell.exitCode ?? 1 };
}

async function write(path: string, content: string): Promise<Outcome> {
  try {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
    return { output: '', exitCode: 0 };
  } catch (error) {
    return { output: errorMessage(error), exitCode: 1 };
  }
}
