/**
 * A command may write anywhere, so it runs under a lease on the whole project, renewed while it runs. Each step leaves
 * a receipt, and any receipt keeps the operation from being tried again.
 */

import type { CodingCommandView } from '@tarrowind/shared/agent/views/run-status.ts';
import { unlessAborted } from '@tarrowind/shared/async/unless-aborted.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { ToolDeclined } from '../../run-loop/tool.ts';
import type { AgentStore } from '../../store/agent-store.ts';
import type { ChangeResult, CodingClaim } from './coding-claim.ts';
import { type CodingIdentity, EditBroker, onceFree, REPLY_WITHIN_MS } from './edit-broker.ts';
import { type ReviewedCommand, verifyReviewedCommand } from './reviewed-command.ts';

/**
 * Counted from the end of one renewal to the start of the next, so two never overlap.
 */
const RENEW_AFTER_MS = 5000;

export interface LeaseHost {
  store: Pick<AgentStore, 'read' | 'write'>;
  runId: string;
  /** Is told each confirmed result. */
  commandResult?: ((result: CodingCommandView) => unknown) | undefined;
}

export interface CommandLeaseOrder {
  host: LeaseHost;
  command: ReviewedCommand;
  operationId: string;
  signal: AbortSignal;
  branch: string;
  base: string;
  /** Checks again all that the caller must still hold. */
  current(): Promise<CodingIdentity>;
}

/**
 * A receipt in any state refuses the operation before the caller's identity or the broker is
 * asked.
 */
export async function acquireCommandOwnership(order: CommandLeaseOrder): Promise<Required<CodingClaim>> {
  if (await order.host.store.read(receiptKey(order))) {
    throw new Error('Review the previous command receipt; it will not be replayed.');
  }
  const lease = new CommandLease(order, await order.current());
  await lease.acquire();
  return lease;
}

/**
 * The key depends on the operation alone, so the same operation with another command still meets
 * the old receipt.
 */
function receiptKey({ operationId }: CommandLeaseOrder): string {
  return `coding-command:${sha256Hex(operationId)}`;
}

class CommandLease implements CodingClaim {
  readonly processSignal: AbortSignal;
  readonly #order: CommandLeaseOrder;
  readonly #broker: EditBroker;
  readonly #commandHash: string;
  readonly #revoked = new AbortController();
  #identity: CodingIdentity;
  #isOpen = true;
  #wasAttempted = false;
  /**
   * Keeps a renewal that is still under way from setting another timer once `complete` has begun.
   */
  #isCompleting = false;
  #timer: NodeJS.Timeout | undefined;
  /**
   * Never rejects, as both outcomes are handled where it is set, so `complete` can simply await
   * it.
   */
  #renewal: Promise<void> | undefined;

  constructor(order: CommandLeaseOrder, identity: CodingIdentity) {
    const { host, operationId, command, branch, base } = order;
    this.#order = order;
    this.#identity = identity;
    const folder = { root: command.root, branch, baseCommit: base };
    this.#broker = new EditBroker(identity.projectId, host.runId, operationId, folder);
    this.#commandHash = sha256Hex(JSON.stringify(command));
    // Fires when the caller cancels or when a renewal fails, whichever is first.
    this.processSignal = AbortSignal.any([order.signal, this.#revoked.signal]);
  }

  async acquire(): Promise<void> {
    // Written before the broker is asked, so a failure anywhere later leaves a trace. It has no
    // lease id yet; the 'acquired' receipt does.
    await this.#writeReceipt('preparing');
    await onceFree(() => this.#confirmUnused(), this.processSignal);
    await this.#writeReceipt('acquired');
  }

  assertCurrent(): void {
    this.processSignal.throwIfAborted();
    if (!this.#isOpen || !this.#broker.isFresh) throw new Error('Command ownership expired.');
  }

  async beforeWrite(): Promise<void> {
    if (this.#wasAttempted) throw new Error('Command execution was already attempted.');
    // Set before the first await, so a second call cannot slip in while the first is still
    // checking.
    this.#wasAttempted = true;
    await this.#confirmUnused();
    await this.#bounded(() => verifyReviewedCommand(this.#order.command));
    // Stored before the command can start, so an interrupted run is still on record. Verifying and
    // storing take time, hence the check of the lease after them.
    await this.#writeReceipt('executing');
    this.assertCurrent();
    this.#renewLater();
  }

  async complete(result: ChangeResult): Promise<void> {
    this.#isCompleting = true;
    clearTimeout(this.#timer);
    // Clearing the timer does not stop a renewal that has already begun. If that one fails, it has
    // revoked the lease by the time this returns, and `assertCurrent` throws.
    await this.#renewal;
    this.assertCurrent();
    await this.#checkCaller();
    this.assertCurrent();

    const { operationId, host, command } = this.#order;
    const outcome = result.command;
    // An exit code other than 0 is still a finished command. A timeout or a missing exit code is
    // not, and leaves the receipt at 'executing'.
    if (result.operationId !== operationId || !outcome || outcome.timedOut || outcome.exitCode === null) {
      throw new Error('Command completion evidence is unavailable.');
    }
    const resultHash = sha256Hex(JSON.stringify(result));
    // The broker must confirm before 'completed' is stored, and the host hears of the result only
    // after that.
    if (!(await this.#bounded(() => this.#broker.completeRepository(this.#identity, this.#commandHash, resultHash)))) {
      throw new Error('Command completion is unconfirmed.');
    }
    await this.#writeReceipt('completed', result);
    const { exitCode, stdout, stderr, durationMs, truncated } = outcome;
    await host.commandResult?.({ operationId, args: command.args, exitCode, stdout, stderr, durationMs, truncated });
  }

  async release(): Promise<void> {
    // Closing first keeps a renewal that is still checking the caller from taking the lease again
    // after it was given back.
    this.dispose();
    if (!(await this.#bounded(() => this.#broker.releaseRepository(this.#identity)))) {
      throw new Error('Command release is unconfirmed.');
    }
  }

  dispose(): void {
    this.#isOpen = false;
    clearTimeout(this.#timer);
  }

  /** For before the command has begun. A lease that is declined here was granted, and would keep everybody else out. */
  async #confirmUnused(): Promise<void> {
    await this.#confirm().catch(async (failure) => {
      // `prepareRepository` declines when the broker did grant a lease but its end is implausible.
      // A failing release is ignored here so that the caller sees the decline itself.
      if (failure instanceof ToolDeclined) await this.release().catch(() => {});
      throw failure;
    });
  }

  /** Takes the lease or renews it. */
  async #confirm(): Promise<void> {
    // The caller is checked on both sides of the request, as its standing may change while the
    // reply is awaited. The last check also catches a lease that was closed in that time.
    await this.#checkCaller();
    if (!this.#isOpen) throw new Error('Command lease is closed.');
    await this.#bounded(() => this.#broker.prepareRepository(this.#identity, this.#commandHash));
    await this.#checkCaller();
    this.assertCurrent();
  }

  #renewLater(): void {
    if (!this.#isOpen || this.#isCompleting) return;
    this.#timer = setTimeout(() => {
      this.#renewal = this.#confirm().then(
        () => this.#renewLater(),
        () => {
          // A single failed renewal is enough; there is no second try. The abort reaches the
          // command through `processSignal`, and `dispose` then closes the lease.
          this.#revoked.abort(new Error('Command ownership was revoked.'));
          this.dispose();
        },
      );
    }, RENEW_AFTER_MS);
  }

  async #checkCaller(): Promise<void> {
    this.#identity = await this.#bounded(() => this.#order.current());
  }

  /** A check that hangs must stop the command just as one that fails. */
  async #bounded<Value>(work: () => Promise<Value>): Promise<Value> {
    // Does not even start the work once the signal has fired.
    this.processSignal.throwIfAborted();
    const stopped = 'Command ownership check stopped.';
    try {
      return await within(REPLY_WITHIN_MS, unlessAborted(work(), this.processSignal), stopped);
    } catch (error) {
      // After an abort the error is the same whatever the work failed with. Otherwise the work's
      // own error passes through, which `#confirmUnused` needs to recognise a decline and
      // `onceFree` to recognise a taken lease.
      throw this.processSignal.aborted ? new Error(stopped) : error;
    }
  }

  /**
   * Each state replaces the one before under the same key, so the store holds only the furthest
   * step reached.
   */
  #writeReceipt(state: 'preparing' | 'acquired' | 'executing' | 'completed', result?: ChangeResult): Promise<void> {
    const { scope, intentId } = this.#broker;
    const receipt = { state, scope, command: this.#order.command, commandHash: this.#commandHash, intentId, result };
    return this.#order.host.store.write(receiptKey(this.#order), receipt);
  }
}
