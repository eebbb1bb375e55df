/** What every call of a stand-in agent goes through: its log, the faults that a test asked for, and its exit code. */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { type AgentHome, readJson } from './agent-home.ts';
import { keepList } from './kept-list.ts';
import { lineToGoOnFrom } from './taken-over.ts';

/** Is given the arguments after its own words. It answers what to print, and throws to end with exit code 1. */
export type Command = (args: string[]) => string | undefined | Promise<string | undefined>;

/** By the words with which they begin, such as "plugin marketplace add". */
export type Commands = Record<string, Command>;

/** `stand-in-faults.json` in the agent's folder holds these by the words of their command. */
export interface CommandFault {
  /** The command ends with this code, and has no effect unless `effect` says so. */
  exitCode?: number;
  /** False, without an exit code: it claims success and does nothing. */
  effect?: boolean;
  delayBeforeMs?: number;
  /** The log has the event "effect" before this delay begins. */
  delayAfterMs?: number;
  /** Printed in place of its own output. */
  stdout?: string;
  stderr?: string;
}

/** The command with whose words the arguments begin. */
export function findCommand(commands: Commands, args: readonly string[]) {
  const found = Object.entries(commands).find(([name]) => name.split(' ').every((word, at) => args[at] === word));
  if (!found) return undefined;
  const [name, command] = found;
  return { name, run: () => command(args.slice(name.split(' ').length)) };
}

export async function runCommand(home: AgentHome, commands: Commands, args: string[]): Promise<void> {
  // The names of the variables show what was passed on, and what was not.
  if (!lineToGoOnFrom) home.note('start', { args, cwd: process.cwd(), variables: Object.keys(process.env).sort() });
  const found = findCommand(commands, args);
  if (!found) return fail(2, `error: unknown command '${args.join(' ')}'`);
  const { name, run } = found;
  const fault = readJson<Record<string, CommandFault>>(home.path('stand-in-faults.json'))[name] ?? {};
  try {
    if (fault.delayBeforeMs) await sleep(fault.delayBeforeMs);
    const hasEffect = fault.effect ?? fault.exitCode === undefined;
    const output = hasEffect ? await run() : undefined;
    if (hasEffect) home.note('effect', { args });
    if (fault.delayAfterMs) await sleep(fault.delayAfterMs);
    if (fault.stdout ?? output) console.log(fault.stdout ?? output);
    if (fault.exitCode) fail(fault.exitCode, fault.stderr ?? `Error: ${name} failed, as it was told to`);
    else if (fault.stderr) console.error(fault.stderr);
    const list = commands['plugin list'];
    if (list && name.startsWith('plugin ')) await keepList(home.path('stand-in.list'), list);
  } catch (error) {
    fail(1, `Error: ${errorMessage(error)}`);
  }
}

function fail(code: number, message: string): void {
  console.error(message);
  process.exitCode = code;
}
