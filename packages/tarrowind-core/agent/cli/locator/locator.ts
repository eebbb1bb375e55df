/** The one way from the local agent to the three coding CLIs: their state, sign-in, models and sessions. */
import type { ChildProcess } from 'node:child_process';
import { homedir } from 'node:os';
import { ageOf } from '@tarrowind/shared/age.ts';
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import type { CliModel, CliSelection, CliStatus } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { FAMILY_VARIABLE } from '@tarrowind/shared/processes/process-family.ts';
import { cliSpawnEnvironment, withCliEnvironment } from '../environment.ts';
import { listCliModels } from '../models/list-models.ts';
import { checkCliSelection } from '../models/model-list.ts';
import { claudeAuthStatus, codexAuthStatus, cursorAuthStatus, type SignInState } from '../probes/sign-in-probes.ts';
import type { CliSession, CliSessionOptions, SpawnProcess } from '../sessions/contract.ts';
import { LocationChecker } from './check-location.ts';
import { CLI_NAMES } from './cli-names.ts';
import { type FinderOptions, ProgramFinder } from './program-finder.ts';
import {
  type Finding,
  linuxStatusMessage,
  notReadyMessage,
  statusMessage,
  unavailableMessage,
  WINDOWS_STATUS,
} from './texts.ts';

export const MAX_CLI_INPUT_CHARS = 128_000;
const MAX_EVENT_CHARS = 512_000;
/** A task's admission has just probed. Each further probe would cost it as long as the CLI's own start. */
const SAME_START_MS = 10_000;

const PROBES = { codex: codexAuthStatus, 'claude-code': claudeAuthStatus, cursor: cursorAuthStatus };

const SESSIONS: Record<CodingCliId, () => Promise<new (options: CliSessionOptions) => CliSession>> = {
  codex: async () => (await import('../sessions/codex/session.ts')).CodexSession,
  'claude-code': async () => (await import('../sessions/claude/session.ts')).ClaudeCodeSession,
  cursor: async () => (await import('../sessions/cursor/session.ts')).CursorSession,
};

export interface AgentCliLocatorOptions extends FinderOptions {
  spawnProcess?: SpawnProcess;
  platform?: NodeJS.Platform;
}

export interface CliTaskOptions
  extends Pick<CliSessionOptions, 'cwd' | 'memoryServer' | 'ownedThreadId' | 'onThread' | 'onEvent'> {
  provider: CodingCliId;
  selection: CliSelection;
  /** Told of the session's process as soon as it is started. */
  onProcess?(child: ChildProcess, family: string | undefined): void;
}

/** How a coding CLI's own interactive sign-in is started. */
export interface CliLoginPlan {
  executable: string;
  args: string[];
  env: Record<string, string>;
  cwd: string;
}

export class AgentCliLocator {
  readonly #platform: NodeJS.Platform;
  readonly #spawnProcess: SpawnProcess;
  readonly #finder: ProgramFinder;
  /** A CLI knows only that it has a sign-in saved. That its provider no longer takes it, a task finds out. */
  readonly #refusedSignIn = new Set<CodingCliId>();
  readonly #lastProbes = new Map<CodingCliId, { program: string; at: number; state: Promise<SignInState> }>();

  constructor(options: AgentCliLocatorOptions = {}) {
    this.#platform = options.platform ?? process.platform;
    this.#spawnProcess = withCliEnvironment(options.spawnProcess);
    this.#finder = new ProgramFinder(options, new LocationChecker(this.#spawnProcess, this.#platform), this.#platform);
  }

  /** Never fails. Starts a probe, unless the same program's last one is younger than `maxAgeMs`. */
  async status(provider: CodingCliId, maxAgeMs = 0): Promise<CliStatus> {
    if (this.#platform === 'win32') return { provider, state: 'unavailable', message: WINDOWS_STATUS };
    const names = CLI_NAMES[provider];
    const onLinux = this.#platform === 'linux';
    try {
      const program = await this.#finder.executable(provider);
      if (!program) {
        const message = onLinux ? linuxStatusMessage(names, 'missing') : await this.#finder.missingMessage(provider);
        return { provider, state: 'missing', message };
      }
      const finding = await this.#signIn(provider, program, maxAgeMs);
      const message = (onLinux ? linuxStatusMessage : statusMessage)(names, finding);
      return { provider, state: finding === 'refused' ? 'sign-in-required' : finding, message };
    } catch {
      return { provider, state: 'unavailable', message: unavailableMessage(names) };
    }
  }

  /** What a finished task saw of the provider's view of the saved sign-in. */
  noteSignIn(provider: CodingCliId, outcome: 'accepted' | 'refused'): void {
    if (outcome === 'refused') this.#refusedSignIn.add(provider);
    else this.#refusedSignIn.delete(provider);
  }

  forgetSignInRefusal(provider: CodingCliId): void {
    this.#refusedSignIn.delete(provider);
    this.#lastProbes.delete(provider);
  }

  /** The interactive login, for the caller to run. */
  async loginPlan(provider: CodingCliId): Promise<CliLoginPlan> {
    const executable = await this.#finder.executable(provider);
    if (!executable) throw new AgentRefusal('NATIVE_CLI_UNAVAILABLE', 'Install the selected CLI before signing in.');
    const { NO_OPEN_BROWSER: _, ...env } = cliSpawnEnvironment(executable);
    this.forgetSignInRefusal(provider);
    return { executable, args: [...CLI_NAMES[provider].loginArguments], env, cwd: homedir() };
  }

  async models(provider: CodingCliId): Promise<CliModel[]> {
    return this.#listModels(provider, await this.#requireReady(provider, await this.#finder.executable(provider), 0));
  }

  /** A session that is not yet started, of a CLI that is ready and offers the chosen model. */
  async create({ provider, onProcess, ...task }: CliTaskOptions): Promise<CliSession> {
    const executable = await this.#requireReady(provider, await this.#finder.executable(provider), SAME_START_MS);
    const { selection } = task;
    if (selection.model !== undefined || selection.effort !== undefined) {
      checkCliSelection(selection, await this.#listModels(provider, executable));
    }
    const Session = await SESSIONS[provider]();
    return new Session({
      ...task,
      executable,
      continuingExisting: task.ownedThreadId !== undefined,
      maxInputChars: MAX_CLI_INPUT_CHARS,
      maxEventChars: MAX_EVENT_CHARS,
      approvals: true,
      approvalSurface: 'tarrowind',
      signedIn: async () => {
        await this.#requireReady(provider, executable, SAME_START_MS);
        // Its process starts next.
        await restWhenDue();
        return true;
      },
      spawnProcess: (program, args, options) => {
        const child = this.#spawnProcess(program, args, options);
        onProcess?.(child, options.env?.[FAMILY_VARIABLE]);
        return child;
      },
    });
  }

  #listModels(provider: CodingCliId, executable: string): Promise<CliModel[]> {
    return listCliModels(provider, { executable, cwd: homedir(), spawnProcess: this.#spawnProcess });
  }

  async #requireReady(provider: CodingCliId, program: string | undefined, maxAgeMs: number): Promise<string> {
    const refusal = (finding: Parameters<typeof notReadyMessage>[1]) =>
      new AgentRefusal('NATIVE_CLI_UNAVAILABLE', notReadyMessage(CLI_NAMES[provider], finding));
    if (!program) throw refusal('missing');
    const finding = await this.#signIn(provider, program, maxAgeMs);
    if (finding !== 'ready') throw refusal(finding);
    return program;
  }

  async #signIn(provider: CodingCliId, program: string, maxAgeMs: number): Promise<Finding> {
    let probe = this.#lastProbes.get(provider);
    if (probe?.program !== program || ageOf(probe.at) >= maxAgeMs) {
      probe = { program, at: Date.now(), state: this.#probe(provider, program) };
      this.#lastProbes.set(provider, probe);
    }
    const state = await probe.state;
    return state === 'ready' && this.#refusedSignIn.has(provider) ? 'refused' : state;
  }

  async #probe(provider: CodingCliId, program: string): Promise<SignInState> {
    // Starting a process holds up the whole app for some milliseconds.
    await restWhenDue();
    const state = await PROBES[provider](program, { spawnProcess: this.#spawnProcess });
    // Whatever sign-in it has next is not the refused one.
    if (state === 'sign-in-required') this.#refusedSignIn.delete(provider);
    return state;
  }
}
