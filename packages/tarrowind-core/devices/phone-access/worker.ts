import { randomBytes } from 'node:crypto';
import { hostname } from 'node:os';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { CachedCliStatus } from '../../agent/cli/probes/status-cache.ts';
import { type Agents, capabilitiesOf, NOT_AVAILABLE } from './agents.ts';
import { type AllowedWorkspace, allowedWorkspaces, type CandidateWorkspace } from './allowed-workspaces.ts';
import { validCommand } from './commands/command.ts';
import { ExistingTasks } from './existing-tasks/publish.ts';
import { Host } from './host.ts';
import { Journal } from './journal/journal.ts';
import { type Post, post, RemoteControlHttpError, type WorkerContext, wasAnswered } from './service-requests.ts';
import { remoteControlEnabled } from './settings.ts';

const COMMANDS_PER_POLL = 10;
const WARNING_GAP_MS = 60_000;
const WORKER_TOKEN_PREFIX = 'vxw_';
const SIGNED_OUT = 'Remote control is not signed in.';

export interface WorkerOptions {
  log: Logger;
  secrets: SecretVault;
  /** Null unless somebody is signed in, and while their account is known to be in Private mode. */
  context(): Promise<WorkerContext | null>;
  workspaces(): Promise<CandidateWorkspace[]>;
  /** Codex. None of these three fails. */
  executable(): Promise<string | null>;
  claude(): Promise<CachedCliStatus>;
  cursor(): Promise<CachedCliStatus>;
  /** Asks the service. */
  isPrivate(): Promise<boolean>;
  now(): number;
}

/** Asks the service for the commands of the web and phone clients, runs them, and reports back. */
export class RemoteControlWorker {
  readonly #options: WorkerOptions;
  readonly #pass = new SingleFlight<void>();
  readonly #revoking = new SingleFlight<void>();
  readonly #stopping = new AbortController();
  readonly #existingTasks: ExistingTasks;
  #host: Host | undefined;
  /** Only while phone access is on, and only for the present host. */
  #sender: { baseUrl: string; bearer: string } | undefined;
  #warnedAt = -Infinity;

  constructor(options: WorkerOptions) {
    this.#options = options;
    this.#existingTasks = new ExistingTasks({
      ...options,
      post: this.#post,
      hostId: () => this.#presentHost().journal.state.host_id,
      ownedIds: () => this.#presentHost().journal.ownedThreadIds(),
      cursorOffered: () => this.#presentHost().isOffered('cursor'),
    });
  }

  /** One pass; who asks while one runs gets that one. Never fails. */
  tick(): Promise<void> {
    // How long a pass takes is up to the service. An agent that may no longer run does not wait for that.
    if (this.#pass.current && !this.#isStopped) {
      void this.#revoking.run(() => this.#closeRevoked().catch((failure) => this.#pause(failure)));
    }
    return this.#pass.run(() => this.#runTick().catch((failure) => this.#pause(failure)));
  }

  async stop(): Promise<void> {
    // Whatever a request under way was to deliver is in the journal.
    this.#stopping.abort();
    await Promise.all([this.#existingTasks.stop(), this.#pass.current, this.#revoking.current]);
    await this.#disconnect();
  }

  /** Whether the service may still have work here, or agents may run for it. */
  get isConnected(): boolean {
    return this.#sender !== undefined;
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  #presentHost(): Host {
    if (!this.#host) throw new Error(SIGNED_OUT);
    return this.#host;
  }

  async #runTick(): Promise<void> {
    if (this.#isStopped) return;
    const context = await this.#context();
    if (!context) return this.#disconnect();
    const host = await this.#hostFor(context);
    await this.#connect(host.journal, context);

    const agents = await this.#findAgents(host);
    const workspaces = await this.#allowedFor(host);
    if (!workspaces) return this.#disconnect();
    await host.sessions.closeOutside(workspaces);
    await host.delivery.flush();
    const commands = await this.#poll(host, workspaces, agents);
    // Asked again: the user may have switched a folder off, or signed out, while the service took its time.
    const stillAllowed = await this.#allowedFor(host);
    if (!stillAllowed) return this.#disconnect();
    this.#existingTasks.schedule(stillAllowed, agents.codex.executable);

    const taken = commands.slice(0, COMMANDS_PER_POLL).flatMap((offered) => validCommand(offered) ?? []);
    // It may have been switched on elsewhere, and what an agent says here would be kept by the service.
    if (taken.length > 0 && (await this.#options.isPrivate())) return this.#disconnect();
    for (const command of taken) {
      if (this.#isStopped) return;
      // The first reply after a start may both offer Cursor and bring a message for it.
      if (command.provider === 'cursor' && host.isOffered('cursor')) agents.cursor = await this.#options.cursor();
      await host.commands.execute(command, async () => (await this.#allowedFor(host)) ?? [], agents);
      await host.delivery.flush();
    }
  }

  /** Null while phone access is off. */
  async #context(): Promise<WorkerContext | null> {
    return (await remoteControlEnabled()) ? this.#options.context() : null;
  }

  /** As they are now; nothing when phone access is off, or the host's user is no longer the one signed in. */
  async #allowedFor(host: Host): Promise<AllowedWorkspace[] | undefined> {
    const context = await this.#context();
    if (!context || identityOf(context) !== host.journal.state.identity) return undefined;
    return allowedWorkspaces(await this.#options.workspaces(), context.accountId);
  }

  async #closeRevoked(): Promise<void> {
    const host = this.#host;
    if (!host) return;
    const workspaces = await this.#allowedFor(host);
    this.#existingTasks.allow(workspaces ?? []);
    await (workspaces ? host.sessions.closeOutside(workspaces) : host.sessions.closeAll());
  }

  async #hostFor(context: WorkerContext): Promise<Host> {
    const identity = identityOf(context);
    if (this.#host?.journal.state.identity === identity) return this.#host;
    await this.#disconnect();
    const journal = await Journal.load(identity, this.#options.log);
    this.#host = new Host({ ...this.#options, journal, post: this.#post, existingTasks: this.#existingTasks });
    return this.#host;
  }

  async #connect(journal: Journal, { baseUrl, accountId, getAccessToken }: WorkerContext): Promise<void> {
    this.#sender ??= { baseUrl, bearer: await this.#workerToken(journal) };
    const { host_id, registered } = journal.state;
    if (registered) return;
    const reply = await post(
      { baseUrl, accountId, bearer: await getAccessToken(), signal: this.#stopping.signal },
      '/agent-control/hosts',
      { host_id, name: firstUnits(hostname(), 120), worker_token: this.#sender.bearer },
    );
    if (reply.host_id !== host_id) throw new Error('Invalid device registration response.');
    journal.state.registered = true;
    await journal.save();
  }

  async #workerToken({ state: { host_id, registered } }: Journal): Promise<string> {
    const { secrets } = this.#options;
    const kept = await secrets.get(host_id);
    if (kept) return kept;
    if (registered) {
      throw new Error('This paired computer needs its OS-protected credential restored before reconnecting.');
    }
    const token = WORKER_TOKEN_PREFIX + randomBytes(48).toString('base64url');
    await secrets.set(host_id, token);
    return token;
  }

  async #disconnect(): Promise<void> {
    this.#existingTasks.reset();
    this.#sender = undefined;
    await this.#host?.close();
  }

  async #findAgents(host: Host): Promise<Agents> {
    const options = this.#options;
    const [executable, claude, cursor] = await Promise.all([
      options.executable(),
      options.claude(),
      host.isOffered('cursor') ? options.cursor() : NOT_AVAILABLE,
    ]);
    return { codex: { executable, signedIn: true }, 'claude-code': claude, cursor };
  }

  async #poll(host: Host, workspaces: AllowedWorkspace[], agents: Agents): Promise<unknown[]> {
    const { commands, features } = await this.#post('/agent-control/worker', {
      host_id: host.journal.state.host_id,
      projects: workspaces.map(({ id, projectId, name }) => ({
        workspace_id: id,
        project_id: projectId,
        name: firstUnits(name, 160),
      })),
      capabilities: capabilitiesOf(agents, {
        listsOwnChats: this.#existingTasks.accepted,
        takesApprovals: host.isOffered('approvals'),
      }),
    });
    if (!Array.isArray(commands)) throw new Error('Invalid command response.');
    host.features = Array.isArray(features) ? features : [];
    return commands;
  }

  readonly #post: Post = async (path, body) => {
    if (!this.#sender) throw new Error(SIGNED_OUT);
    return post({ ...this.#sender, signal: this.#stopping.signal }, path, body);
  };

  async #pause(failure: unknown): Promise<void> {
    const { log, now } = this.#options;
    if (this.#isStopped) return;
    // Nobody could stop them any more. The next write makes up for one that fails here.
    if (wasAnswered(failure, 401, 403)) await this.#host?.sessions.closeAll().catch(() => {});
    if (now() - this.#warnedAt < WARNING_GAP_MS) return;
    this.#warnedAt = now();
    const isAnswer = failure instanceof RemoteControlHttpError;
    log.warn(`remote control paused: ${isAnswer ? failure.message : 'local connection or service unavailable'}`);
    if (!isAnswer) log.debug(`remote control: ${errorMessage(failure)}`);
  }
}

/** Another service, account or user knows this computer as another host. */
function identityOf({ baseUrl, accountId, subject }: WorkerContext): string {
  return sha256Hex(JSON.stringify([baseUrl, accountId, subject]));
}
