/** What reviewed and granted children share: the stage that is their parent. */
import { list, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import type { Refusal } from '@tarrowind/shared/refusal.ts';
import { throughOutage } from '../../agent/outages.ts';
import { ToolRefusal } from '../../agent/run-loop/tool.ts';
import type { DeviceCryptoContext } from '../../devices/sealed/crypto-context.ts';

const PendingIds = list(Uuid, 0, 100);

export const UNACCEPTED = { acceptance: 'parent_stage_unaccepted' } as const;

export interface ParentOptions {
  crypto: Omit<DeviceCryptoContext, 'authorize'>;
  projectId: string;
  parentRunId: string;
  parentHandoffId: string;
  leaseId: string;
  signal: AbortSignal;
  /** Fails when the role no longer stands. */
  authorize(): Promise<unknown>;
  /** How long a call bears an outage. */
  patienceMs: number;
}

/** The parent as one kind of children sees it, with the sentence in which that kind refuses. */
export class ParentStage {
  readonly crypto: DeviceCryptoContext;
  /** Begins the keys of what is stored for its children. */
  readonly prefix: string;
  readonly #options: ParentOptions;
  readonly #refusal: Refusal;
  readonly #pendingKey: string;

  constructor(options: ParentOptions, kind: 'reviewed' | 'granted', refusal: Refusal) {
    const { accountId, deviceId, epoch } = options.crypto.identity;
    this.crypto = { ...options.crypto, authorize: () => this.guard() };
    this.prefix = [accountId, deviceId, epoch, options.projectId, options.parentHandoffId].join(':');
    this.#options = options;
    this.#refusal = refusal;
    this.#pendingKey = `native-child-pending:${kind}:${this.prefix}`;
  }

  now(): number {
    return this.crypto.now();
  }

  /** `call` is the signal of the tool's call. */
  async guard(call?: AbortSignal): Promise<void> {
    const { signal, authorize } = this.#options;
    this.#refusal.need(!signal.aborted);
    await authorize();
    this.#refusal.need(!signal.aborted && !call?.aborted);
  }

  /** Fires when the stage or the call ends. */
  until(call?: AbortSignal): AbortSignal {
    return call ? AbortSignal.any([call, this.#options.signal]) : this.#options.signal;
  }

  /** For a step that is harmless to repeat. */
  retried<T>(step: () => Promise<T>, call?: AbortSignal): Promise<T> {
    return throughOutage(step, { signal: this.until(call), patienceMs: this.#options.patienceMs });
  }

  /** The same refusal, for a call that has changed nothing: the agent hears it and its run goes on. */
  refusalToAgent(): ToolRefusal {
    return new ToolRefusal(this.#refusal.error().message);
  }

  /** The requests that keep the stage from finishing. Stored, for the service may never have heard of one. */
  pendingChildRequests(add: readonly string[] = [], remove: readonly string[] = []): Promise<string[]> {
    const { persistence } = this.crypto;
    return persistence.exclusive(this.#pendingKey, async () => {
      const before = this.#refusal.read(PendingIds, (await persistence.read(this.#pendingKey)) ?? []);
      const ids = [...new Set([...before, ...add])].filter((id) => !remove.includes(id)).sort();
      if (ids.join() !== before.join()) await persistence.write(this.#pendingKey, this.#refusal.read(PendingIds, ids));
      return ids;
    });
  }

  /** Brings the pending requests up to what the service lists. */
  settlePending(requests: readonly { id: string; status: string }[]): Promise<string[]> {
    const idsOf = (some: typeof requests) => some.map(({ id }) => id);
    const ended = requests.filter(({ status }) => ['consumed', 'cancelled', 'expired_unconsumed'].includes(status));
    return this.pendingChildRequests(idsOf(requests), idsOf(ended));
  }
}
