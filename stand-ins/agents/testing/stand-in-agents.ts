/** The stand-in agents as a test sees them: their programs, their logs and their faults. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { AgentHome, readJson, writeJson } from '../agent-home.ts';
import { layOutChat, type OwnChat } from '../homes/own-chats.ts';
import type { SessionReport } from '../plugins/session.ts';
import type { CommandFault } from '../run-command.ts';
import { AGENTS_FOLDER, withStandInAgents } from '../search-path.ts';
import type { Wire } from '../sessions/client.ts';
import type { Switches } from '../sessions/switches.ts';

/** Above all not `VEXTAL_DAEMON`, which an engine in this process has set and which switches the hooks' client off. */
const INHERITED = ['PATH', 'SystemRoot', 'VEXTAL_TARROWIND_SOCKET', 'CLAUDE_CONFIG_DIR', 'CODEX_HOME'];

/**
 * Puts the stand-ins first on `PATH` for the running test, and hides where the user's own agents keep their files.
 *
 * @example
 * const { codex } = standInAgents();
 * codex.fault('plugin remove', { effect: false }); // claims success and does nothing
 * expect(codex.calls()).toContain('plugin remove vextal@vextal --json');
 */
export function standInAgents(home = homedir()) {
  Object.assign(process.env, withStandInAgents(process.env));
  delete process.env.CLAUDE_CONFIG_DIR;
  delete process.env.CODEX_HOME;
  delete process.env.XDG_CONFIG_HOME;
  return {
    claude: new StandInAgent('claude', home, '.claude'),
    codex: new StandInAgent('codex', home, '.codex'),
    cursor: new StandInAgent('cursor', home, '.cursor'),
    cursorAgent: new StandInAgent('cursor-agent', home, '.cursor'),
    agy: new StandInAgent('agy', home, '.gemini/antigravity-cli'),
  };
}

/** Makes this Node the included runtime that the plugins' launchers find, where no app has installed one. */
export function layOutRuntime(home = homedir()): string {
  const root = join(home, '.config', 'vextal', 'runtimes');
  mkdirSync(join(root, 'node-24.0.0-test'), { recursive: true });
  symlinkSync(process.execPath, join(root, 'node-24.0.0-test', 'node'));
  writeFileSync(join(root, 'current'), 'node-24.0.0-test\n');
  return join(root, 'node-24.0.0-test', 'node');
}

export class StandInAgent {
  readonly program: string;
  /** Its configuration folder and its registry. */
  readonly home: AgentHome;
  readonly #userHome: string;

  constructor(name: string, userHome: string, folder: string) {
    this.program = join(AGENTS_FOLDER, name);
    this.home = new AgentHome(join(userHome, folder));
    this.#userHome = userHome;
  }

  /** Runs it as the user would, in the home folder unless another is given. */
  async run(
    args: string[],
    cwd = this.#userHome,
  ): Promise<{ exitCode: number | null; stdout: string; stderr: string }> {
    const child = this.#spawn(args, cwd);
    child.stdin.end();
    const [stdout, stderr] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
    return { exitCode: child.exitCode, stdout, stderr };
  }

  /** Gives a prompt to a session, whose servers run on until `end` or the end of the test. */
  async session(prompt: string, cwd: string): Promise<SessionReport & { end(): Promise<void> }> {
    const child = this.#spawn(['stand-in-session', '--stay', prompt], cwd);
    const [closed, errors] = [once(child, 'close'), text(child.stderr)];
    const end = async () => {
      child.stdin.on('error', () => {}).end();
      await closed;
    };
    onTestFinished(end);
    for await (const line of createInterface(child.stdout)) return { ...JSON.parse(line), end };
    throw new Error(`The session did not start: ${await errors}`);
  }

  /** As Codex's user does after each install and update; until then its hooks do not run. */
  async approveHooks(): Promise<void> {
    await this.run(['stand-in-session', '/hooks']);
  }

  /** The command lines that it was called with, oldest first; with "effect", only those that have done their work. */
  calls(event: 'start' | 'effect' = 'start'): string[] {
    return this.log().flatMap((line) => (line.event === event ? line.detail.args.join(' ') : []));
  }

  log(): { event: string; pid: number; detail: { args: string[]; cwd?: string; variables?: string[] } }[] {
    const path = this.home.path('stand-in.log');
    const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n').slice(0, -1) : [];
    return lines.map((line) => JSON.parse(line));
  }

  /** The messages that its sessions received, oldest first and without bearer tokens. */
  received(): Wire[] {
    return this.log().flatMap((line) => (line.event === 'message' ? [line.detail] : []));
  }

  /** Sets switches for the processes that start from now on; `signedIn` holds at once. */
  set(switches: Partial<Switches>): void {
    this.home.change(switches);
  }

  /** Links the program into the home's `.local/bin`, where the app looks first, and gives that path. */
  install(): string {
    const link = this.#link;
    mkdirSync(join(link, '..'), { recursive: true });
    symlinkSync(this.program, link);
    return link;
  }

  /** As npm does when it begins an update. It is still found on `PATH`, unless a test has taken it from there. */
  uninstall(): void {
    rmSync(this.#link);
  }

  /** Lays out a conversation that the owner held with it, five minutes ago unless told otherwise. */
  ownChat(chat: OwnChat): { id: string; transcript: string } {
    return layOutChat(this.home, chat);
  }

  clearCalls(): void {
    rmSync(this.home.path('stand-in.log'), { force: true });
  }

  /** Holds for every call of the command from now on. Without a fault, the command is sound again. */
  fault(command: string, fault?: CommandFault): void {
    const path = this.home.path('stand-in-faults.json');
    writeJson(path, { ...readJson(path), [command]: fault });
  }

  get #link(): string {
    return join(this.#userHome, '.local', 'bin', basename(this.program));
  }

  #spawn(args: string[], cwd: string) {
    const inherited = Object.fromEntries(INHERITED.map((name) => [name, process.env[name]]));
    const env = { ...inherited, HOME: this.#userHome, USERPROFILE: this.#userHome };
    return spawn(this.program, args, { cwd, env });
  }
}
