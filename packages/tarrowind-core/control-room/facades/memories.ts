import { homedir } from 'node:os';
import type { PrivateModeLevel } from '@tarrowind/shared/app-records/private-mode.ts';
import type { RememberRequest, RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { noteRefusals } from '@tarrowind/shared/failures/memory.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { Notifier } from '@tarrowind/shared/logging/notifier.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { redactSecrets } from '@tarrowind/shared/text/redact-secrets.ts';
import { AUTH_REFUSAL_TEXTS } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { type ApiContext, openApiContext } from '../../engine/account/api-context.ts';
import { gatedFeatureMessage, isSyncTierAccount } from '../../engine/account/edition.ts';
import { currentSessionId, sessionPrivateMode } from '../../engine/account/session-mode.ts';
import { readSignIn } from '../../engine/account/sign-in/saved-sign-in.ts';
import { tokenClaim } from '../../engine/account/token-claims.ts';
import { readTokenFile } from '../../engine/account/token-file.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { apiErrorStatus, VextalApiError } from '../../engine/api/errors.ts';
import { type Memory, PendingMemoryQueue, type QueuedMemory } from './pending-memories.ts';

const LOGGED_CHARACTERS = 80;
/** Its writer waits. In a silent network the client would try three times as long to learn their account. */
const PATIENCE_MS = 15_000;
/** The outcome where the account's edition takes no notes. */
const GATED = 'feryl_gated';
/** A note that is refused with one of these would be refused every time. */
const FINAL_STATUSES: unknown[] = [400, 403, 404, 413, 422];

/** Saves the user's short memories. One that cannot be saved now waits on this computer until it can. */
export class MemoriesFacade {
  readonly #log: Logger;
  readonly #notifier: Notifier;
  readonly #queue = new PendingMemoryQueue();
  /** Two drains side by side would send each entry twice. */
  readonly #drain = new SingleFlight<number>();
  readonly #saving = new Set<Promise<RememberResult>>();
  readonly #stopping = new AbortController();

  constructor(log: Logger, notifier: Notifier) {
    this.#log = log;
    this.#notifier = notifier;
  }

  /** Fails only when the memory could neither be saved nor written to the queue. */
  rememberMemory(request: RememberRequest): Promise<RememberResult> {
    const saving = this.#saveOrQueue(request).finally(() => this.#saving.delete(saving));
    this.#saving.add(saving);
    return saving;
  }

  /** Breaks off the saves under way, as an outage would. It waits only for the disk. */
  async stop(): Promise<void> {
    this.#stopping.abort();
    await Promise.allSettled(this.#saving);
  }

  /** Sends what waits, and answers how many went. What fails stays for the next time. */
  drainRememberQueue(): Promise<number> {
    return this.#drain.run(() => this.#sendQueued());
  }

  async #saveOrQueue({ text, accountId, projectId }: RememberRequest): Promise<RememberResult> {
    const memory = { text, ...(accountId && { accountId }), ...(projectId && { projectId }) };
    // Before the save: it may take long enough for somebody else to sign in.
    const writer = await signedInSubject();
    let failure: unknown;
    try {
      const result = await unlessAborted(this.#saveNow(memory), this.#stopping.signal);
      if (result) return result;
    } catch (error) {
      failure = error;
    }
    // A queued note would be published when the mode ends.
    const outcome = await modeAgainst(memory, failure);
    if (outcome) return { ok: false, outcome, reason: noteRefusals[outcome] };
    if (isRefusedForGood(failure)) {
      this.#log.warn(`remember save refused: ${errorMessage(failure)}`);
      return { ok: false, outcome: 'refused' };
    }
    if (failure) this.#log.warn(`remember save failed, queueing locally: ${errorMessage(failure)}`);
    await this.#queue.enqueue(memory, writer);
    return { ok: true, outcome: 'queued', queued: true };
  }

  async #saveNow(memory: Memory): Promise<RememberResult | undefined> {
    const api = (await signedInContext())?.api;
    if (!api) return undefined;
    const signal = AbortSignal.timeout(PATIENCE_MS);
    const accountId = memory.accountId ?? (await api.me({ signal })).default_account_id;
    if (!accountId) return undefined;
    const result = await this.#send(api, accountId, memory);
    this.drainRememberQueue().catch(() => {});
    return result;
  }

  async #send(api: ApiClient, accountId: string, { text, projectId }: Memory): Promise<RememberResult> {
    // The windows show this one reason as it stands.
    const gated = { ok: false, outcome: GATED, reason: gatedFeatureMessage('remember') };
    if (await isSyncTierAccount(api, accountId)) return gated;
    const place = projectId ? { project_id: projectId } : { cwd: homedir() };
    const memory = { text: redactSecrets(text).redacted, ...place, use_project: true };
    const result = await api.rememberMemory(memory, { accountId, signal: this.#stopping.signal });
    return result.outcome === GATED ? gated : result;
  }

  async #sendQueued(): Promise<number> {
    const entries = await this.#queue.readAll();
    const context = entries.length > 0 ? await signedInContext() : null;
    if (!context) return 0;
    const user = context.config.auth0_sub;
    const defaultAccount = defaultAccountReader(context.api);
    let sent = 0;
    for (const entry of entries) {
      if ((entry.subject ?? user) !== user || entry.refusedFor === user) continue;
      if (!(await this.#sendEntry(context, entry, defaultAccount).catch(() => false))) continue;
      // At once, so that a quit in the middle of a long queue does not send these again.
      await this.#queue.remove(new Set([entry.id]));
      sent += 1;
    }
    if (sent > 0) this.#log.info(`synced ${sent} queued memor(ies)`);
    return sent;
  }

  async #sendEntry(
    { api, config }: ApiContext,
    entry: QueuedMemory,
    defaultAccount: () => Promise<string | null>,
  ): Promise<boolean> {
    const accountId = entry.accountId ?? (await defaultAccount());
    if (!accountId) return false;
    const user = config.auth0_sub;
    try {
      const { ok, outcome, reason } = await this.#send(api, accountId, entry);
      if (outcome === GATED) {
        if (entry.gatedFor !== user) await this.#keepRefused(entry, { gatedFor: user });
        return false;
      }
      if (!ok) this.#log.info(`queued memory not persisted (${outcome ?? reason ?? 'unknown'}): ${beginningOf(entry)}`);
      return true;
    } catch (error) {
      if (isRefusedForGood(error) && !isOfAccount(error)) await this.#keepRefused(entry, { refusedFor: user });
      return false;
    }
  }

  /** Its writer was told that it will be saved, and has to hear that it won't. */
  async #keepRefused(entry: QueuedMemory, refusal: Partial<QueuedMemory>): Promise<void> {
    const file = redactForLog(userConfigPath('pending-memories.json'));
    const body = `Vextal refused the note “${beginningOf(entry)}”. It stays on this computer, in ${file}.`;
    void this.#notifier.notify({ kind: 'note_refused', signature: entry.id, title: 'A note wasn’t saved', body });
    await this.#queue.markRefused(entry.id, refusal);
  }
}

/** Of the home folder: where the app was started says nothing about a note. */
function signedInContext(): Promise<ApiContext | null> {
  return openApiContext({ cwd: homedir() });
}

/** The mode that refused the save, or else the one that is known here: neither an outage nor a restart ends it. */
async function modeAgainst({ accountId }: Memory, failure: unknown): Promise<`${PrivateModeLevel}_mode` | undefined> {
  const code = errorCode(failure);
  if (code === 'private_mode' || code === 'read_only_mode') return code;
  const signIn = await readSignIn();
  if (!signIn) return undefined;
  const level = await sessionPrivateMode(currentSessionId(), Date.now(), accountId ?? signIn.config.account_id);
  return level ? `${level}_mode` : undefined;
}

async function signedInSubject(): Promise<string | undefined> {
  const subject = tokenClaim((await readTokenFile())?.access_token ?? '', 'sub');
  return typeof subject === 'string' ? subject : undefined;
}

function isRefusedForGood(failure: unknown): boolean {
  // A firewall bans an address, such as that of a VPN, and no note.
  if (failure instanceof VextalApiError && failure.status === 403 && !failure.hasJson) return false;
  return FINAL_STATUSES.includes(apiErrorStatus(failure));
}

/** Whether it is the user who may not enter the account. That can change, and says nothing of a note. */
function isOfAccount(refusal: unknown): boolean {
  return String(errorCode(refusal)) in AUTH_REFUSAL_TEXTS;
}

/** For the log and for notices. */
function beginningOf({ text }: Memory): string {
  return redactForLog(text, LOGGED_CHARACTERS);
}

/** Asks the service until it has answered once. */
function defaultAccountReader(api: ApiClient): () => Promise<string | null> {
  let known: string | null | undefined;
  return async () => {
    if (known === undefined) known = (await api.me()).default_account_id ?? null;
    return known;
  };
}
