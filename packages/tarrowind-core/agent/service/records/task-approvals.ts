/*
 * Carries a question from a running task to its user and the answer back. A model's coding action
 * waits on a promise kept in the run's attempt, while a coding CLI's request stays in its session.
 * Both are shown through waitingApproval, and answerApproval consults that same view before it
 * passes a decision on, so only what is currently shown can be answered.
 */
import { randomUUID } from 'node:crypto';
import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import type { WaitingApproval } from '@tarrowind/shared/agent/views/run-status.ts';
import type { LiveAuthority } from '../access/live-authority.ts';
import { agentTable, anyFolder } from '../requests/table.ts';
import { isStopped, type NativeRun } from '../run/run.ts';
import type { RunRecords } from './run-records.ts';

const Answer = agentTable.answerApproval.takes.extend(anyFolder);

/** The questions that a running task asks its user: a model's coding actions, and a coding CLI's own requests. */
export class TaskApprovals {
  readonly #records: RunRecords;
  readonly #authority: LiveAuthority;

  constructor(records: RunRecords, authority: LiveAuthority) {
    this.#records = records;
    this.#authority = authority;
  }

  /** Waits for the user. A stop of the run, or its end, is a "no". */
  async approveCoding(
    run: NativeRun,
    action: { operationId: string; summary: string; detail: string },
  ): Promise<boolean> {
    const { attempt } = run;
    const { signal } = attempt.controller;
    await this.#authority.current(run);
    // A stop during the check above would be missed by a listener added later, so it is looked for
    // here.
    signal.throwIfAborted();
    // Nothing is awaited between this test and the assignment below, so two calls cannot both get
    // past it.
    if (attempt.approval) throw new Error('Another action is waiting.');

    const { promise, resolve } = Promise.withResolvers<boolean>();
    const deny = () => approval.answer(false);
    const approval = {
      view: {
        id: randomUUID(),
        turnId: action.operationId,
        tool: 'coding_action',
        summary: action.summary,
        detail: null,
        action: action.detail,
      },
      answer(allowed: boolean) {
        // Clears only its own question, never a later one that has taken the place.
        if (attempt.approval === approval) attempt.approval = undefined;
        signal.removeEventListener('abort', deny);
        resolve(allowed);
      },
    };
    attempt.approval = approval;
    signal.addEventListener('abort', deny);
    return promise;
  }

  async answerApproval(request: unknown): Promise<{ accepted: true }> {
    const { cwd, runId, approvalId, turnId, decision } = parseOrRefuse(Answer, request, 'Invalid task approval');
    const run = await this.#records.authorizedRun(runId, cwd);
    // Answers for one run take turns: a second "allow" for the same coding action finds it already
    // cleared and is refused.
    return run.store.exclusive(`cli-approval:${runId}`, async () => {
      await this.#authority.check(run);
      const waiting = waitingApproval(run);
      // The question may have changed since the user saw it, so both its id and its turn must
      // still match.
      if (waiting?.id !== approvalId || waiting.turnId !== turnId)
        throw new Error('This approval is no longer waiting. Refresh the task.');
      const { approval, cliSession } = run.attempt;
      // The same precedence as in waitingApproval: a model's question comes before the CLI's.
      if (approval) approval.answer(decision === 'allow');
      else await cliSession?.approve(approvalId, decision, turnId);
      return { accepted: true };
    });
  }
}

/** What a run asks its user now. A request whose action cannot be shown cannot be answered either. */
export function waitingApproval(run: NativeRun): WaitingApproval | undefined {
  const { approval, cliSession } = run.attempt;
  if (isStopped(run) || run.snapshot.state !== 'running') return undefined;
  if (approval) return { ...approval.view };
  const asked = cliSession?.pendingApproval();
  const turnId = cliSession?.snapshot().turn_id;
  // A CLI request without an action or a turn id is not shown, and answerApproval then refuses it
  // too.
  return asked?.action && turnId ? { ...asked, action: asked.action, turnId } : undefined;
}
