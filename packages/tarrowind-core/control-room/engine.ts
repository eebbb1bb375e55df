/*
 * Runs the background engine from claiming ownership of the instance to giving it up. A start
 * first settles which instance may run, then builds the services and facades around one shared
 * core, opens the control socket, writes the PID file and starts the services in order. Token
 * changes, sign-outs and wakes arrive as callbacks and are passed on to the services, while timers
 * repeat background work whose failures reach just the debug log. A stop lets a start in progress
 * settle, then ends timers, services and socket, and releases ownership at the very end.
 */
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { createLogger, type Logger } from '@tarrowind/shared/logging/logger.ts';
import { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { closeIdleConnections } from '@tarrowind/shared/network/service-fetch.ts';
import { setOwnVariables } from '@tarrowind/shared/processes/own-variables.ts';
import { probeApiReachable } from '../engine/account/account-clients.ts';
import { TokenKeeper } from '../engine/account/token-keeper.ts';
import { finishRefresh } from '../engine/account/token-store.ts';
import { ControlSocketServer } from '../engine/control-socket/server.ts';
import type { EngineCore } from '../engine/core.ts';
import type { InstanceLease } from '../engine/instance/owner-lock.ts';
import { acquireInstanceOwnership } from '../engine/instance/ownership.ts';
import { removePidFile, writePidFile } from '../engine/instance/pid-file.ts';
import { type EngineStartOptions, enabledFeatures } from '../engine/start-options.ts';
import { AccountFacade } from './facades/account.ts';
import { IntegrationsFacade } from './facades/integrations/inventory.ts';
import { IntegrationPlansFacade } from './facades/integrations/plans.ts';
import { LocalAgentFacade } from './facades/local-agent.ts';
import { LocalSourcesFacade } from './facades/local-sources.ts';
import { MemoriesFacade } from './facades/memories.ts';
import { MemorySyncFacade } from './facades/memory-sync.ts';
import { MemoryTakeoverFacade } from './facades/memory-takeover.ts';
import { PrivateModeFacade } from './facades/private-mode.ts';
import { ProjectsFacade } from './facades/projects/catalog.ts';
import { LinksFacade } from './facades/projects/links.ts';
import { RemoteControlFacade } from './facades/remote-control.ts';
import { StatusFacade } from './facades/status.ts';
import { removeLeftoverFiles } from './leftover-files.ts';
import { buildServices, type EngineServices, type NamedStep, startSteps, stopSteps } from './lifecycle.ts';
import type { EngineModules } from './modules.ts';
import { PluginRuntimeRegistry } from './plugin-runtime.ts';
import { methodFamilies, socketMethods } from './socket-methods.ts';

const DEVICE_TICK_MS = 2500;
/**
 * The queue drain and the feed refresh also run once at startup, so these two are gaps between
 * repeats, not delays before the first run.
 */
const REMEMBER_DRAIN_MS = 5 * 60_000;
const FEED_REFRESH_MS = 15 * 60_000;
/** Time for the reply to a shutdown request to leave before the socket closes. */
const SHUTDOWN_DELAY_MS = 50;
/** With the socket's second of grace, still within the five seconds that a newer instance waits for this one. */
const REFRESH_GRACE_MS = 3000;

/**
 * An incumbent that stays is an ordinary result, not an error. A start that fails rejects instead,
 * after its cleanup.
 */
export type EngineStartResult =
  { kind: 'running'; engine: Engine } | { kind: 'already-running'; version: string; pid: number };

/**
 * The app's one long-lived background object: it owns every service, serves the control socket, and offers the
 * shell its facades.
 *
 * @example
 * const started = await Engine.start({}, modules);
 * if (started.kind === 'running') console.log(await started.engine.status.buildStatus());
 */
export class Engine {
  readonly log: Logger;
  readonly tokens: TokenKeeper;
  readonly services: EngineServices;
  /**
   * Set before the constructor body runs, which hands it to the integrations facade. The socket
   * handlers get the same registry, so what they record there is what inspections read.
   */
  readonly pluginRuntime = new PluginRuntimeRegistry();
  readonly integrations: IntegrationsFacade;
  readonly plans: IntegrationPlansFacade;
  readonly status: StatusFacade;
  readonly account: AccountFacade;
  readonly privateMode: PrivateModeFacade;
  readonly memories: MemoriesFacade;
  readonly nativeMemory: MemoryTakeoverFacade;
  readonly memorySync: MemorySyncFacade;
  readonly projects: ProjectsFacade;
  readonly localSources: LocalSourcesFacade;
  readonly links: LinksFacade;
  readonly nativeAgent: LocalAgentFacade;
  readonly remoteControl: RemoteControlFacade;

  readonly #core: EngineCore;
  readonly #timers: NodeJS.Timeout[] = [];
  /** After it, ticks for which no step of the stop waits ask nothing more about folders and private mode. */
  readonly #ended = new AbortController();
  /**
   * Undefined until `start` sets it. `stop` waits for it, whether it succeeds or fails.
   */
  #starting: Promise<void> | undefined;
  /**
   * This and the PID file stay undefined if the start fails before reaching them, and `stop` has
   * to cope with that.
   */
  #socket: ControlSocketServer | undefined;
  #pidFile: string | undefined;
  /**
   * Set once and never cleared. The start loop and the plans facade read it too.
   */
  #stopped = false;

  /** Starts the engine, unless an equal or newer one already runs for this user. An older one is replaced. */
  static async start(options: EngineStartOptions, modules: EngineModules): Promise<EngineStartResult> {
    const { version = appVersion, requestIncumbentOpen } = options;
    // First of all, or the token store would ask this app's own socket for a token.
    setOwnVariables(version);
    const log = options.logger ?? createLogger();
    log.info(`tarrowind v${version} starting (pid ${process.pid}, ${process.platform})`);

    // Settled before any service is built, so an engine that gives way has nothing to stop.
    const ownership = await acquireInstanceOwnership({ version, log, requestIncumbentOpen });
    if (ownership.kind === 'already-running') {
      return { kind: 'already-running', version: ownership.status.daemon_version, pid: ownership.status.pid };
    }
    // From here on the lease belongs to the engine, and `stop` is what releases it.
    const engine = new Engine(version, log, ownership.lease, options, modules);
    try {
      // Kept in the field before it is awaited, because a stop can be asked for over the socket
      // while later steps are still starting.
      engine.#starting = engine.#run();
      await engine.#starting;
    } catch (error) {
      // A failed cleanup is just logged, so that the caller gets the error that broke the start
      // and not the one that followed from it.
      await engine.stop().catch((failure) => log.error(`tarrowind startup cleanup failed: ${errorMessage(failure)}`));
      throw error;
    }
    log.info('tarrowind started');
    return { kind: 'running', engine };
  }

  /**
   * The callbacks below name services and facades that do not exist yet. They are looked up when
   * called, so nothing built here may call them before the constructor is done.
   */
  private constructor(
    version: string,
    log: Logger,
    singletonLease: InstanceLease,
    options: EngineStartOptions,
    modules: EngineModules,
  ) {
    const notifier = new Notifier(log, options.notifySink);
    const tokens = new TokenKeeper(log, notifier, {
      onTokenChanged: (accessToken) => this.#onTokenChanged(accessToken),
      onSignedOut: () => this.#onSignedOut(),
      onWake: () => this.services.workspaces.sync.onWake(),
      networkUp: probeApiReachable,
    });
    const features = enabledFeatures(options, process.env);
    // The core needs this facade, the facade needs the services, and the services are built from
    // the core. Looking the facade up at call time breaks that circle.
    const resolveFerylContext = (checkout?: string) => this.memorySync.resolveFerylContext(checkout);
    const nativeIdentity = (folder: string) => this.nativeAgent.nativeIdentity(folder);
    this.#core = {
      log,
      notifier,
      options,
      features,
      singletonLease,
      tokens,
      resolveFerylContext,
      nativeIdentity,
      registeredWorkspaces: () => this.services.workspaces.registry.list(),
      // Not awaited, so whoever changes the workspaces is not held up and never sees a failure
      // from here.
      workspacesChanged: () => this.#inBackground(this.memorySync.followCheckouts()),
      signedInAccountIsFeryl: () => this.nativeMemory.signedInAccountIsFeryl(),
      inPrivateMode: () => this.privateMode.isPrivateNow(),
    };
    this.log = log;
    this.tokens = tokens;
    // The order from here on matters. Every facade needs the services, and some need earlier
    // facades: status takes integrations, memory takeover and sync take private mode, links takes
    // projects, and local sources takes links.
    this.services = buildServices(modules, this.#core);
    this.integrations = new IntegrationsFacade(log, this.services.integrations, this.pluginRuntime);
    // Passed as a function, since the flag's value at this moment would stay false for good.
    this.plans = new IntegrationPlansFacade(log, this.services.integrations, () => this.#stopped);
    this.status = new StatusFacade(version, tokens, this.services, this.integrations);
    this.account = new AccountFacade(tokens, this.services.workspaces.sync);
    this.privateMode = new PrivateModeFacade(tokens, this.services.agent, this.#ended.signal);
    this.memories = new MemoriesFacade(log, notifier);
    this.nativeMemory = new MemoryTakeoverFacade(log, tokens, this.services.memory.watcher, this.privateMode);
    this.memorySync = new MemorySyncFacade(tokens, this.services, this.privateMode);
    this.projects = new ProjectsFacade(log, this.services);
    this.links = new LinksFacade(log, this.services.workspaces.registry, this.projects);
    this.localSources = new LocalSourcesFacade(this.services.sources.coordinator, this.links);
    this.nativeAgent = new LocalAgentFacade(tokens, this.services, this.projects, this.#ended.signal);
    this.remoteControl = new RemoteControlFacade(tokens, this.services);
  }

  /** True from the moment that `stop` is called. A stopped engine does not start again. */
  get stopped(): boolean {
    return this.#stopped;
  }

  /** Stops everything, past any failure, and then fails with all of them together. A second call does nothing. */
  async stop(): Promise<void> {
    if (this.#stopped) return;
    // Set before the first await, so two calls cannot both do the work. The second returns at
    // once, without waiting for the first to finish.
    this.#stopped = true;
    this.log.info('tarrowind stopping');
    // A newer instance may ask for the stop while services still start; none must come up behind it.
    await this.#starting?.catch(() => {});
    // Cleared after the start has settled, because starting is what adds timers.
    for (const timer of this.#timers) clearInterval(timer);

    const failures: Error[] = [];
    // Never rejects: a failure is logged and collected, and the next step still runs. The result
    // matters just for the socket, which decides whether ownership may be released.
    const attempt = async ([name, run]: NamedStep): Promise<boolean> => {
      try {
        await run();
        return true;
      } catch (error) {
        this.log.error(`tarrowind stop ${name} failed: ${errorMessage(error)}`);
        failures.push(error instanceof Error ? error : new Error(String(error)));
        return false;
      }
    };
    // First, for a computer that shuts down waits for nobody, and these notes are nowhere else.
    await attempt(['notes being saved', () => this.memories.stop()]);
    // One after another, in the order given, since a later step may rely on an earlier one having
    // ended.
    for (const step of stopSteps(this.#core, this.services, () => this.plans.discardAll())) await attempt(step);
    // If no socket was ever opened, this does nothing and counts as closed, so a start that failed
    // early still gives up its ownership below.
    const socketClosed = await attempt(['IPC server', () => this.#socket?.close()]);
    // Only now, since any service and any caller of the socket may have begun one.
    await finishRefresh(REFRESH_GRACE_MS).catch((error) =>
      this.log.error(`the renewed token could not be saved; you may have to sign in again: ${errorMessage(error)}`),
    );
    this.#ended.abort(new Error('Tarrowind has stopped.'));
    closeIdleConnections();
    // No other instance may start beside a socket that still answers.
    if (socketClosed) {
      // Removed while ownership is still held. A successor writes its own PID file after it has
      // gained ownership, so the two cannot cross.
      await attempt(['PID file', () => this.#pidFile && removePidFile(this.#pidFile)]);
      // Tried even if the PID file could not be removed.
      await attempt(['singleton ownership', () => this.#core.singletonLease.release()]);
    } else {
      this.log.error('tarrowind singleton ownership retained because IPC did not close');
    }
    // Thrown after every step has had its turn. A failed start logs it, and a requested shutdown
    // goes on regardless.
    if (failures.length > 0) throw new AggregateError(failures, 'Tarrowind stopped with cleanup failures');
  }

  /**
   * The socket opens before the services start, so a request to shut down can come in between two
   * start steps.
   */
  async #run(): Promise<void> {
    const { log, status, tokens, pluginRuntime, services } = this;
    const handlers = socketMethods({
      status,
      tokens,
      pluginRuntime,
      services,
      onOpenRequest: this.#core.options.onOpenRequest,
      shutDownSoon: (reason) => setTimeout(() => this.#shutDown(reason), SHUTDOWN_DELAY_MS),
    });
    this.#socket = await ControlSocketServer.open({ log, handlers, families: methodFamilies(services) });
    this.#pidFile = await writePidFile();

    const paired = services.devices.paired;
    // Without paired devices this arms nothing. It is handed over as a function, so the start
    // steps decide when ticking begins.
    const armDeviceTick = () => paired && this.#every(DEVICE_TICK_MS, () => paired.tick());
    for (const [, start] of startSteps(this.#core, services, armDeviceTick)) {
      await start();
      // A stop during a step waits for that step to finish. Returning here then keeps the
      // remaining services and the timers below from starting.
      if (this.#stopped) return;
    }
    this.#nowAndEvery(REMEMBER_DRAIN_MS, () => this.memories.drainRememberQueue());
    this.#nowAndEvery(FEED_REFRESH_MS, () => status.refreshUpdates());
    this.#inBackground(removeLeftoverFiles(log));
  }

  /**
   * With a shutdown hook, the host decides how the process ends. Without one, the process exits
   * with code 0 even if the stop had failures, after the log has settled so that its last lines
   * are not lost.
   */
  async #shutDown(reason: string): Promise<void> {
    // Each failure is in the log already.
    await this.stop().catch(() => {});
    const { onShutdownRequest } = this.#core.options;
    if (onShutdownRequest) return onShutdownRequest(reason);
    this.log.info(`shutdown requested (${reason}) — exiting`);
    await this.log.settled();
    process.exit(0);
  }

  #onTokenChanged(accessToken: string): void {
    const { workspaces, memory } = this.services;
    // The sync engine hears of the new token before it is asked for a pass. The rest runs in the
    // background, so the token keeper does not wait for it.
    workspaces.sync.onTokenChanged(accessToken);
    this.#inBackground(workspaces.sync.syncNow('token-ready'));
    this.#inBackground(workspaces.registry.onTokenChanged());
    this.#inBackground(memory.watcher.refreshSignedIn());
  }

  #onSignedOut(): void {
    const { workspaces, memory } = this.services;
    // The agent's session ends before sync and registry are told. The watcher looks again at who
    // is signed in after a sign-out just as after a new token.
    this.nativeAgent.endSession();
    workspaces.sync.onSignedOut();
    workspaces.registry.onSignedOut();
    this.#inBackground(memory.watcher.refreshSignedIn());
  }

  #nowAndEvery(periodMs: number, work: () => Promise<unknown>): void {
    this.#inBackground(work());
    this.#every(periodMs, work);
  }

  #every(periodMs: number, work: () => Promise<unknown>): void {
    // Unref'd, so a timer alone does not keep the process alive. Runs do not wait for each other:
    // a device tick that takes 3000 ms is still going when the next begins at 2500 ms.
    this.#timers.push(setInterval(() => this.#inBackground(work()), periodMs).unref());
  }

  #inBackground(work: Promise<unknown> | undefined): void {
    // Without this catch, a rejection would be unhandled, as nobody awaits the work. Undefined is
    // let through, for callers that had nothing to start.
    work?.catch((error) => this.log.debug(`background work failed: ${errorMessage(error)}`));
  }
}
