import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import type { RememberRequest, RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { noteRefusals } from '@tarrowind/shared/failures/memory.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { openApiContext } from '../account/api-context.ts';
import { gatedFeatureMessage, isSyncTierAccount } from '../account/edition.ts';
import type { ApiClient } from '../api/client.ts';
import { type Memory, PendingMemoryQueue } from './pending-memories.ts';
import type { PrivateModeFacade } from './private-mode.ts';

const LOGGED_CHARACTERS = 80;

type KnownMode = Pick<PrivateModeFacade, 'lastKnownLevel'>;

/** Saves the user's short memories. One that cannot be saved now waits on this computer until it can. */
export class MemoriesFacade {
  readonly #log: Logger;
  readonly #mode: KnownMode;
  readonly #queue = new PendingMemoryQueue();
  /** Two drains side by side would send each entry twice. */
  readonly #drain = new SingleFlight<number>();

  constructor(log: Logger, mode: KnownMode) {
    this.#log = log;
    this.#mode = mode;
  }

  /** Fails only when the memory could neither be saved nor written to the queue. */
  async rememberMemory({ text, accountId, projectId }: RememberRequest): Promise<RememberResult> {
    const memory = { text, ...(accountId && { accountId }), ...(projectId && { projectId }) };
    let failure: unknown;
    try {
      const result = await this.#saveNow(memory);
      if (result) return result;
    } catch (error) {
      failure = error;
    }
    // A queued note would be published when the mode ends.
    const outcome = await this.#modeAgainst(memory, failure);
    if (outcome) return { ok: false, outcome, reason: noteRefusals[outcome] };
    if (failure) this.#log.warn(`remember save failed, queueing locally: ${errorMessage(failure)}`);
    await this.#queue.enqueue(memory);
    return { ok: true, outcome: 'queued', queued: true };
  }

  /** Sends what waits, and answers how many went. What fails stays for the next time. */
  drainRememberQueue(): Promise<number> {
    return this.#drain.run(() => this.#sendQueued());
  }

  async #saveNow(memory: Memory): Promise<RememberResult | undefined> {
    const api = (await openApiContext())?.api;
    const accountId = api && (memory.accountId ?? (await api.me()).default_account_id);
    if (!api || !accountId) return undefined;
    const gated = { ok: false, outcome: 'feryl_gated', reason: gatedFeatureMessage('remember') };
    if (await isSyncTierAccount(api, accountId)) return gated;
    const result = await save(api, accountId, memory);
    this.drainRememberQueue().catch(() => {});
    // The windows show this one reason as it stands.
    return result.outcome === gated.outcome ? gated : result;
  }

  /** The mode that refused the save, or else the one that was last known: an outage does not end it. */
  async #modeAgainst({ accountId }: Memory, failure: unknown): Promise<`${PrivateModeLevel}_mode` | undefined> {
    const code = errorCode(failure);
    if (code === 'private_mode' || code === 'read_only_mode') return code;
    const level = await this.#mode.lastKnownLevel(accountId);
    return level && `${level}_mode`;
  }

  async #sendQueued(): Promise<number> {
    const entries = await this.#queue.readAll();
    const api = entries.length > 0 && (await openApiContext())?.api;
    if (!api) return 0;
    const defaultAccount = defaultAccountReader(api);
    let sent = 0;
    for (const entry of entries) {
      if (!(await this.#sendEntry(api, entry, defaultAccount).catch(() => false))) continue;
      // At once, so that a quit in the middle of a long queue does not send these again.
      await this.#queue.remove(new Set([entry.id]));
      sent += 1;
    }
    if (sent > 0) this.#log.info(`synced ${sent} queued memor(ies)`);
    return sent;
  }

  async #sendEntry(api: ApiClient, entry: Memory, defaultAccount: () => Promise<string | null>): Promise<boolean> {
    const accountId = entry.accountId ?? (await defaultAccount());
    if (!accountId || (await isSyncTierAccount(api, accountId))) return false;
    const { ok, outcome, reason } = await save(api, accountId, entry);
    if (!ok) {
      const beginning = redactForLog(entry.text, LOGGED_CHARACTERS);
      this.#log.info(`queued memory not persisted (${outcome ?? reason ?? 'unknown'}): ${beginning}`);
    }
    return true;
  }
}

function save(api: ApiClient, accountId: string, { text, projectId }: Memory): Promise<RememberResult> {
  const place = projectId ? { project_id: projectId } : { cwd: process.cwd() };
  return api.rememberMemory({ text, ...place, use_project: true }, { accountId });
}

/** Asks the service until it has answered once. */
function defaultAccountReader(api: ApiClient): () => Promise<string | null> {
  let known: string | null | undefined;
  return async () => {
    if (known === undefined) known = (await api.me()).default_account_id ?? null;
    return known;
  };
}
