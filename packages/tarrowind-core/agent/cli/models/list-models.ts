/** Asks a coding CLI for its models, without giving it any work or permission. */
import { randomUUID } from 'node:crypto';
import { stripVTControlCharacters } from 'node:util';
import type { CliModel } from '@tarrowind/shared/agent/views/agents.ts';
import { isCliOverride } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { fieldsOf, parseJson } from '@tarrowind/shared/json.ts';
import { type CodexThreadReader, withCodexReader } from '../probes/codex-reader.ts';
import { commandOutput, type ProgramOptions } from '../probes/command-output.ts';
import { AgentProcess } from '../sessions/agent-process.ts';
import type { Message } from '../sessions/lines.ts';
import { cliModelError, isPrintable, validateCliModels } from './model-list.ts';

const MAX_OUTPUT_BYTES = 1024 * 1024;
/**
 * Ten pages of 50 come to 500 models, which is also the most that validateCliModels accepts.
 */
const MAX_CODEX_PAGES = 10;
const STOP_AT_ONCE = { termAfterMs: 0, killAfterMs: 1000, giveUpAfterMs: 3000 };
const CLAUDE_ARGUMENTS = ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'];

/**
 * Each listing may return unchecked values, such as an undefined id, because listCliModels passes
 * every result through validateCliModels.
 */
const LISTINGS: Record<CodingCliId, (options: ProgramOptions) => Promise<unknown>> = {
  codex: (options) => withCodexReader(options, codexModels),
  'claude-code': claudeModels,
  cursor: cursorModels,
};

export async function listCliModels(
  provider: CodingCliId,
  { timeoutMs = 15_000, ...program }: Omit<ProgramOptions, 'timeoutMs'> & { timeoutMs?: number },
): Promise<CliModel[]> {
  return validateCliModels(await LISTINGS[provider]({ ...program, timeoutMs }));
}

/** Entries that are no objects stay in the list as empty ones, so that its validation fails. */
function entriesOf(list: unknown): Message[] {
  if (!Array.isArray(list)) throw cliModelError();
  return list.map(fieldsOf);
}

/**
 * Follows the cursor from page to page and returns only once a page names no next one. A list cut
 * short by the page limit is refused rather than returned in part.
 */
async function codexModels(reader: CodexThreadReader): Promise<unknown[]> {
  const models: unknown[] = [];
  let cursor: string | undefined;
  for (let page = 0; page < MAX_CODEX_PAGES; page++) {
    const { data, nextCursor } = await reader.request('model/list', { limit: 50, includeHidden: false, cursor });
    for (const { hidden, model, displayName, supportedReasoningEfforts } of entriesOf(data)) {
      // Hidden models are skipped here too, although the request already asks for none, so a reply
      // that includes them does no harm.
      if (hidden === true) continue;
      const efforts = entriesOf(supportedReasoningEfforts ?? []).map(({ reasoningEffort }) => reasoningEffort);
      models.push({ id: model, label: displayName, efforts });
    }
    if (!nextCursor) return models;
    // Compares with the cursor just sent, which catches a page that points to itself. A longer
    // circle, such as a, b, a, b, ends at the page limit instead.
    if (!isPrintable(nextCursor, 1000) || nextCursor === cursor) break;
    cursor = nextCursor;
  }
  throw cliModelError();
}

async function claudeModels(options: ProgramOptions): Promise<unknown[]> {
  // An answer without a models array, such as an error reply, makes entriesOf throw the usual
  // refusal.
  return entriesOf((await initializeClaude(options)).models).map((model) => ({
    id: model.value,
    label: model.displayName,
    efforts: model.supportsEffort === true ? (model.supportedEffortLevels ?? []) : [],
  }));
}

/** Claude Code's answer to the request that opens a session, which then gets no task. */
function initializeClaude({ timeoutMs, ...program }: ProgramOptions): Promise<Message> {
  const answer = Promise.withResolvers<Message>();
  // A promise settles once, so calls after the first outcome change nothing. That is why the
  // process's end can call this even after a good answer.
  const fail = () => answer.reject(cliModelError());
  const requestId = randomUUID();
  // Counts down over all lines together, while maxLineBytes limits a single one. Below zero it
  // also marks the listing as failed, and later lines are ignored.
  let room = MAX_OUTPUT_BYTES;
  const onLine = (line: string) => {
    if (room < 0) return;
    room -= Buffer.byteLength(line);
    const message = parseJson(line);
    if (room < 0 || message === undefined) {
      room = -1;
      return fail();
    }
    const { type, request_id, response } = fieldsOf(message);
    // A request from Claude Code is answered with an error under its own id, so it is neither
    // granted anything nor left waiting.
    if (type === 'control_request') {
      const error = 'Model catalog only; no permissions granted.';
      send({ type: 'control_response', response: { subtype: 'error', request_id, error } });
    } else if (type === 'control_response' && fieldsOf(response).request_id === requestId) {
      answer.resolve(fieldsOf(fieldsOf(response).response));
    }
  };
  const limits = { maxLineBytes: MAX_OUTPUT_BYTES, onLongLine: fail };
  const claude = new AgentProcess({ ...program, ...limits, args: CLAUDE_ARGUMENTS, onLine, onEnd: fail });
  // Declared after the process it writes to, so onLine must not run before the constructor has
  // returned. A failed write ends the wait at once instead of at the timeout.
  const send = (message: object) => void claude.write(message).catch(fail);
  const timer = setTimeout(fail, timeoutMs);
  send({ type: 'control_request', request_id: requestId, request: { subtype: 'initialize' } });
  // Stops the process on success and failure alike. The stop is not awaited, so the caller has its
  // answer without waiting for the program to go.
  return answer.promise.finally(() => {
    clearTimeout(timer);
    void claude.stop(STOP_AT_ONCE);
  });
}

async function cursorModels(options: ProgramOptions): Promise<CliModel[]> {
  const output = await commandOutput(['--list-models'], { ...options, maxBytes: MAX_OUTPUT_BYTES });
  // Covers a missing output as well, which commandOutput gives after a timeout or too much text. A
  // list printed before a failing exit is not used.
  if (output?.status !== 0) throw cliModelError();
  // Lines of another form, such as headings, are dropped without failing the list; if none is
  // left, validateCliModels refuses the empty list. "a - A" gives the id "a" and the label "A",
  // while "--model - Choose one" fits the pattern but is turned away by isCliOverride. Control
  // sequences go first, or they would become part of the id or label.
  return output.lines.flatMap((line) => {
    const [, id, label] = /^(\S+) - (.{1,200})$/.exec(stripVTControlCharacters(line)) ?? [];
    return id && label && isCliOverride({ model: id }) ? [{ id, label, efforts: [] }] : [];
  });
}
