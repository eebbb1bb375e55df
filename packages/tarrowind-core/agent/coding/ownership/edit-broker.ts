/**
 * What we ask of the service's edit broker, and which replies count as a yes. Any other reply is a no. Only when it says
 * that somebody else has the lease do we ask again.
 */
import { arch, hostname, platform } from 'node:os';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { serviceNow } from '@tarrowind/shared/network/service-clock.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import type { ApiClient } from '../../../engine/api/client.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import { type RetryPolicy, withRetry } from '../../retry.ts';
import { ToolDeclined } from '../../run-loop/tool.ts';
import { EVERY_PATH } from './coding-claim.ts';

const LEASE_SECONDS = 120;
/** Counted from the sending of the request, with room left for the change itself. */
const TRUSTED_FOR_MS = 100_000;
export const REPLY_WITHIN_MS = 10_000;
/** A command takes two minutes at most, and a lease that nobody gives back lasts as long. */
const UNTIL_FREE: RetryPolicy = { delaysMs: [1000, 2000, ...Array<number>(39).fill(3000)], totalMs: 120_000 };

export interface CodingIdentity extends Pick<FolderIdentity, 'accountId' | 'projectId' | 'subject' | 'captureMode'> {
  api: Pick<ApiClient, 'editBroker'>;
}

export interface LeasedFolder {
  root: string;
  branch: string;
  baseCommit: string;
}

export interface EditIntent {
  path: string;
  intent_kind: 'whole_file';
  base_hash: string;
  proposed_hash: string;
  intent_hash: string;
  ranges: [];
}

/** Somebody else has the lease. We have none then, and nothing was begun. */
class LeaseTaken extends Error {}

/** Takes a first lease, if need be when whoever has it has given it back. */
export function onceFree(take: () => Promise<void>, signal: AbortSignal): Promise<void> {
  return withRetry(take, { policy: UNTIL_FREE, signal, isRetryable: (failure) => failure instanceof LeaseTaken });
}

/** The conversation with the broker about one operation. Each request goes out once, for the identity given with it. */
export class EditBroker {
  readonly scope: { project_id: string; session_id: string };
  /** The lease's id, once the broker has given one. */
  intentId: string | undefined;
  readonly #wish: object;
  #confirmedAskAt = Number.NEGATIVE_INFINITY;

  constructor(projectId: string, runId: string, operationId: string, { root, branch, baseCommit }: LeasedFolder) {
    this.scope = { project_id: projectId, session_id: sha256Hex(`${runId}:${operationId}`) };
    this.#wish = {
      worktree_id: sha256Hex(root),
      device_id: sha256Hex([hostname(), platform(), arch()].join('\0')),
      branch,
      head_sha: baseCommit,
      ttl_seconds: LEASE_SECONDS,
    };
  }

  /** Whether a lease was confirmed, and recently enough to change something under it. */
  get isFresh(): boolean {
    return performance.now() - this.#confirmedAskAt <= TRUSTED_FOR_MS;
  }

  /** Takes or renews the lease on one file, or fails. */
  prepareFile(identity: CodingIdentity, intent: EditIntent): Promise<void> {
    const unconfirmed = 'File ownership was not confirmed.';
    return this.#prepare(identity, 'prepare', { intents: [intent] }, unconfirmed, ({ prepared }) => {
      const [lease] = Array.isArray(prepared) && prepared.length === 1 ? prepared : [];
      return isRecord(lease) && lease.path === intent.path ? lease : undefined;
    });
  }

  /** Takes or renews the lease on the whole project, or fails. Declines one whose end can't be right. */
  prepareRepository(identity: CodingIdentity, commandHash: string): Promise<void> {
    const fields = { command_hash: commandHash, expected_intent_id: this.intentId };
    const unconfirmed = 'Project-wide command ownership was not confirmed.';
    const orOutdated = `${unconfirmed} The server may need an update.`;
    return this.#prepare(identity, 'prepare_repository', fields, orOutdated, ({ repository: lease }) => {
      if (!isRecord(lease) || lease.protocol !== 1 || lease.scope !== 'project') return;
      if (lease.acquired !== true) return lease;
      const lastsMs = typeof lease.expires_at === 'string' ? Date.parse(lease.expires_at) - serviceNow() : Number.NaN;
      if (Number.isNaN(lastsMs) || !isUuid(lease.intent_id)) return;
      if (lastsMs < 30_000 || lastsMs > 130_000) throw new ToolDeclined(`${unconfirmed} ${appFailures.wrongClock}`);
      return lease;
    });
  }

  async completeFile(identity: CodingIdentity, { path, proposed_hash }: EditIntent): Promise<boolean> {
    return (await this.#send(identity, 'complete', { path, result_hash: proposed_hash })).completed === true;
  }

  async completeRepository(identity: CodingIdentity, commandHash: string, resultHash: string): Promise<boolean> {
    const fields = { intent_id: this.intentId, command_hash: commandHash, result_hash: resultHash };
    const reply = await this.#send(identity, 'complete_repository', fields);
    return reply.protocol === 1 && reply.completed === true;
  }

  async releaseFile(identity: CodingIdentity, path: string): Promise<boolean> {
    const { released } = await this.#send(identity, 'release', { paths: [path] });
    return typeof released === 'number' && released >= 0;
  }

  async releaseRepository(identity: CodingIdentity): Promise<boolean> {
    return (await this.#send(identity, 'release', { paths: [EVERY_PATH] })).released === 1;
  }

  async #prepare(
    identity: CodingIdentity,
    action: string,
    fields: object,
    unconfirmed: string,
    leaseIn: (reply: Record<string, unknown>) => Record<string, unknown> | undefined,
  ): Promise<void> {
    const askedAt = performance.now();
    const { acquired, intent_id: id } = leaseIn(await this.#send(identity, action, { ...this.#wish, ...fields })) ?? {};
    if (acquired === false && !this.intentId) throw new LeaseTaken(unconfirmed);
    // Under another id it is a new lease: somebody else may have had the files in between.
    const isOurs = acquired === true && typeof id === 'string' && id !== '' && id === (this.intentId ?? id);
    if (!isOurs || performance.now() - askedAt > REPLY_WITHIN_MS) throw new Error(unconfirmed);
    this.intentId = id;
    this.#confirmedAskAt = askedAt;
  }

  async #send({ api, accountId }: CodingIdentity, action: string, fields: object): Promise<Record<string, unknown>> {
    const reply = await api.editBroker({ action, ...this.scope, ...fields }, { accountId });
    return fieldsOf(reply);
  }
}
