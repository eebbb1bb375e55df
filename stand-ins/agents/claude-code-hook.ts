/**
 * Plays Claude Code's prompt hook. It reads `{"session_id", "prompt", "cwd"}` on standard input and writes one line of
 * JSON for each phase of the context. Hooks that are given the same `turn_id` share one turn.
 * It always ends well, since a hook that fails would hold up the user's prompt; standard error says what was missing.
 */
import { randomUUID } from 'node:crypto';
import { text } from 'node:stream/consumers';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { deliverContext } from './deliver-context.ts';

const input = parseJson(await text(process.stdin));
const textIn = (member: string) => (isRecord(input) && typeof input[member] === 'string' ? input[member] : undefined);
const task = textIn('prompt');

function show(additionalContext: string): void {
  console.log(JSON.stringify({ hookSpecificOutput: { hookEventName: 'UserPromptSubmit', additionalContext } }));
}

const turn = {
  host: 'claude-code',
  session_id: textIn('session_id'),
  turn_id: textIn('turn_id') ?? randomUUID(),
  cwd: textIn('cwd') ?? process.cwd(),
};
const problem = task?.trim()
  ? await deliverContext({ ...turn, task }, show)
  : 'Standard input must be a JSON object with a "prompt".';
if (problem) console.error(problem);
