import { join } from 'node:path';
import type { SyncStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { serviceNow, serviceTimeAt, sinceStart } from '@tarrowind/shared/network/service-clock.ts';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { isPrivateAccount, sessionModeOf } from '../../engine/account/session-mode.ts';
import type { AgentHost } from '../../engine/api/agent-host.ts';
import { ContractSync, type ContractSyncOptions, type ContractSyncResult } from '../contracts/contract-sync.ts';
import { FailureNews } from '../failure-news.ts';
import { planFileNames, unrecordedPlanFiles } from '../plans/plan-copies.ts';
import { planKey } from '../plans/plan-file.ts';
import { type KeptText, pullPlans } from '../plans/pull-plans.ts';
import { type MissingPlans, type PushPassResult, planSettleMs, pushLocalPlans } from '../plans/push-plans.ts';
import { type DaemonState, readDaemonState, writeDaemonState } from '../state/daemon-state.ts';
import { readSyncState } from '../state/sync-state.ts';
import type { SyncGroup } from '../workspaces/registry.ts';
import type { LocalEdits } from './local-edits.ts';
import { accountsOf, groupKey, type SyncedWorkspaces, syncGroups } from './sync-groups.ts';

export interface SyncPassResult {
  pulled: string[];
  unchanged: string[];
  pushed: string[];
  failed: string[];
  took_ms: number;
}

/** One pass under way. */
interface Pass {
  /** Of every account, also in a pass that is limited to one. */
  allGroups: SyncGroup[];
  state: DaemonState;
  result: SyncPassResult;
  signal: AbortSignal;
}

const FULL_PULL_MS = 6 * 60 * 60_000;
/** The service's time is known to a second only, and a plan may be dated some time before it can be listed. */
const CURSOR_OVERLAP_MS = 5 * 60_000;

export function emptyPassResult(): SyncPassResult {
  return { pulled: [], unchanged: [], pushed: [], failed: [], took_ms: 0 };
}

/** What a sync does; when it is done, and that no two passes overlap, is up to the `SyncEngine`. */
export class SyncPasses {
  readonly times: Omit<SyncStatus, 'mode'> = { last_delta_at: null, last_full_at: null, last_push_at: null };
  readonly #log: Logger;
  readonly #workspaces: SyncedWorkspaces;
  readonly #host: AgentHost;
  readonly #edits: LocalEdits;
  readonly #contracts: ContractSync;
  readonly #notifier: Notifier;
  readonly #failures = new FailureNews();
  readonly #missingPlans: MissingPlans = new Map();
  /** The plan files without an entry that have had their full pull ordered. That of a deleted plan stays one. */
  #knownUnrecorded = new Set<string>();

  constructor(log: Logger, workspaces: SyncedWorkspaces, host: AgentHost, edits: LocalEdits, notifier: Notifier) {
    this.#log = log;
    this.#workspaces = workspaces;
    this.#host = host;
    this.#edits = edits;
    this.#contracts = new ContractSync(createAccountApiClient, log);
    this.#notifier = notifier;
  }

  /** Contracts out, plans in, plans out. A step's failure is an entry of the result; the signal cuts the rest short. */
  async runPass(reason: string, accountId: string | undefined, signal: AbortSignal): Promise<SyncPassResult> {
    const startedAt = performance.now();
    const result = emptyPassResult();
    const pass: Pass = {
      state: await readDaemonState(),
      allGroups: await syncGroups(this.#workspaces),
      result,
      signal,
    };
    const groups = pass.allGroups.filter((group) => !accountId || group.account_id === accountId);
    this.#log.debug(`sync pass (${reason}) over ${groups.length} group(s)`);

    Object.assign(result, structuredClone(await this.syncContracts({ accountId, forceRemoteCheck: true, signal })));
    const contractFailures = result.failed.length;
    const unrecorded = await this.#orderFullPullsForLostEntries(pass.state);
    for (const group of groups) {
      await this.#pull(pass, group).catch((error) => {
        if (!signal.aborted) result.failed.push(`pull ${groupKey(group)}: ${errorMessage(error)}`);
      });
    }
    this.#edits.renewWatch();
    await this.#push(pass, groups);

    this.times.last_delta_at = new Date().toISOString();
    await writeDaemonState(pass.state);
    this.#knownUnrecorded = await stillUnrecorded(unrecorded);
    result.took_ms = Math.round(performance.now() - startedAt);
    const [pulled, pushed, failed] = [result.pulled.length, result.pushed.length, result.failed.length];
    if (pulled + pushed + failed > 0) {
      this.#log.info(`sync (${reason}): pulled ${pulled}, pushed ${pushed}, failed ${failed} in ${result.took_ms}ms`);
    }
    this.#tellWritten(result.pulled);
    const news = this.#failures.newAmong(result.failed.slice(contractFailures), !accountId);
    for (const failure of news) this.#log.warn(failure);
    return result;
  }

  async syncContracts(options: ContractSyncOptions): Promise<ContractSyncResult> {
    const result = await this.#contracts.sync(this.#workspaces.list(), options);
    if (result.pushed.length > 0) this.times.last_push_at = new Date().toISOString();
    return result;
  }

  contractsSettled(): Promise<void> {
    return this.#contracts.settled();
  }

  /** Pushes every edited plan now, however fresh. */
  async flushUnsettledPlans(): Promise<void> {
    const { pulled, pushed, failed } = await this.#pushPlans(await syncGroups(this.#workspaces), 0);
    this.#tellWritten(pulled);
    if (pushed.length > 0) this.#log.info(`exit flush: pushed ${pushed.join(', ')}`);
    for (const { accountId, text } of failed) this.#log.warn(`exit flush ${accountId.slice(0, 8)}: ${text}`);
  }

  /**
   * A plan file without an entry is not pushed, and only a full pull is sure to bring the entry back: of every group,
   * since its plan may have moved. Gives the names of all such files.
   */
  async #orderFullPullsForLostEntries(state: DaemonState): Promise<string[]> {
    const names = [...(await unrecordedPlanFiles(this.#host, await readSyncState())).keys()];
    const found = names.filter((name) => !this.#knownUnrecorded.has(name));
    if (found.length > 0) {
      this.#log.info(`${found.length} plan file(s) have no sync record; they are not pushed until a pull renews it`);
      state.full_pulls = {};
    }
    return names;
  }

  async #pull(pass: Pass, group: SyncGroup): Promise<void> {
    const { allGroups, state, result, signal } = pass;
    signal.throwIfAborted();
    const key = groupKey(group);
    const since = startOfDelta(state, key);
    const began = sinceStart();
    // Also those of whoever was signed in before, whose plans still lie in the folder.
    const keys = [...allGroups.map(groupKey), ...Object.keys(state.plan_cursors)];
    // Asked in private mode, an account that allows none says so. It is sent its plans and contracts all the same then.
    const api = await createAccountApiClient(group.account_id, await sessionModeOf(group.account_id));
    const { pulled, unchanged, complete } = await pullPlans(api, {
      host: this.#host,
      projectId: group.project_id,
      since,
      severalAccounts: keys.some((other) => !other.startsWith(`${group.account_id}:`)),
      onKept: (kept) => this.#tellKept(kept),
      signal,
    });
    result.pulled.push(...pulled);
    result.unchanged.push(...unchanged);
    await this.#edits.selfWrites.recordSelfWrites(pulled.map((each) => join(this.#host.homeDir(), each)));
    if (!complete) return;
    // The app's first reply may have told that the cursor lies ahead: of a clock that was wrong, it has skipped changes.
    if (since && !startOfDelta(state, key)) return this.#pull(pass, group);
    // From before the listing, or a plan that changes during the pull would be missed until the next full one.
    const cursor = new Date(serviceTimeAt(began)).toISOString();
    state.plan_cursors[key] = cursor;
    if (since) return;
    state.full_pulls[key] = cursor;
    this.times.last_full_at = new Date().toISOString();
  }

  async #push({ allGroups, result, signal }: Pass, groups: SyncGroup[]): Promise<void> {
    const passed = await this.#pushPlans(allGroups, planSettleMs(), accountsOf(groups), signal);
    const { pulled, pushed, deferred, failed } = passed;
    const pathOf = (name: string) => join(this.#host.plansDir(), name);
    for (const name of deferred) this.#edits.awaitSettling(pathOf(name));
    result.pulled.push(...pulled);
    result.pushed.push(...pushed);
    result.failed.push(...failed.map(({ accountId, text }) => `push ${accountId.slice(0, 8)}: ${text}`));
    if (pushed.length > 0) {
      this.times.last_push_at = new Date().toISOString();
      // These, too, may have been written: an agent that rewrites a plan leaves out the marker, which a push puts back.
      this.#log.info(`plans pushed: ${pushed.join(', ')}`);
    }
    if (pushed.length + pulled.length === 0) return;
    await this.#edits.selfWrites.recordSelfWrites((await planFileNames(this.#host)).map(pathOf));
  }

  async #pushPlans(
    groups: SyncGroup[],
    settleMs: number,
    accountIds = accountsOf(groups),
    signal?: AbortSignal,
  ): Promise<PushPassResult> {
    const accounts = await Promise.all(
      accountsOf(groups).map(async (id) => ({
        id,
        api: await createAccountApiClient(id),
        projectIds: groups.filter((group) => group.account_id === id).map((group) => group.project_id),
        takesPart: accountIds.includes(id) && !(await isPrivateAccount(id)),
      })),
    );
    return pushLocalPlans(accounts, {
      host: this.#host,
      settleMs,
      missing: this.#missingPlans,
      onKept: (kept) => this.#tellKept(kept),
      signal,
    });
  }

  #tellWritten(pulled: string[]): void {
    if (pulled.length === 0) return;
    this.#log.info(`plans written in ${redactForLog(this.#host.homeDir())}: ${pulled.join(', ')}`);
  }

  /** Or steps that were ticked off here would be open again without a word. */
  #tellKept({ documentId, title, path }: KeptText): void {
    this.#log.warn(`a plan changed at Vextal; what only its file here held, an unsent edit or a key, is in ${path}`);
    const file = redactForLog(path);
    const body = `“${title}” has a newer text. What only your file held, such as steps ticked off here, is now in ${file}.`;
    void this.#notifier.notify({
      kind: 'sync_conflict',
      signature: documentId,
      title: 'A plan changed in Vextal',
      body,
    });
  }
}

async function stillUnrecorded(names: string[]): Promise<Set<string>> {
  if (names.length === 0) return new Set();
  const { documents } = await readSyncState();
  return new Set(names.filter((name) => !documents[planKey(name)]));
}

/** From when on to ask for changes. Not at all when a full pull is due, or the cursor lies ahead: one of the clocks was wrong. */
function startOfDelta({ plan_cursors, full_pulls }: DaemonState, key: string): string | undefined {
  const [cursor, lastFullPull] = [plan_cursors[key], full_pulls[key]];
  if (!cursor || !lastFullPull || Date.parse(cursor) > serviceNow()) return undefined;
  if (serviceNow() - Date.parse(lastFullPull) > FULL_PULL_MS) return undefined;
  return new Date(Date.parse(cursor) - CURSOR_OVERLAP_MS).toISOString();
}
