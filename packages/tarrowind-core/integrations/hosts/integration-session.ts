import { homedir } from 'node:os';
import { isDeepStrictEqual } from 'node:util';
import type { IntegrationHostId, IntegrationLocations } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentIds } from '@tarrowind/shared/coding-agents.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { searchPathName } from '@tarrowind/shared/processes/search-path.ts';
import { failedStep } from '../failures.ts';
import type { MarketplaceState } from '../inventory/marketplace-state.ts';
import {
  type CommandOptions,
  type CommandResult,
  type CommandRunner,
  defaultCommandRunner,
  failureResult,
  placesOf,
} from '../runtime/command-runner.ts';
import { IncludedRuntime, type ManagedRuntime } from '../runtime/included-runtime.ts';
import { type HostTable, integrationHostDefinitions } from './host-table.ts';
import { KnownAnswers, type ListingHostId, pluginRegistryOf } from './known-answers.ts';

const COMMAND_TIMEOUT_MS = 15_000;
const CODEX_LIST_TIMEOUT_MS = 30_000;
const APPLY_TIMEOUT_MS = 2 * 60_000;

/** Claude's desktop application has a `claude.exe` there, which opens its window whatever it is asked. */
const WINDOWS_APPS = /[\\/]Microsoft[\\/]WindowsApps[\\/]?"?$/i;

/** How an agent's command line is started. */
export interface AgentProgram {
  executable: string;
  /** What stands before the agent's own arguments: its script, when `executable` is what runs scripts. */
  commandPrefix: readonly string[];
  /** Replaces the session's environment. */
  env?: NodeJS.ProcessEnv;
}

export interface IntegrationSessionOptions {
  log?: Logger;
  platform?: NodeJS.Platform;
  /** Where the agents' folders are, and the working folder of their commands. */
  home?: string;
  /** Where their programs and applications are looked for; `home` unless given. */
  discoveryHome?: string | undefined;
  env?: NodeJS.ProcessEnv;
  runner?: CommandRunner;
  /** For commands that only ask. */
  timeoutMs?: number;
  /** For each command that changes something. */
  applyTimeoutMs?: number;
  executableOverrides?: IntegrationLocations | undefined;
  managedRuntime?: ManagedRuntime | undefined;
  antigravityApplicationCandidates?: readonly string[];
  /** Whether Cursor's extensions are read from its registry or asked of its command line, as they are with a `runner`. */
  cursorLegacyInventoryMode?: 'filesystem' | 'cli';
  /** The bundles to try on macOS, in place of those in the two Applications folders. */
  applicationCandidates?: Partial<Record<IntegrationHostId, readonly string[]>>;
}

/**
 * This computer as all work on the agents sees it, and what the last inspection learned of each. It is used from
 * within the manager's queue only, so nothing here changes under a running operation.
 */
export class IntegrationSession {
  readonly log: Logger | undefined;
  readonly platform: NodeJS.Platform;
  readonly home: string;
  readonly discoveryHome: string;
  readonly env: NodeJS.ProcessEnv;
  readonly hosts: HostTable;
  readonly applicationCandidates: Partial<Record<IntegrationHostId, readonly string[]>>;
  /** Absent where the app runs without its own Node, and the computer's must do. */
  readonly includedRuntime: IncludedRuntime | undefined;
  readonly applyTimeoutMs: number;
  readonly cursorLegacyInventoryMode: 'filesystem' | 'cli';

  readonly executableOverrides = new Map<IntegrationHostId, string>();
  /** Why a saved location was not used. */
  readonly executableOverrideFailures = new Map<IntegrationHostId, string>();
  /** The agents whose command line answered. */
  readonly programs = new Map<IntegrationHostId, AgentProgram>();
  readonly marketplaceStates = new Map<IntegrationHostId, MarketplaceState>();
  readonly knownAnswers = new KnownAnswers();

  readonly #runner: CommandRunner;
  readonly #timeoutMs: number | undefined;

  constructor(options: IntegrationSessionOptions = {}) {
    const { platform = process.platform, home = homedir(), discoveryHome = home, env = process.env } = options;
    if (!isAbsoluteAnywhere(discoveryHome)) throw new Error('Software discovery home must be an absolute local path');
    this.log = options.log;
    this.platform = platform;
    this.home = home;
    this.discoveryHome = discoveryHome;
    this.env = { ...env, HOME: home, ...(platform === 'win32' && { ...withoutWindowsApps(env), USERPROFILE: home }) };
    this.hosts = integrationHostDefinitions(platform, home, options.antigravityApplicationCandidates, discoveryHome);
    this.applicationCandidates = {
      antigravity: this.hosts.antigravity.applicationCandidates ?? [],
      ...options.applicationCandidates,
    };
    this.includedRuntime = options.managedRuntime && new IncludedRuntime(options.managedRuntime);
    this.applyTimeoutMs = options.applyTimeoutMs ?? APPLY_TIMEOUT_MS;
    this.cursorLegacyInventoryMode = options.cursorLegacyInventoryMode ?? (options.runner ? 'cli' : 'filesystem');
    this.#runner = options.runner ?? defaultCommandRunner;
    this.#timeoutMs = options.timeoutMs;
    this.adoptLocations(options.executableOverrides ?? {});
  }

  adoptLocations(locations: IntegrationLocations): void {
    for (const hostId of codingAgentIds) {
      const path = locations[hostId];
      if (path === undefined) continue;
      if (!isAbsoluteAnywhere(path)) {
        throw new Error(`Invalid saved executable location for ${this.hosts[hostId].displayName}`);
      }
      this.executableOverrides.set(hostId, path);
    }
  }

  /** Forgets how the last search for an agent came out. */
  forgetProgram(hostId: IntegrationHostId): void {
    this.programs.delete(hostId);
    this.executableOverrideFailures.delete(hostId);
  }

  /** Whether the agent is still started as it was when a plan was previewed. */
  stillRunsAs(hostId: IntegrationHostId, program: AgentProgram): boolean {
    return isDeepStrictEqual(this.programs.get(hostId), program);
  }

  /** Never fails: a failure is a result. */
  async run(
    executable: string,
    args: readonly string[],
    timeoutMs = this.#timeoutMs ?? COMMAND_TIMEOUT_MS,
    env = this.env,
    beforeStart?: CommandOptions['beforeStart'],
  ): Promise<CommandResult> {
    const { home, platform } = this;
    return this.#runner(executable, args, { env, home, platform, timeoutMs, beforeStart }).catch((error) =>
      failureResult(errorMessage(error), errorCode(error)),
    );
  }

  runProgram(program: AgentProgram, args: readonly string[], timeoutMs?: number): Promise<CommandResult> {
    return this.run(program.executable, [...program.commandPrefix, ...args], timeoutMs, program.env);
  }

  /** Runs a command of an agent as the last inspection found it. Without a time limit it is one that only asks. */
  async runHostExecutable(
    hostId: IntegrationHostId,
    args: readonly string[],
    timeoutMs?: number,
  ): Promise<CommandResult> {
    const program = this.programs.get(hostId);
    if (!program) {
      const { displayName } = this.hosts[hostId];
      const text = `${displayName} command-line entry was not found; the application was not started.`;
      return failedStep(new Failure(agentFailures[hostId].notFound, text), 'ENOENT');
    }
    const askingLimit = this.#timeoutMs ?? (hostId === 'codex' ? CODEX_LIST_TIMEOUT_MS : undefined);
    return this.runProgram(program, args, timeoutMs ?? askingLimit);
  }

  /** As `runProgram`, for an inspection: where `knownAnswers` will do, the program may not be started. */
  askProgram(program: AgentProgram, args: readonly string[]): Promise<CommandResult> {
    return this.#askUnlessKnown(program, args, [], () => this.runProgram(program, args));
  }

  /** The same for one of the agent's lists of plugins. */
  askForList(hostId: ListingHostId, args: readonly string[]): Promise<CommandResult> {
    const program = this.programs.get(hostId);
    const ask = () => this.runHostExecutable(hostId, args);
    return program ? this.#askUnlessKnown(program, args, pluginRegistryOf(hostId, this), ask) : ask();
  }

  #askUnlessKnown(
    { executable, commandPrefix }: AgentProgram,
    args: readonly string[],
    registry: readonly string[],
    ask: () => Promise<CommandResult>,
  ): Promise<CommandResult> {
    const restsOn = [...placesOf(executable, this), ...commandPrefix, ...registry];
    return this.knownAnswers.get([executable, ...commandPrefix, ...args], restsOn, ask);
  }
}

function withoutWindowsApps(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const name = searchPathName(env);
  const folders = env[name]?.split(';').filter((folder) => !WINDOWS_APPS.test(folder.trim()));
  return folders ? { [name]: folders.join(';') } : {};
}
