import { outsideRequestMemo, withRequestMemo } from '@tarrowind/shared/agent/request-memo.ts';
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import type { PolicyPublication } from '@tarrowind/shared/contracts/workflows/children/recipient-policies.ts';
import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import type {
  WorkflowChatPage,
  WorkflowChatRequest,
} from '@tarrowind/shared/contracts/workflows/roles/task-conversation.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import type { RelayMessage } from '../../devices/sealed/envelope.ts';
import type { HandoffOutcome } from '../handoff/handoff-run.ts';
import { HandoffRunner } from '../handoff/runner.ts';
import { assertNotCancelled, GRACEFUL_SHUTDOWN, unavailable } from '../refusals.ts';
import { mergeRunNotices } from '../results/run-progress.ts';
import { ActiveHandoff } from './active-handoff.ts';
import type { AssignmentHostOptions } from './host-options.ts';
import { firstToTake, nextHandoff, ownHandoffs } from './inbox.ts';
import { RoleStanding } from './role-standing.ts';
import { runnerOptions } from './wiring/runner-options.ts';

const CHILDREN_STOP_MS = 5000;

/** The executor of one role: it looks for a handoff and works on it, one poll and one handoff at a time. */
export class WorkflowAssignmentHost {
  readonly #options: AssignmentHostOptions;
  readonly #standing: RoleStanding;
  readonly #reports = new SerialQueue();
  #current: AbortController | undefined;
  #working: { active: ActiveHandoff; runner: HandoffRunner } | undefined;
  #activeHandoffId: string | undefined;
  #stopFence: Promise<void> | undefined;

  constructor(options: AssignmentHostOptions) {
    this.#options = options;
    this.#standing = new RoleStanding(options);
  }

  get registrationId(): string | undefined {
    return this.#standing.registrationId;
  }

  /** Until its last report has been noted, so that no status takes a stage that has just ended for an interrupted one. */
  get activeHandoffId(): string | undefined {
    return this.#activeHandoffId;
  }

  /** The id of the handoff at work, if it has a conversation. */
  get conversationId(): string | undefined {
    const active = this.#working?.active;
    return active?.conversation && active.entry.id;
  }

  /**
   * Undefined when there was nothing to do. `onLooked` is called once the inbox has been read: until then the poll
   * shares the caller's memo scope, and from then on it has one of its own.
   */
  async poll(onLooked?: () => void): Promise<HandoffOutcome | undefined> {
    unavailable.need(!this.#current);
    const poll = new AbortController();
    this.#current = poll;
    try {
      const entry = await withRequestMemo(() => this.#look()).finally(onLooked);
      if (!entry) return undefined;
      assertNotCancelled(poll.signal);
      this.#activeHandoffId = entry.id;
      return await outsideRequestMemo(() =>
        withRequestMemo(() => this.#work(new ActiveHandoff(entry, this.#options, this.#standing, poll))),
      );
    } finally {
      poll.abort();
      await Promise.all([this.drainStop(), this.#reports.settled()]);
      this.#current = undefined;
      this.#activeHandoffId = undefined;
    }
  }

  /** For a role that was idle at its last poll: whether there is something to poll for. Only a poll may take it. */
  async hasMail(): Promise<boolean> {
    const { watcher, approval } = this.#options;
    const own = ownHandoffs(approval, await watcher.inbox());
    return (await firstToTake(this.#options, this.#standing.onDevice, own)) !== undefined;
  }

  /** Only a quit is graceful: it parks a wait for permission, and leaves granted children running. */
  stop(graceful = false): void {
    const { active, runner } = this.#working ?? {};
    if (!graceful) {
      runner?.cancelPermissionWait();
      if (active) this.#stopGrantedChildren(active);
    }
    this.#current?.abort(graceful ? GRACEFUL_SHUTDOWN : undefined);
    active?.conversation?.close();
  }

  async drainStop(): Promise<void> {
    await this.#stopFence;
  }

  /** Registers anew first, so that what the service knows of the role's capabilities follows its receiving policies. */
  async publishPolicy(publication: PolicyPublication): Promise<void> {
    await this.#standing.allowed();
    await this.#standing.refreshRegistration();
    await this.#options.client.nativeChildPolicies(publication);
  }

  /** Fires when that handoff ends. Undefined unless it is the one at work. */
  signalFor(handoffId: string): AbortSignal | undefined {
    return this.#activeIf(handoffId)?.signal;
  }

  revokeRecipient(policyId: string): void {
    if (this.#working?.active.recipientPolicyId === policyId) this.stop();
  }

  async receivePage(message: RelayMessage): Promise<boolean> {
    return (
      (await this.#activeIf(isRecord(message.payload) && message.payload.handoffId)?.taskFiles?.receivePage(message)) ??
      false
    );
  }

  async receiveChat(message: RelayMessage): Promise<boolean> {
    return (
      (await this.#activeIf(isRecord(message.payload) && message.payload.recipientId)?.conversation?.receive(
        message,
      )) ?? false
    );
  }

  async humanChat(request: WorkflowChatRequest, source: 'local' | 'paired'): Promise<WorkflowChatPage> {
    const conversation = this.#activeIf(request.handoffId)?.conversation;
    unavailable.need(conversation);
    return conversation.human(request, source);
  }

  async #look(): Promise<ActiveHandoff['entry'] | undefined> {
    await this.#standing.allowed();
    await this.#standing.register();
    return nextHandoff(this.#options, this.#standing.onDevice);
  }

  async #work(active: ActiveHandoff): Promise<HandoffOutcome> {
    const { log } = this.#options;
    const name = `workflows: handoff ${active.entry.id.slice(0, 8)}`;
    let lastPhase: WorkflowActivity['phase'] | undefined;
    const runner = new HandoffRunner(
      runnerOptions(active, (activity) => {
        // At its first report of executing, the agent's run does not exist yet.
        this.#report({ ...activity, runId: activity.runId ?? active.entry.run_id }, activity.phase === lastPhase);
        lastPhase = activity.phase;
      }),
    );
    this.#working = { active, runner };
    try {
      const outcome = await runner.run(active.entry.id, active.signal);
      if (outcome.status !== 'waiting_capacity') log.info(`${name} ended ${outcome.status}`);
      return outcome;
    } catch (failure) {
      log.warn(`${name} ended as ${lastPhase ?? 'not begun'} (${traceForLog(failure)})`);
      throw failure;
    } finally {
      this.#working = undefined;
      active.close();
    }
  }

  #report(activity: WorkflowActivity, withRunNotices: boolean): void {
    const { service, approval, onProgress, log } = this.#options;
    const readStatus = (runId: string) => service.handlers['agent.status']({ runId, cwd: approval.cwd });
    this.#reports
      .run(async () => onProgress(withRunNotices ? await mergeRunNotices(activity, readStatus) : activity))
      .catch((failure) => log.debug(`workflows: an activity was not noted (${traceForLog(failure)})`));
  }

  #stopGrantedChildren(active: ActiveHandoff): void {
    const parent = active.grantedParent;
    active.grantedParent = undefined;
    if (!parent || parent.signal.aborted) return;
    const stopping = this.#options.client.grantedNativeChildren(active.entry.id, {
      action: 'stop_all',
      lease_id: parent.leaseId,
    });
    // If it fails, they end with their permission.
    this.#stopFence = waitAtMost(
      CHILDREN_STOP_MS,
      stopping.catch(() => {}),
    );
  }

  #activeIf(handoffId: unknown): ActiveHandoff | undefined {
    const active = this.#working?.active;
    return active?.entry.id === handoffId ? active : undefined;
  }
}
