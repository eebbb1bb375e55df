/*
 * Settles Cursor's permission requests at once or puts them to the owner. `receive` picks the
 * options, `#judge` gives a verdict or leaves the request with `approvals`, and `answer` turns a
 * verdict into the reply on both routes. The judgement reads shared state, the current turn and
 * the tool calls that the updates announced, so an announcement has to be processed before the
 * request that refers to it.
 */
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { TASK_MEMORY_SERVER } from '../../task-memory/connection.ts';
import type { CliSessionOptions } from '../contract.ts';
import type { SessionProgress } from '../events.ts';
import { type Message, recordsOf, textOf, trimmedOf } from '../lines.ts';
import { OwnerApprovals, type Verdict } from '../owner-approvals.ts';
import { DECLINED } from '../wording.ts';
import type { AcpConnection } from './acp-connection.ts';
import { type CursorToolCall, cursorToolCallInfo, cursorToolKinds, cursorToolLabel } from './tool-labels.ts';
import type { CursorUpdates } from './updates.ts';

/** A request, with the ids of the two options that hold for this once. */
interface Request {
  connection: AcpConnection;
  id: unknown;
  /**
   * Undefined when the agent offered no such option; a verdict that needs it is then sent as
   * "cancelled".
   */
  allow: string | undefined;
  reject: string | undefined;
}

/** Decides who answers a permission request of Cursor's: the owner, or the session itself. */
export class CursorPermissions {
  readonly approvals: OwnerApprovals<Request>;
  readonly #options: CliSessionOptions;
  readonly #progress: SessionProgress;
  readonly #updates: CursorUpdates;

  constructor(options: CliSessionOptions, progress: SessionProgress, updates: CursorUpdates) {
    this.#options = options;
    this.#progress = progress;
    this.#updates = updates;
    this.approvals = new OwnerApprovals({ name: 'Cursor', answer }, progress, options);
  }

  receive(connection: AcpConnection, id: unknown, params: Message, isStopping: boolean): void {
    const ofKind = (wanted: string) => recordsOf(params.options).filter(({ kind }) => kind === wanted);
    // Options of kind `allow_always` are passed over, so an approval never selects a lasting one.
    const allowing = ofKind('allow_once');
    const [allow, reject] = [allowing, ofKind('reject_once')].map(([first]) => textOf(first?.optionId));
    const request = { connection, id, allow, reject };
    const verdict = isStopping ? 'stopped' : this.#judge(request, fieldsOf(params.toolCall), allowing);
    // A failed write is swallowed, because nobody awaits this reply and the rejection would go
    // unhandled.
    if (verdict) answer(request, verdict).catch(() => {});
  }

  /** Nothing when the request now waits for the owner. */
  #judge(request: Request, toolCall: Message, allowing: Message[]): Verdict | undefined {
    const { approvals, approvalSurface, cwd } = this.#options;
    if (this.#progress.turn === null) return 'deny';
    const known = this.#updates.knownCall(toolCall.toolCallId);
    const call = cursorToolCallInfo(toolCall, known);
    // Comes before the `approvals` check, so the run's own tools work even where other requests
    // are declined.
    if (request.allow && request.allow.length <= 200 && this.#isMemoryTool(call, known)) return 'allow';

    const summary = cursorToolLabel(call, cwd);
    if (!approvals) {
      // Lowers the first letter to fit mid-sentence: "Edit src/a.md" gives "needed approval to
      // edit src/a.md".
      const deed = summary.charAt(0).toLowerCase() + firstUnits(summary, 2000).slice(1);
      this.#progress.reportError(
        `Cursor needed approval to ${deed}, which this remote session cannot grant. ${DECLINED}`,
      );
      return 'deny';
    }
    // In the app's window a request without a once-only allowing option is denied, since an
    // "allow" would have no option to select.
    if (this.approvals.isFull || (approvalSurface === 'tarrowind' && !request.allow)) return 'deny';
    const view = { tool: cursorToolKinds.get(call.kind) ?? 'Tool', summary, detail: detailOf(toolCall, allowing) };
    const action = { ...call, content: toolCall.content, input: toolCall.rawInput };
    return this.approvals.add(view, action, request) ? undefined : 'deny';
  }

  /** The run's own tools check their permission themselves. Anything that could be more than such a call is asked. */
  #isMemoryTool(call: CursorToolCall, known: CursorToolCall | undefined): boolean {
    // Both the request and the earlier announcement must name this server and the same tool. An
    // unannounced call has no `known` and fails here.
    const isThatTool = (one: CursorToolCall | undefined) =>
      one?.kind === 'other' && one.mcpProvider === TASK_MEMORY_SERVER && one.mcpTool === call.mcpTool;
    const isOffered = this.#options.memoryServer?.tools.some((tool) => tool === call.mcpTool) === true;
    return isOffered && isThatTool(call) && isThatTool(known) && !call.command && !call.path && !call.url;
  }
}

function answer({ connection, id, allow, reject }: Request, verdict: Verdict): Promise<void> {
  // "stopped" has no option by design of the table, so it is always sent as "cancelled"; a denial
  // is too if the agent offered no way to reject.
  const optionId = { allow, deny: reject, expired: reject, stopped: undefined }[verdict];
  return connection.respond(id, { outcome: optionId ? { outcome: 'selected', optionId } : { outcome: 'cancelled' } });
}

/** A question comes as a request with one allowing option for each answer, and allowing picks the first. */
function detailOf({ content }: Message, allowing: Message[]): string | null {
  const told = recordsOf(content)
    .filter(({ type }) => type === 'content')
    .map((part) => trimmedOf(fieldsOf(part.content).text))
    .find(Boolean);
  // One allowing option is a plain permission and needs no note; with two or more the owner must
  // see which answer "allow" gives.
  const choice = allowing.length > 1 && (trimmedOf(allowing[0]?.name) ?? textOf(allowing[0]?.optionId));
  return [choice && `Allowing answers “${choice}”.`, told].filter(Boolean).join(' ') || null;
}
