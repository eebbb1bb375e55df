/*
 * Gathers what the engine's services know into one status object, and keeps a count of unread feed
 * entries for it. Building the status makes no feed request: it uses the count left by the last
 * `refreshUpdates`, which must run first for `updates` to appear. Folder records come from the
 * registry's present list, and `scanWorkspaces` runs a registry cycle before reading it.
 */
import type { DaemonStatus, FeedSummary, WorkspaceStatus } from '@tarrowind/shared/control-socket/status.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import type { EngineServices } from '../lifecycle.ts';
import type { IntegrationsFacade } from './integrations/inventory.ts';

const FEEDS_TIMEOUT_MS = 5000;

/**
 * Reported in every status. Those that depend on a running service are added in `buildStatus`.
 */
const FIXED_CAPABILITIES = [
  'token',
  'resolve',
  'plan-sync',
  'workspace-contract-sync',
  'realtime',
  'login',
  'plugin-auto-update',
  'local-source-scan',
  'shell-open',
  'local-read',
  'resolve-v2-singleflight',
  'resolve-v2-replay',
  'resolve-v2-mcp-reuse',
  'resolve-v2-delivery-reservations',
  'resolve-v2-late-delivery',
  'plugin-runtime-evidence',
  'workspace-remote-reporting',
];

/** The engine's state at one glance, for the control socket, the tray and the windows. */
export class StatusFacade {
  readonly #version: string;
  readonly #tokens: TokenKeeper;
  readonly #services: EngineServices;
  readonly #agents: IntegrationsFacade;
  /**
   * Taken once at construction, so repeated statuses agree on the start.
   */
  readonly #startedAt = new Date().toISOString();
  /**
   * Carries the account it was counted for, since the signed-in account can change between two
   * refreshes.
   */
  #updatesCache: FeedSummary | undefined;

  constructor(version: string, tokens: TokenKeeper, services: EngineServices, agents: IntegrationsFacade) {
    this.#version = version;
    this.#tokens = tokens;
    this.#services = services;
    this.#agents = agents;
  }

  async buildStatus(): Promise<DaemonStatus> {
    const { workspaces, integrations, agent, devices } = this.#services;
    const sync = workspaces.sync.status();
    const ownership = integrations.autoUpdates.updateOwnership();
    const [expiresAt, account] = await Promise.all([this.#tokens.expiresAt(), this.#tokens.accountStatus()]);
    const { state, loginError } = this.#tokens;
    // Spreading `false` or `undefined` adds no key, so an absent part is left out of the status
    // entirely. The unread count appears only if its account is the current one: after a switch
    // from A to B, A's count stays hidden until B's replaces it.
    return {
      protocol: 1,
      capabilities: [
        ...FIXED_CAPABILITIES,
        ...(ownership ? ['host-update-ownership'] : []),
        ...(agent ? ['native-agent-local-preview'] : []),
        ...(devices.paired ? ['native-agent-encrypted-devices'] : []),
      ],
      daemon_version: this.#version,
      pid: process.pid,
      started_at: this.#startedAt,
      plugin_runtime: this.#runtimeByHost(),
      ...(this.#updatesCache && this.#updatesCache.account_id === account.accountId && { updates: this.#updatesCache }),
      ...(ownership && { update_ownership: ownership }),
      auth: {
        state,
        ...(expiresAt !== undefined && { expires_at: expiresAt }),
        account_ready: account.ready,
        ...(account.ready && { account_id: account.accountId }),
        ...(loginError && { error: loginError }),
      },
      sync,
      workspaces: this.#workspaces(),
    };
  }

  /** Counts the unread entries of the account's feeds anew. When the service cannot tell, the last count stays. */
  async refreshUpdates(): Promise<void> {
    const { ready, accountId } = await this.#tokens.accountStatus();
    if (!ready) {
      // An account that is not ready loses the old count, unlike a failed request, which keeps it.
      this.#updatesCache = undefined;
      return;
    }
    const unread = await countUnread(accountId).catch(() => undefined);
    // Compared with `undefined` because zero is a real answer and must replace an earlier count.
    if (unread !== undefined)
      this.#updatesCache = { account_id: accountId, unread, checked_at: new Date().toISOString() };
  }

  /** Resolves every known folder again, and answers what is known then. */
  async scanWorkspaces(): Promise<WorkspaceStatus[]> {
    await this.#services.workspaces.registry.proactiveCycle();
    return this.#workspaces();
  }

  /**
   * Keyed by host, so if two entries named the same host the later one would win.
   */
  #runtimeByHost(): DaemonStatus['plugin_runtime'] {
    return Object.fromEntries(this.#agents.getIntegrationRuntime().map(({ hostId, runtime }) => [hostId, runtime]));
  }

  /**
   * Copies five fields by name, so a field added to the registry's records does not reach the
   * status by itself.
   */
  #workspaces(): WorkspaceStatus[] {
    const records = this.#services.workspaces.registry.list();
    return records.map(({ root, project_id, account_id, hazard, last_seen_at }) => ({
      root,
      project_id,
      account_id,
      hazard,
      last_seen_at,
    }));
  }
}

/**
 * One attempt without retries, limited to five seconds. A missing or non-finite `unread` counts as
 * zero: 3, none, NaN and 2 give 5.
 */
async function countUnread(accountId: string): Promise<number> {
  const api = await createAccountApiClient(accountId);
  const { feeds } = await api.listFeeds({ maxRetries: 0, requestTimeoutMs: FEEDS_TIMEOUT_MS });
  return feeds.reduce((sum, { unread = 0 }) => sum + (Number.isFinite(unread) ? unread : 0), 0);
}
