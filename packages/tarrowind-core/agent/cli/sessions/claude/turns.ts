import type { UsageReceipt } from '@tarrowind/shared/agent/views/run-status.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import type { SessionProgress } from '../events.ts';
import { type Message, recordsOf, textOf } from '../lines.ts';
import { addReportedModel, claudeTurnUsage, emptyUsageReceipt } from '../usage.ts';
import type { ClaudePermissions } from './permissions.ts';
import { CLAUDE_TEXTS } from './texts.ts';
import { claudeToolStatus } from './tool-texts.ts';

const SIGN_IN_WORDS = /\/login|not logged in|invalid api key|oauth token|authenticat|api error: 401/i;

export const hasFailed = (result: Message) => result.subtype !== 'success' || result.is_error === true;
export const isSignInRefusal = (result: Message) =>
  hasFailed(result) && SIGN_IN_WORDS.test(textOf(result.result) ?? '');

/** Follows Claude Code's turns through its lines. It gives them no ids, and may begin one of its own. */
export class ClaudeTurns {
  /** Whether Claude Code has shown that it works on the active turn. */
  hasStarted = false;
  /** Claude Code tells a stopped turn as a failed one. */
  stopAskedFor: string | null = null;
  readonly #progress: SessionProgress;
  readonly #permissions: ClaudePermissions;
  readonly #onSignInRefused: () => void;
  readonly #stopTask: (id: unknown) => void;
  /** What works in the background, and what of it a finished turn has left. */
  #tasks: unknown[] = [];
  #keptTasks: unknown[] = [];
  readonly #models = new Set<string>();
  #usage = emptyUsageReceipt();

  constructor(
    progress: SessionProgress,
    permissions: ClaudePermissions,
    onSignInRefused: () => void,
    stopTask: (id: unknown) => void,
  ) {
    this.#progress = progress;
    this.#permissions = permissions;
    this.#onSignInRefused = onSignInRefused;
    this.#stopTask = stopTask;
  }

  usage(): UsageReceipt {
    return { ...this.#usage, reportedModels: [...this.#models] };
  }

  beginUnlessActive(): void {
    if (this.#progress.turn !== null) return;
    this.#progress.beginTurn();
    this.#usage = emptyUsageReceipt();
    this.#models.clear();
    this.hasStarted = false;
  }

  receive(line: Message): void {
    const { type, subtype } = line;
    // A sub-agent's words are for the main agent.
    if (line.parent_tool_use_id) return;
    if (type === 'assistant' || type === 'user' || (type === 'system' && subtype === 'init')) this.#noteActivity();
    if (type === 'assistant') this.#said(fieldsOf(line.message));
    if (type === 'system' && subtype === 'background_tasks_changed') {
      this.#tasks = recordsOf(line.tasks).map(({ task_id }) => task_id);
    }
    if (type === 'system' && subtype === 'api_retry') this.#progress.reportStatus(retryText(line));
    if (type === 'result') this.#end(line);
  }

  #noteActivity(): void {
    this.beginUnlessActive();
    if (this.hasStarted) return;
    this.hasStarted = true;
    this.#progress.reportStatus('Claude is working.');
  }

  #said({ model, content }: Message): void {
    addReportedModel(this.#models, model);
    const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : recordsOf(content);
    for (const block of blocks) {
      const text = block.type === 'text' ? textOf(block.text) : undefined;
      if (text?.trim()) this.#progress.reportAssistant(text);
      if (block.type === 'tool_use') this.#progress.reportStatus(claudeToolStatus(block));
    }
  }

  #end(result: Message): void {
    const progress = this.#progress;
    const wasStopped = hasFailed(result) && progress.turn !== null && this.stopAskedFor === progress.turn;
    this.#usage = claudeTurnUsage(result.usage);
    this.#permissions.endTurn(result.permission_denials, wasStopped);
    if (wasStopped) {
      progress.endTurn('interrupted');
      progress.reportStatus('Claude stopped.');
    } else if (isSignInRefusal(result)) {
      this.#onSignInRefused();
      progress.endTurn('needs_attention');
      progress.reportError(CLAUDE_TEXTS.signIn, 'sign-in');
    } else if (hasFailed(result)) {
      progress.endTurn('error');
      progress.reportError('Claude could not finish this turn.');
      for (const id of this.#tasks) if (!this.#keptTasks.includes(id)) this.#stopTask(id);
    } else {
      this.#keptTasks = this.#tasks;
      progress.endTurn('idle', 'completed');
      progress.reportStatus('Claude finished this turn.');
    }
  }
}

/** Claude Code retries for minutes, even with a refused key, and says nothing else meanwhile. */
function retryText({ error_status }: Message): string {
  return error_status === 401
    ? 'Claude’s provider refused its sign-in. Claude is retrying.'
    : 'Claude is retrying a temporary problem.';
}
