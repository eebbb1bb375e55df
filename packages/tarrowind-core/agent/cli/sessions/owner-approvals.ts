import { inReadingOrder } from '../../reading-order.ts';
import { APPROVAL_TIMEOUT_MS, ApprovalQueue, actionText, shownWords, TOO_LARGE_TO_REVIEW } from './approval-queue.ts';
import type { ApprovalDecision, ApprovalView, CliSessionOptions } from './contract.ts';
import type { SessionProgress } from './events.ts';
import { checkExpectedTurn } from './turn-rules.ts';

const MOST_SUMMARY_CHARS = 2000;

export type Verdict = ApprovalDecision | 'expired' | 'stopped';

export interface AskingAgent<Request> {
  name: 'Claude' | 'Cursor';
  answer(request: Request, verdict: Verdict): Promise<void>;
}

/** How Claude Code and Cursor put requests to the owner, and what they report of the answers. */
export class OwnerApprovals<Request> {
  readonly #agent: AskingAgent<Request>;
  readonly #progress: SessionProgress;
  readonly #queue: ApprovalQueue<Request>;
  readonly #inWindow: boolean;
  readonly #texts: Record<Exclude<Verdict, 'stopped'>, string>;

  constructor(agent: AskingAgent<Request>, progress: SessionProgress, options: CliSessionOptions) {
    const { approvalTimeoutMs = APPROVAL_TIMEOUT_MS, approvalSurface } = options;
    this.#agent = agent;
    this.#progress = progress;
    this.#inWindow = approvalSurface === 'tarrowind';
    this.#texts = answerTexts(agent.name, this.#inWindow, approvalTimeoutMs);
    this.#queue = new ApprovalQueue(approvalTimeoutMs, (request, wasFirst) => {
      this.#answerUnheard(request, 'expired');
      if (wasFirst) this.#moveOn(this.#texts.expired);
    });
  }

  get isFull(): boolean {
    return this.#queue.isFull;
  }

  first(): ApprovalView | null {
    return this.#queue.first();
  }

  /**
   * The app's window shows the whole action, a phone only the summary. False when that would be cut: nobody may allow
   * what they were not shown.
   */
  add({ tool, summary, detail }: Omit<ApprovalView, 'id' | 'action'>, proposed: unknown, request: Request): boolean {
    const isFirst = !this.#queue.first();
    const action = this.#inWindow ? actionText(proposed) : undefined;
    if (this.#inWindow ? !action : inReadingOrder(summary).length > MOST_SUMMARY_CHARS) {
      this.#progress.reportStatus(TOO_LARGE_TO_REVIEW);
      return false;
    }
    this.#queue.add(
      {
        tool,
        summary: shownWords(summary, MOST_SUMMARY_CHARS),
        detail: detail && shownWords(detail, 500),
        ...(action && { action }),
      },
      request,
    );
    if (isFirst) this.#announce();
    return true;
  }

  async approve(id: string, decision: ApprovalDecision, expectedTurnId?: string): Promise<void> {
    const request = this.#queue.takeFirst(id, () => checkExpectedTurn(this.#progress, expectedTurnId, 'answer'));
    const verdict = decision === 'allow' ? 'allow' : 'deny';
    const written = this.#agent.answer(request, verdict);
    this.#moveOn(this.#texts[verdict]);
    await written;
  }

  /** The owner stops the turn, and the agent waits for an answer to each request before it does. */
  answerAllStopped(): void {
    for (const request of this.#queue.takeAll()) this.#answerUnheard(request, 'stopped');
    if (this.#progress.status === 'needs_attention' && this.#progress.turn) this.#progress.status = 'running';
  }

  /** The turn is over, and the agent has dropped its requests. */
  clear(): void {
    this.#queue.takeAll();
  }

  /** When such an answer cannot be written, the process is going, and its end is reported. */
  #answerUnheard(request: Request, verdict: Verdict): void {
    this.#agent.answer(request, verdict).catch(() => {});
  }

  #moveOn(text: string): void {
    if (!this.#queue.first() && this.#progress.turn) this.#progress.status = 'running';
    this.#progress.reportStatus(text);
    this.#announce();
  }

  #announce(): void {
    const next = this.#queue.first();
    if (!next) return;
    this.#progress.status = 'needs_attention';
    this.#progress.reportStatus(`Waiting for your approval. ${next.summary}`);
  }
}

function answerTexts(agent: 'Claude' | 'Cursor', inWindow: boolean, timeoutMs: number) {
  const place = inWindow ? 'Tarrowind' : 'your phone';
  const minutes = Math.round(timeoutMs / 60_000);
  const inTime = minutes < 1 ? '' : ` in ${minutes} ${minutes === 1 ? 'minute' : 'minutes'}`;
  const expired = `No answer from ${place}${inTime}, so ${agent} was told no.`;
  return agent === 'Cursor' && inWindow
    ? { allow: 'Action approved once.', deny: 'Action declined.', expired }
    : { allow: `Allowed from ${place}.`, deny: `Denied from ${place}.`, expired };
}
