import { fieldsOf } from '@tarrowind/shared/json.ts';
import { TOO_LARGE_TO_REVIEW } from '../approval-queue.ts';
import type { CliSessionOptions } from '../contract.ts';
import type { SessionProgress } from '../events.ts';
import { type Message, recordsOf, textOf, trimmedOf } from '../lines.ts';
import { OwnerApprovals, type Verdict } from '../owner-approvals.ts';
import { DECLINED, NO_FURTHER_PERMISSIONS, UNSUPPORTED_REQUEST } from '../wording.ts';
import { claudeToolName, claudeToolSummary } from './tool-texts.ts';

interface Request {
  id: string;
  toolUseId: string | undefined;
  input: Message;
}

/** Answers Claude Code's control requests: a tool's use by the owner's decision, everything else with a no. */
export class ClaudePermissions {
  readonly approvals: OwnerApprovals<Request>;
  readonly #options: CliSessionOptions;
  readonly #progress: SessionProgress;
  readonly #write: (line: object) => Promise<void>;
  /** The turn's result lists these as refused, too, though they are no fault of the turn. */
  readonly #denied = new Set<unknown>();

  constructor(options: CliSessionOptions, progress: SessionProgress, write: (line: object) => Promise<void>) {
    this.#options = options;
    this.#progress = progress;
    this.#write = write;
    const answer = (request: Request, verdict: Verdict) => this.#answer(request, verdict);
    this.approvals = new OwnerApprovals({ name: 'Claude', answer }, progress, options);
  }

  receive(line: Message, isReady: boolean): void {
    // When an answer cannot be written, the process is going, and its end is reported.
    this.#receive(textOf(line.request_id), fieldsOf(line.request), isReady).catch(() => {});
  }

  /** Tells what Claude Code was refused without the owner being asked. It has gone on without, so this is no error. */
  endTurn(denials: unknown, wasStopped: boolean): void {
    const refused = recordsOf(denials).filter(({ tool_use_id }) => !this.#denied.has(tool_use_id));
    this.#denied.clear();
    this.approvals.clear();
    if (refused.length === 0 || wasStopped) return;
    const names = new Set(refused.flatMap(({ tool_name }) => (textOf(tool_name) ? claudeToolName(tool_name) : [])));
    const tools = names.size > 0 ? ` for ${[...names].slice(0, 5).join(', ')}` : '';
    this.#progress.reportStatus(`Claude needed approval${tools}, which this remote session cannot grant. ${DECLINED}`);
  }

  get #inWindow(): boolean {
    return this.#options.approvalSurface === 'tarrowind';
  }

  async #receive(id: string | undefined, request: Message, isReady: boolean): Promise<void> {
    if (request.subtype !== 'can_use_tool') {
      if (id !== undefined) await this.#respond({ subtype: 'error', request_id: id, error: UNSUPPORTED_REQUEST });
    } else if (id !== undefined && this.#options.approvals && isReady) {
      const asked = { id, toolUseId: textOf(request.tool_use_id), input: fieldsOf(request.input) };
      const refusal = this.#askOwner(claudeToolName(request.tool_name), asked);
      if (refusal) await this.#deny(asked, refusal);
    } else {
      this.#progress.status = 'needs_attention';
      this.#progress.reportError(`Claude needs a permission that this remote session cannot approve. ${DECLINED}`);
      if (id !== undefined) await this.#deny({ id, toolUseId: undefined }, NO_FURTHER_PERMISSIONS);
    }
  }

  /** Gives what to tell Claude when the owner cannot be asked this. */
  #askOwner(tool: string, request: Request): string | undefined {
    const { input } = request;
    if (tool === 'AskUserQuestion') {
      const where = this.#inWindow ? 'in Tarrowind' : 'on their phone';
      return `Ask this in your reply instead. The owner reads it ${where} and answers there.`;
    }
    if (this.approvals.isFull) return 'Too many requests are already waiting for the owner. Try again later.';
    const summary = claudeToolSummary(tool, input, this.#options.cwd);
    const view = { tool, summary, detail: trimmedOf(input.description) ?? null };
    return this.approvals.add(view, input, request) ? undefined : TOO_LARGE_TO_REVIEW;
  }

  #answer(request: Request, verdict: Verdict): Promise<void> {
    if (verdict === 'allow') {
      const response = { behavior: 'allow', updatedInput: request.input };
      return this.#respond({ subtype: 'success', request_id: request.id, response });
    }
    const reasons = {
      deny: this.#inWindow ? 'The owner declined this in Tarrowind.' : 'The owner denied this from their phone.',
      expired: 'The owner did not answer in time, so this was not allowed.',
      stopped: 'The owner stopped this task.',
    };
    return this.#deny(request, reasons[verdict]);
  }

  #deny({ id, toolUseId }: Omit<Request, 'input'>, message: string): Promise<void> {
    if (toolUseId !== undefined) this.#denied.add(toolUseId);
    return this.#respond({ subtype: 'success', request_id: id, response: { behavior: 'deny', message } });
  }

  #respond(response: object): Promise<void> {
    return this.#write({ type: 'control_response', response });
  }
}
