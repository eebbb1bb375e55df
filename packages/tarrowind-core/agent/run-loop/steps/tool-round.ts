/*
 * Answers each tool call of a model's reply with one tool message in the conversation, unless the
 * run ends first. The calls of a reply are checked together: one invalid call turns the whole
 * reply down with notices, and otherwise they run one after another. For each of those the order
 * is permission, journal entry, execution, saved result. Operations are matched by id and digest,
 * so a resumed run takes over saved content instead of running the tool again. The streaks that
 * end a stuck run live in the instance, and a new instance starts them from zero.
 */
import { within } from '@tarrowind/shared/async/within.ts';
import { parseJson } from '@tarrowind/shared/json.ts';
import { operationDigest } from '../../records/digests.ts';
import { notExecutedNotice, ToolRecord, toolOutputText } from '../../records/journal-records.ts';
import type { JournalOperation } from '../../store/operation-journal.ts';
import { ENDINGS, keptCallingWrongly, keptRepeating, notPermitted, orEnd, RunEnded } from '../endings.ts';
import { ToolDeclined, ToolRefusal } from '../tool.ts';
import type { Running, Turn } from './running.ts';
import { type CheckedCall, checkCalls, problemText } from './tool-calls.ts';
import { untilCancelled } from './until-cancelled.ts';

/** How often in a row a model may call one tool wrongly, or go through the very same round. */
const PATIENCE = 4;
const SPOILT_BY_ANOTHER =
  'Another tool call in the same reply had invalid arguments, so no tool in that reply was executed.';

/** Answers the tool calls of a run's replies, and ends a run whose model gets nowhere. */
export class ToolRounds {
  readonly #run: Running;
  readonly #invalidInARow = new Map<string, number>();
  #lastRound: { digest: string; count: number } | undefined;

  constructor(run: Running) {
    this.#run = run;
  }

  async answer(turn: Turn): Promise<void> {
    const calls = checkCalls(turn.reply.calls, this.#run.options.tools);
    // Holds tool names, so two bad calls of one tool in the same reply raise its streak and the
    // progress count by one, not two.
    const invalid = new Set(calls.filter(({ problem }) => problem).map(({ tool }) => tool.name));
    if (invalid.size > 0) await this.#turnDown(turn, calls, invalid);
    else await this.#carryOut(turn, calls);
  }

  /** One invalid call keeps all calls of its reply from running. The model is told why, call by call. */
  async #turnDown(turn: Turn, calls: CheckedCall[], invalid: Set<string>): Promise<void> {
    const { options, signal, conversation, progress } = this.#run;
    progress.invalidToolCalls += invalid.size;
    for (const name of invalid) {
      const count = (this.#invalidInARow.get(name) ?? 0) + 1;
      // Thrown before the reply or a notice reaches the conversation or the journal. Counts 1 to 3
      // are kept, and the fourth ends the run.
      if (count >= PATIENCE) throw new RunEnded(keptCallingWrongly(name, count));
      this.#invalidInARow.set(name, count);
    }

    conversation.addReply(turn.reply);
    for (const [index, { call, problem }] of calls.entries()) {
      const content = problem
        ? notExecutedNotice('invalid_tool_call', call.name, problem)
        : notExecutedNotice('not_executed', call.name, SPOILT_BY_ANOTHER);
      const operation = this.#operation(turn, index, { call, notExecuted: content });
      const known = await orEnd(signal, ENDINGS.noticeUnsaved, () =>
        untilCancelled(signal, () => options.journal.prepare(operation)),
      );
      // On resumption the saved notice must equal the one built now, or the rebuilt conversation
      // would differ from the recorded one.
      if (known.state === 'new') await orEnd(signal, ENDINGS.noticeUnsaved, () => this.#record(operation, content));
      else if (known.state !== 'completed') throw new RunEnded(ENDINGS.toolPending);
      else if (savedContent(known.result, operation) !== content) throw new RunEnded(ENDINGS.toolMismatch);
      conversation.add({ role: 'tool', content, callId: call.id });
    }
  }

  async #carryOut(turn: Turn, calls: CheckedCall[]): Promise<void> {
    const { conversation, settings } = this.#run;
    const observations: unknown[] = [];
    let comparable = true;
    conversation.addReply(turn.reply);
    for (const [index, checked] of calls.entries()) {
      const { call, tool, data } = checked;
      const schema = settings.tools.find(({ name }) => name === call.name)?.inputSchema;
      // Clears the streak of the called tool alone. Bad calls of another tool go on adding up
      // across this round.
      this.#invalidInARow.delete(call.name);
      // Comes before the journal entry, so a denied call leaves no pending operation behind. A
      // resumed run asks again, even for a call whose result is saved.
      await this.#askPermission(checked);
      const content = await this.#resultOf(checked, this.#operation(turn, index, { call, data, schema }));
      conversation.add({ role: 'tool', content, callId: call.id });

      const result = parseJson(content);
      if (result === undefined) comparable = false;
      else if (tool.isPendingObservation?.(structuredClone(data), structuredClone(result)) !== true) {
        // The result is compared too, so the same call with a changed answer makes a different
        // round. A round that only observed pending work adds nothing here and leaves the streak
        // as it was.
        observations.push({ name: call.name, schema, input: data, result });
      }
    }
    // Results that were cut short may differ in what was cut.
    if (!comparable) this.#lastRound = undefined;
    else if (observations.length > 0) this.#noteRound(operationDigest(observations));
  }

  async #askPermission({ tool, data }: CheckedCall): Promise<void> {
    const { options, signal } = this.#run;
    const denied = notPermitted(tool.name);
    const granted = await orEnd(signal, denied, () =>
      untilCancelled(signal, () => options.permission(tool, structuredClone(data))),
    );
    // Any value other than true itself, even a truthy one, counts as a denial.
    if (granted !== true) throw new RunEnded(denied);
  }

  async #resultOf(checked: CheckedCall, operation: JournalOperation): Promise<string> {
    const { options, signal } = this.#run;
    const known = await orEnd(signal, ENDINGS.toolUnknown, () =>
      untilCancelled(signal, () => options.journal.prepare(operation)),
    );
    if (known.state === 'completed') return savedContent(known.result, operation);
    // An operation that was begun but not completed may already have had its effect, so the run
    // ends rather than risk doing it twice.
    if (known.state === 'pending') throw new RunEnded(ENDINGS.toolPending);
    if (known.state !== 'new') throw new RunEnded(ENDINGS.toolState);
    try {
      const content = await this.#execute(checked, operation.id);
      await this.#record(operation, content);
      return content;
    } catch {
      // Saving can fail after the tool has acted, so a failure of either step ends the run and is
      // not retried here.
      throw new RunEnded(signal.aborted ? ENDINGS.cancelledInTool : ENDINGS.toolUnconfirmed);
    }
  }

  async #execute({ tool, data }: CheckedCall, operationId: string): Promise<string> {
    const { settings, signal } = this.#run;
    const context = { runId: settings.runId, operationId, signal };
    try {
      // The tool works on a copy, because the same data enters the round's digest after the tool
      // has run.
      return toolOutputText(await untilCancelled(signal, () => tool.execute(structuredClone(data), context)));
    } catch (error) {
      // A refusal becomes the content of the call and is recorded like a result, so on resumption
      // the tool is not asked again.
      if (!(error instanceof ToolRefusal)) throw error;
      const kind = error instanceof ToolDeclined ? 'declined' : 'invalid_tool_call';
      return notExecutedNotice(kind, tool.name, problemText(error.message));
    }
  }

  /**
   * The id comes from the position alone: run "r", sequence 3 and index 0 give "r:tool:3:1".
   * Changed arguments, schema or notice text keep that id but change the digest, which is how a
   * mismatch is noticed.
   */
  #operation({ sequence, reply }: Turn, index: number, identity: object): JournalOperation {
    return {
      id: `${this.#run.settings.runId}:tool:${sequence}:${index + 1}`,
      kind: 'tool',
      digest: operationDigest({ invocation: reply.digest, ...identity }),
    };
  }

  #record(operation: JournalOperation, content: string): Promise<void> {
    const record: ToolRecord = { version: 1, kind: 'tool', digest: operation.digest, content };
    // Bound by the journal's time limit and not by the run's signal, so a stop during the saving
    // does not by itself give up the result of a tool that has acted.
    return within(this.#run.settings.journalTimeoutMs, this.#run.options.journal.complete(operation, record));
  }

  #noteRound(digest: string): void {
    // Equal rounds count 1, 2, 3, and the fourth ends the run. A different digest starts again at
    // 1.
    const count = this.#lastRound?.digest === digest ? this.#lastRound.count + 1 : 1;
    if (count >= PATIENCE) throw new RunEnded(keptRepeating(count));
    this.#lastRound = { digest, count };
  }
}

function savedContent(saved: unknown, operation: JournalOperation): string {
  const record = ToolRecord.safeParse(saved).data;
  // A record that does not parse leaves undefined here, which never equals a digest, so both cases
  // end the run and the record is present below.
  if (record?.digest !== operation.digest) throw new RunEnded(ENDINGS.toolMismatch);
  return record.content;
}
