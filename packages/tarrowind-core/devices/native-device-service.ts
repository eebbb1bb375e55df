/*
 * Joins the device sessions, the workflow roles, the peers' requests and the relay poll, and
 * settles which of them exist. The constructor builds them in order of need: the sessions, then
 * the roles, then the request processor and the relay tick that hands requests to it. They all
 * work on the same `DeviceSessions`, which the roles reach through `workflowSession`. A tick
 * starts the roles and then waits for the relay.
 */
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import type { NativeAgentService } from '../agent/service/native-agent-service.ts';
import { DeviceSessions, type SessionSources } from './device-service/device-session.ts';
import { deviceHandlers } from './device-service/handlers.ts';
import { KeyOffers } from './device-service/key-offers.ts';
import { type RelayPauses, RelayTick } from './device-service/relay-tick.ts';
import type { RememberedRoots } from './device-service/remembered-roots.ts';
import type { MakeWorkflowRoles, WorkflowRoles } from './device-service/workflow-roles.ts';
import { openWorkflowSession, type WorkflowDeviceSession } from './device-service/workflow-session.ts';
import { PeerRequests } from './peer-requests/peer-requests.ts';

export interface DeviceServiceOptions extends SessionSources {
  roots: RememberedRoots;
  /** Without it devices can still pair, but nothing is polled. */
  agent: NativeAgentService | undefined;
  /**
   * Roles also need `agent` and `vault`. If one of the three is undefined there are no roles, and
   * the rest runs without them.
   */
  makeRoles: MakeWorkflowRoles | undefined;
  checkRuntime(): Promise<string>;
  relayPauses?: RelayPauses | undefined;
}

/** The paired devices of this computer: their requests, the polls of the relay, and the workflow roles that work through it. */
export class NativeDeviceService {
  readonly handlers;
  readonly #options: DeviceServiceOptions;
  readonly #sessions: DeviceSessions;
  readonly #roles: WorkflowRoles | undefined;
  readonly #relay: RelayTick | undefined;

  constructor(options: DeviceServiceOptions) {
    const { log, now, agent, roots, vault, checkRuntime } = options;
    const sessions = new DeviceSessions(options);
    const roles =
      agent &&
      vault &&
      options.makeRoles?.({
        log,
        agent,
        checkRuntime,
        roots: () => roots.roots(),
        rememberRoot: (folder) => roots.rememberRoot(folder),
        // The factory must not call this while it builds the roles: `#sessions` and `#roles` are
        // assigned only after it has returned.
        session: (cwd) => this.workflowSession(cwd),
      });
    this.#options = options;
    this.#sessions = sessions;
    this.#roles = roles;
    const requests = agent && new PeerRequests({ log, now, sessions, agent, roles, roots: () => roots.roots() });
    this.#relay =
      requests &&
      new RelayTick({
        log,
        now,
        sessions,
        roots,
        roles,
        pauses: options.relayPauses,
        answer: (session, request) => requests.process(session, request),
      });
    this.handlers = deviceHandlers({
      sessions,
      roots,
      roles,
      relay: this.#relay,
      keyOffers: agent && new KeyOffers(agent),
    });
  }

  workflowSession(cwd: string): Promise<WorkflowDeviceSession> {
    const sources = { sessions: this.#sessions, now: this.#options.now };
    // A message from this device to itself comes back to its own roles here. Without roles the
    // answer is false, and the session's `sendMessage` then fails.
    return openWorkflowSession(
      { ...sources, receiveChat: async (message) => (await this.#roles?.receiveChat(message)) ?? false },
      cwd,
    );
  }

  async tick(): Promise<void> {
    if (this.#sessions.stopped) return;
    // Not awaited, so slow roles don't hold up the relay poll. The catch keeps their failure from
    // becoming an unhandled rejection.
    this.#roles
      ?.tick()
      .catch((failure) => this.#options.log.debug(`devices: the roles' tick failed (${traceForLog(failure)})`));
    await this.#relay?.tick();
  }

  invalidateSession(): void {
    this.#relay?.forgetSessions();
    this.#roles?.invalidate();
  }

  /** The roles first: they need their sessions to note where they stopped. A poll under way fails at its next step. */
  async shutdown(): Promise<void> {
    // The sessions are stopped even when the roles fail to shut down, and that failure still
    // reaches the caller.
    try {
      await this.#roles?.shutdown();
    } finally {
      this.#sessions.stop();
    }
  }
}
