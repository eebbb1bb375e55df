import {
  APPROVAL_TIMEOUT_MS,
  ApprovalQueue,
  actionText,
  noLongerWaiting,
  shownWords,
  TOO_LARGE_TO_REVIEW,
} from '../approval-queue.ts';
import type { ApprovalDecision, ApprovalView, CliSessionOptions } from '../contract.ts';
import type { SessionProgress } from '../events.ts';
import { type Message, textOf } from '../lines.ts';
import { NO_FURTHER_PERMISSIONS } from '../wording.ts';
import { CODEX_TEXTS } from './texts.ts';
import type { CodexThread } from './thread.ts';

const COMMAND = 'item/commandExecution/requestApproval';
const FILE_CHANGE = 'item/fileChange/requestApproval';
const MOST_OPEN_CHANGES = 100;

const REFUSALS = new Map<string, object>([
  [COMMAND, { result: { decision: 'decline' } }],
  [FILE_CHANGE, { result: { decision: 'decline' } }],
  ['item/tool/requestUserInput', { result: { answers: {} } }],
]);

interface Request {
  id: unknown;
  turn: string | null;
  isOfSubAgent: boolean;
}

/** Answers all that Codex asks: commands and edits by the owner's decision, everything else with a no. */
export class CodexApprovals {
  readonly #isOn: boolean;
  readonly #progress: SessionProgress;
  readonly #thread: CodexThread;
  readonly #send: (message: object) => void;
  readonly #queue: ApprovalQueue<Request>;
  /** The request for an edit names only its item, which came before and has the changes. Null when they are too large. */
  readonly #fileChanges = new Map<string, string | null>();

  constructor(
    options: CliSessionOptions,
    progress: SessionProgress,
    thread: CodexThread,
    send: (message: object) => void,
  ) {
    this.#isOn = options.approvals === true;
    this.#progress = progress;
    this.#thread = thread;
    this.#send = send;
    this.#queue = new ApprovalQueue(options.approvalTimeoutMs ?? APPROVAL_TIMEOUT_MS, ({ id }) =>
      this.#answer(id, 'deny'),
    );
  }

  first(): ApprovalView | null {
    return this.#queue.first();
  }

  noteChanges(about: Message, item: Message, isCompleted: boolean): void {
    if (typeof item.id !== 'string' || !this.#isOfActiveTurn(about)) return;
    const key = `${about.threadId} ${item.id}`;
    this.#fileChanges.delete(key);
    if (isCompleted || this.#fileChanges.size >= MOST_OPEN_CHANGES) return;
    this.#fileChanges.set(key, actionText(item.changes ?? []) ?? null);
  }

  receive(id: unknown, method: string, params: Message): void {
    const view = this.#mayAsk(id, params) ? this.#viewOf(method, params) : undefined;
    if (view === 'too large') {
      this.#send({ id, result: { decision: 'decline' } });
      this.#progress.reportStatus(TOO_LARGE_TO_REVIEW);
    } else if (view) {
      this.#queue.add(view, { id, turn: this.#progress.turn, isOfSubAgent: params.threadId !== this.#thread.id });
      this.#progress.status = 'needs_attention';
      this.#progress.reportStatus('Waiting for your approval.');
    } else if (method === 'mcpServer/elicitation/request') {
      this.#send({ id, result: { action: 'cancel' } });
      this.#progress.reportStatus(CODEX_TEXTS.confirmationCancelled);
    } else {
      this.#send({ id, ...(REFUSALS.get(method) ?? { error: { code: -32601, message: NO_FURTHER_PERMISSIONS } }) });
      this.#progress.status = 'needs_attention';
      this.#progress.reportError(CODEX_TEXTS.declined);
    }
  }

  approve(approvalId: string, decision: ApprovalDecision, expectedTurnId?: string): void {
    const { id } = this.#queue.takeFirst(approvalId, () => {
      const turns = [this.#progress.turn, this.#queue.requests[0]?.turn];
      if (turns.some((turn) => turn !== expectedTurnId)) throw noLongerWaiting();
    });
    this.#answer(id, decision);
  }

  /** Codex drops the requests of a turn that ends. A sub-agent's turn goes on, and would wait for ever. */
  clear(): void {
    this.#fileChanges.clear();
    for (const { id, isOfSubAgent } of this.#queue.takeAll()) {
      if (isOfSubAgent) this.#send({ id, result: { decision: 'decline' } });
    }
  }

  #mayAsk(id: unknown, params: Message): boolean {
    const isNew = this.#queue.requests.every((request) => request.id !== id);
    return this.#isOfActiveTurn(params) && typeof params.itemId === 'string' && isNew && !this.#queue.isFull;
  }

  /** A sub-agent works for the active turn under ids of its own. */
  #isOfActiveTurn({ threadId, turnId }: Message): boolean {
    const { turn } = this.#progress;
    if (!this.#isOn || turn === null || typeof threadId !== 'string') return false;
    return threadId === this.#thread.id ? turnId === turn : this.#thread.subAgents.has(threadId);
  }

  #viewOf(method: string, params: Message): Omit<ApprovalView, 'id'> | 'too large' | undefined {
    const reason = textOf(params.reason);
    const detail = reason === undefined ? null : shownWords(reason, 2000);
    if (method === COMMAND && (params.command || params.networkApprovalContext)) {
      const action = actionText(params);
      return action ? { tool: 'Shell command', summary: 'Run the requested command', detail, action } : 'too large';
    }
    // A root would be granted for good, and the owner allows one action only.
    if (method !== FILE_CHANGE || params.grantRoot) return undefined;
    const action = this.#fileChanges.get(`${params.threadId} ${params.itemId}`);
    if (!action) return action === null ? 'too large' : undefined;
    return { tool: 'File changes', summary: 'Apply the requested file changes', detail, action };
  }

  #answer(id: unknown, decision: ApprovalDecision): void {
    const isAllowed = decision === 'allow';
    const moreWait = this.#queue.first() !== null;
    this.#send({ id, result: { decision: isAllowed ? 'accept' : 'decline' } });
    this.#progress.status = moreWait ? 'needs_attention' : 'running';
    if (moreWait) this.#progress.reportStatus('Waiting for your next approval.');
    else this.#progress.reportStatus(isAllowed ? 'Action approved once.' : 'Action declined.');
  }
}
