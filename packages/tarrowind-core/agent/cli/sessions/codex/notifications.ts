/*
 * Sorts the notifications of Codex's app server and carries them into the session's shared state.
 * They enter through `receive`, which decides by thread id whether one concerns the main thread
 * and by method what is done with it. Progress, thread and approvals are the objects that the
 * session itself holds, so what is set here also steers its sending, interrupting and closing.
 */
import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import type { SessionProgress } from '../events.ts';
import { type Message, recordsOf, textOf } from '../lines.ts';
import { addReportedModel } from '../usage.ts';
import type { CodexApprovals } from './approvals.ts';
import { CODEX_TEXTS } from './texts.ts';
import { type CodexThread, RecentIds } from './thread.ts';

/**
 * The info is either the plain word or an object with details under some key: `{ anyKey: {
 * httpStatusCode: 401 } }` counts as well, whatever the key is called.
 */
export function isCodexAuthError(error: unknown): boolean {
  const info = fieldsOf(error).codexErrorInfo;
  return info === 'unauthorized' || Object.values(fieldsOf(info)).some((one) => fieldsOf(one).httpStatusCode === 401);
}

/** Turns what Codex tells of its work into the session's state and events. */
export class CodexNotifications {
  readonly #progress: SessionProgress;
  readonly #thread: CodexThread;
  readonly #approvals: CodexApprovals;
  readonly #completedItems = new RecentIds(1000);

  constructor(progress: SessionProgress, thread: CodexThread, approvals: CodexApprovals) {
    this.#progress = progress;
    this.#thread = thread;
    this.#approvals = approvals;
  }

  receive(method: string, params: Message): void {
    const { threadId, turnId } = params;
    // A message that names no thread counts as the main thread's.
    const isOwn = !threadId || threadId === this.#thread.id;
    if (method === 'item/started' || method === 'item/completed') {
      if (isOwn || this.#thread.subAgents.has(threadId)) this.#item(params, method === 'item/completed', isOwn);
    }
    // A sub-agent's turns end with the same method as the main one's. Without this stop, its end
    // would end the session's turn.
    if (!isOwn) return;
    if (method === 'turn/started') this.#turnStarted(fieldsOf(params.turn));
    if (method === 'turn/completed') this.#turnCompleted(fieldsOf(params.turn));
    if (method === 'error') this.#problem(params);
    // Reroutes and token counts must name the thread and the current turn, so that a late one from
    // an earlier turn does not count for this one. The check for null keeps a null `turnId` from
    // matching when no turn runs.
    if (!threadId || this.#progress.turn === null || turnId !== this.#progress.turn) return;
    if (method === 'model/rerouted') addReportedModel(this.#thread.models, params.toModel);
    if (method === 'thread/tokenUsage/updated') {
      const { total, last } = fieldsOf(params.tokenUsage);
      this.#thread.usageTracker.update(total, last);
    }
  }

  #turnStarted({ id }: Message): void {
    this.#progress.turn = textOf(id) ?? null;
    this.#progress.status = 'running';
    // The session's `interrupt` waits for this value before it asks Codex to stop the turn.
    this.#thread.startedTurn = this.#progress.turn;
    this.#progress.reportStatus('Codex is working.');
  }

  #turnCompleted({ id, status, error }: Message): void {
    const progress = this.#progress;
    // While no turn is known, the end of any turn of this thread is taken: it can arrive before
    // `send` has read the reply to `turn/start`.
    if (progress.turn !== null && id !== progress.turn) return;
    this.#approvals.clear();
    // `send` looks here so as not to set a turn running again that is already over.
    this.#thread.completedTurns.add(id);
    if (status === 'failed') {
      progress.endTurn('error');
      if (isCodexAuthError(error)) progress.reportError(CODEX_TEXTS.signIn, 'sign-in');
      else progress.reportError('Codex could not finish this turn.');
    } else if (status === 'interrupted') {
      progress.endTurn('interrupted');
      progress.reportStatus('Codex stopped.');
    } else {
      progress.endTurn('idle', status === 'completed' ? 'completed' : 'unknown');
      progress.reportStatus('Codex finished this turn.');
    }
  }

  #problem({ willRetry, error }: Message): void {
    if (willRetry === true) this.#progress.reportStatus('Codex is retrying a temporary problem.');
    else if (isCodexAuthError(error)) this.#progress.reportError(CODEX_TEXTS.signIn, 'sign-in');
    else
      this.#progress.reportError('Codex reported a problem while working. It may retry; check the next task update.');
  }

  /** Of a sub-agent's items only its edits are told, and none of its words: the answer is the main agent's. */
  #item(params: Message, isCompleted: boolean, isOwn: boolean): void {
    const item = fieldsOf(params.item);
    // Noted before the return for foreign items below, so a sub-agent's own sub-agents become
    // known too, and `receive` lets their items through from then on.
    if (item.type === 'subAgentActivity') this.#thread.subAgents.add(item.agentThreadId);
    // So gpt-5.5 and gpt-5.6-luna tell of theirs.
    for (const id of textsOf(item.receiverThreadIds)) this.#thread.subAgents.add(id);
    if (item.type === 'fileChange') this.#approvals.noteChanges(params, item, isCompleted);
    else if (!isOwn) return;
    if (isCompleted) {
      // Only completions are checked for repeats. The id is noted for an item's end, not its
      // start, or the end would be taken for a repeat.
      if (this.#completedItems.has(item.id)) return;
      this.#completedItems.add(item.id);
    }
    if (isCompleted && item.type === 'agentMessage' && typeof item.text === 'string') {
      this.#progress.reportAssistant(item.text, { turn: textOf(params.turnId) ?? this.#progress.turn ?? '' });
    }
    const status = itemStatus(item, isCompleted);
    if (status) this.#progress.reportStatus(status);
  }
}

function itemStatus(item: Message, isCompleted: boolean): string | undefined {
  switch (item.type) {
    case 'commandExecution': {
      const command = firstUnits(textOf(item.command) ?? 'Command', 1200);
      if (!isCompleted) return `Running: ${command}`;
      // The end of the output is kept: of 7000 units the first 1000 go. The cut can split a
      // surrogate pair, and `toWellFormed` replaces the half that is left.
      const output = textOf(item.aggregatedOutput)?.slice(-6000).toWellFormed() ?? '';
      // An exit code of 0 is a number and is shown as such; the status stands in only where there
      // is no code.
      const exit = typeof item.exitCode === 'number' ? item.exitCode : (textOf(item.status) ?? 'finished');
      return `${command}\n${output}\nExit: ${exit}`;
    }
    case 'fileChange': {
      const paths = recordsOf(item.changes).flatMap(({ path }) => textOf(path) ?? []);
      return `${isCompleted ? 'Updated' : 'Editing'} files${paths.length > 0 ? `: ${paths.join(', ')}` : ''}`;
    }
    case 'mcpToolCall':
    case 'webSearch':
      return `${isCompleted ? 'Finished' : 'Using'} ${textOf(item.tool) ?? item.type}`;
    default:
      return undefined;
  }
}
