import type { InboxHandoff } from '@tarrowind/shared/contracts/workflows/executor/executor-api.ts';
import { throughOutage } from '../../agent/outages.ts';
import { abortWith } from '../../agent/service/run/run.ts';
import type { SlotToken } from '../../agent/service/tasks/slots.ts';
import type { FlowChatChannel } from '../chats/flow/channel.ts';
import { assertNotCancelled, unavailable } from '../refusals.ts';
import type { StepAssignment } from '../results/execution.ts';
import type { TaskFileTools } from '../task-files/tools.ts';
import type { AssignmentHostOptions } from './host-options.ts';
import type { RoleStanding } from './role-standing.ts';

/** The one handoff that a role works on, with all that lives only as long as its run. */
export class ActiveHandoff {
  readonly entry: Pick<InboxHandoff, 'id' | 'run_id'>;
  readonly host: AssignmentHostOptions;
  readonly standing: RoleStanding;
  /** Granted children whose permission ended before their result was accepted. */
  readonly expiredChildren = new Set<string>();
  slotToken: SlotToken | undefined;
  conversation: FlowChatChannel | undefined;
  taskFiles: TaskFileTools | undefined;
  /** When it is a granted child. */
  recipientPolicyId: string | undefined;
  /** When it may have granted children, which a stop must stop too. */
  grantedParent: { leaseId: string; signal: AbortSignal } | undefined;
  readonly #poll: AbortController;
  readonly #cleanUps: (() => void)[] = [];

  constructor(
    entry: ActiveHandoff['entry'],
    host: AssignmentHostOptions,
    standing: RoleStanding,
    poll: AbortController,
  ) {
    this.entry = entry;
    this.host = host;
    this.standing = standing;
    this.#poll = poll;
  }

  /** Fires at a stop, and when the poll is over. */
  get signal(): AbortSignal {
    return this.#poll.signal;
  }

  get slot(): SlotToken {
    unavailable.need(this.slotToken);
    return this.slotToken;
  }

  /** Fails when the role no longer stands, or was stopped. An outage is waited out: hours of work may hang on it. */
  async recheck(): Promise<void> {
    assertNotCancelled(this.signal);
    await this.retried(() => this.standing.allowed());
    assertNotCancelled(this.signal);
  }

  /** For a call that is harmless to repeat. */
  retried<T>(call: () => Promise<T>): Promise<T> {
    return throughOutage(call, { signal: this.signal });
  }

  /** Shows in the stage's run what a guard of its tools found. Going round in circles also stops the run. */
  noteGuard({ clientRequestId }: StepAssignment, notice: { kind: string; limit?: string; count?: number }): void {
    if (this.slotToken) this.host.service.slots.noteWorkflowGuard(this.slotToken, clientRequestId, notice);
  }

  /** The handoff ends when this signal fires. Gives the function that undoes this. */
  endWith(signal: AbortSignal): () => void {
    const unlink = abortWith(signal, this.#poll);
    this.#cleanUps.push(unlink);
    return unlink;
  }

  close(): void {
    this.conversation?.close();
    for (const cleanUp of this.#cleanUps) cleanUp();
  }
}
