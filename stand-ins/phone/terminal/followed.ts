/** The three ways in which the phone gives the computer work, each as something to follow. */
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import type { PairedPhone } from '../paired-phone.ts';
import type { PhoneAccessClient, SentCommand } from '../phone-access-client.ts';
import type { PhoneStage, ReviewedChild, StageResult } from '../stages.ts';
import type { Followed, Question } from './follower.ts';
import { resultOf, rolesOf } from './requests.ts';

/**
 * `next` is the place from which the next look reads on, and `total` is what it is measured
 * against to tell whether text is left.
 */
type StatusPiece = Pick<RunStatus, 'state' | 'text' | 'approval' | 'error'> & { next: number; total: number };

/**
 * Reads the task's text piece by piece, with the place kept in `after` between looks. When a
 * request fails, `after` stays as it was, so the next look asks for the same piece again and no
 * text is lost. Looks must not overlap; the follower awaits each one.
 */
export function followedTask(phone: PairedPhone, project: string, runId: string): Followed {
  const ask = <Result>(action: string, input: object = {}) =>
    resultOf<Result>(phone, action, { runId, ...input }, project);
  let after = 0;
  return {
    async look() {
      const { state, text, approval, error, next, total } = await ask<StatusPiece>('status', { after });
      after = next;
      // A task can end with text still unread. With state `aborted`, `next` 40 and `total` 100 it
      // is not over yet; once a look brings `next` to 100, it is. Every state but the two named
      // here counts as an end, so a new state for a task at work has to be added.
      const isOver = state !== 'starting' && state !== 'running' && next === total;
      return {
        news: text,
        question: approval && {
          id: approval.id,
          text: askedIn(approval),
          answer: (decision) => ask('approve', { approvalId: approval.id, turnId: approval.turnId, decision }),
        },
        end: isOver ? `The task has ended: ${state}. ${error ?? ''}`.trim() : undefined,
      };
    },
    stop: () => ask('stop'),
  };
}

/**
 * Each look reads the task's events from the beginning, and `seen` counts those already told.
 * After 3 events, a look that finds 5 tells the last two. This needs a list that only grows at its
 * end.
 */
export function followedFolderTask(access: PhoneAccessClient, sent: SentCommand): Followed {
  let seen = 0;
  return {
    async look() {
      // In this order: the task's first turn is known by the time that the command has its result.
      const result = await access.result(sent);
      // Before the task exists there are no events, so it cannot count as over. The status
      // `refused` is for a task that has events but no status of its own.
      const { events = [], approval, turn_id, status = 'refused' } = (await access.task(sent)) ?? {};
      const news = events.slice(seen).map(({ text }) => text);
      seen = events.length;
      // A result comes before the events that go with it, such as the reason of a refusal.
      const isOver = result && !turn_id && events.length > 0;
      return {
        news: news.join('\n'),
        question: approval
          ? { id: approval.id, text: askedIn(approval), answer: (decision) => access.answer(sent, decision) }
          : undefined,
        end: isOver ? `The task has ended: ${status}.` : undefined,
      };
    },
    stop: () => access.stop(sent),
  };
}

/**
 * A look here does more than read: it also passes on the results of finished child stages and
 * brings up a child's request as a question. `phase` and `children` live from one look to the
 * next.
 */
export function followedStage(phone: PairedPhone, stage: PhoneStage): Followed {
  let phase = '';
  let children: ReviewedChild[] = [];

  const relayFinishedChildren = async () => {
    // A child leaves the list only after its relay has succeeded. If the relay throws, the look
    // fails and the next one tries this child again. `filter` makes a new array, so taking one out
    // does not disturb the loop.
    for (const child of children) {
      if (!(await child.stage.state()).handoff.output) continue;
      await child.relay();
      children = children.filter((other) => other !== child);
    }
  };
  const reviewOfChild = async (): Promise<Question | undefined> => {
    const child = await stage.waitingChild();
    if (!child) return undefined;
    const { id, target } = child.request;
    // The request's id serves as the question's id, by which the follower knows that it has
    // already printed it.
    return {
      id,
      text: `may a ${target.persona_id} do this? ${child.task}`,
      answer: async (decision) =>
        decision === 'deny' ? child.decline() : children.push(await child.approve(await phone.role(child.approvalId))),
    };
  };

  return {
    async look() {
      const { handoff, run } = await stage.state();
      // The output is checked before the run's status, so a stage that has delivered shows its
      // result even when its run is no longer running.
      if (handoff.output) return { news: '', end: resultText(await stage.result()) };
      if (run.status !== 'running') return { news: '', end: `The stage has ended: ${run.status}.` };
      await relayFinishedChildren();
      const question = await reviewOfChild();
      const activity = (await rolesOf(phone)).activity.find(({ handoffId }) => handoffId === stage.handoffId);
      // Only a change of phase is news. An empty phase prints nothing but is remembered, so a
      // phase that comes back after it is told again.
      const before = phase;
      phase = [activity?.phase, activity?.attentionReason, activity?.needsLocalApproval && 'answer it on the computer']
        .filter(Boolean)
        .join(', ');
      return { news: phase && phase !== before ? `(${phase.replaceAll('_', ' ')})` : '', question };
    },
    stop: () => stage.cancel(),
  };
}

/**
 * Puts the agent's text first, then a line for each check, then the verdict. The trim takes away
 * the blank line that an empty text would leave on top.
 */
function resultText({ text, execution, checks, output }: StageResult): string {
  const checkLines = (checks as { check: string; status: string }[]).map(
    ({ check, status }) => `  ${status}: ${check}`,
  );
  return [text, ...checkLines, `The stage has ended: ${execution.status}, ${output.passed ? 'passed' : 'not passed'}.`]
    .join('\n')
    .trim();
}

/** A person must see what they allow, not only its heading. */
function askedIn({ summary, detail, action }: { summary: string; detail?: unknown; action?: unknown }): string {
  return [summary, detail, action].filter(Boolean).join('\n');
}
