/** A final answer counts only when no tool has work left that the run started. */
import { within } from '@tarrowind/shared/async/within.ts';
import { operationDigest } from '../../records/digests.ts';
import { CompletionRecord, PendingList } from '../../records/journal-records.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';
import { ENDINGS, orEnd } from '../endings.ts';
import { LONGEST_STEP_MS } from '../options.ts';
import type { Running, Turn } from './running.ts';
import { untilCancelled } from './until-cancelled.ts';

/**
 * Marks a pending item as a stage. `notice` chooses its wording by this prefix and cuts it off for
 * display, so "stage:build" is shown as "build".
 */
const STAGE = 'stage:';

/** Whether the run may finish with this answer. If not, the model is told what is left. */
export async function checkCompletion(run: Running, turn: Turn): Promise<boolean> {
  // `pendingWork` throws when a tool fails, time runs out or the saved record does not fit, and
  // `completionUnchecked` is the ending for that. A check that failed never counts as an empty
  // list.
  const pending = await orEnd(run.signal, ENDINGS.completionUnchecked, () => pendingWork(run, turn));
  if (pending.length === 0) return true;
  // Trimmed first, so that a reply of nothing but whitespace counts as empty and takes the silent
  // branch below.
  const text = turn.reply.text.trimEnd();
  // Mistral refuses the notice right after a tool's result. Claude and Responses refuse a reply of mere reasoning.
  if (text) run.conversation.addReply({ ...turn.reply, text });
  else if (run.settings.model.protocol === 'openai-chat') run.conversation.addSilentReply(turn.reply);
  run.conversation.add({ role: 'user', content: notice(pending) });
  // `takeTurn` has already stored this answer as the text of the run. It was not accepted, so it
  // must not stay there.
  run.progress.text = '';
  return false;
}

/**
 * The list is journalled like a tool operation. A resumed run then gets the saved list instead of
 * asking again, so it takes the same branch and adds the same notice, which later invocation
 * digests depend on.
 */
async function pendingWork({ options, settings, signal }: Running, { sequence, reply }: Turn): Promise<string[]> {
  const tools = options.tools.filter((tool) => tool.pendingWork);
  if (tools.length === 0) return [];
  // Covers the reply and the names of the tools asked. If a resumed run offers another set of
  // tools with `pendingWork`, the saved record no longer matches and the check throws.
  const digest = operationDigest({ invocation: reply.digest, completion: tools.map(({ name }) => name) });
  const operation: JournalOperation = { id: `${settings.runId}:completion:${sequence}`, kind: 'tool', digest };
  const wait = <T>(limitMs: number, step: () => Promise<T>) => within(limitMs, untilCancelled(signal, step));

  const known = await wait(settings.journalTimeoutMs, () => options.journal.prepare(operation));
  if (known.state === 'completed') {
    const saved = CompletionRecord.parse(known.result);
    if (saved.digest !== digest) throw new Error('The saved completion check is of another turn');
    return saved.pending;
  }
  // The check was begun before but has no saved result. It is not asked a second time.
  if (known.state !== 'new') throw new Error('An earlier completion check is unconfirmed');

  // The tools are asked at the same time under one limit, and a single rejection fails the whole
  // check.
  const answers = await wait(LONGEST_STEP_MS, () =>
    Promise.all(tools.map(async (tool) => PendingList.parse(await tool.pendingWork?.()))),
  );
  // Duplicates go and the order is fixed: ["b", "a"] and ["a"] become ["a", "b"]. The merged list
  // is parsed again because the parses above each saw one tool's items only.
  const pending = PendingList.parse([...new Set(answers.flat())].sort());
  const record: CompletionRecord = { version: 1, kind: 'tool', check: 'completion', digest, pending };
  // Not wrapped in `untilCancelled`, so a cancellation does not cut the write short.
  await within(settings.journalTimeoutMs, options.journal.complete(operation, record));
  return pending;
}

function notice(pending: readonly string[]): string {
  // One item of another kind is enough for the general wording, which then shows stage items with
  // their prefix. An empty list would pass this test too, but the caller has returned by then.
  if (pending.every((item) => item.startsWith(STAGE))) {
    const stages = pending.map((item) => item.slice(STAGE.length)).join(', ');
    return `Host completion check: ordered delivery requires completing the next approved stage before finishing (${stages}). Use delegate_native_task with action "request" for the eligible stage policy and consume its result. A provider final answer cannot substitute for a child result.`;
  }
  return `Host completion check: resolve these original requests before finishing: ${pending.join(', ')}. Use the available observation tools with their exact original IDs. Do not create replacement requests or invent results. Existing permissions and all run limits still apply.`;
}
