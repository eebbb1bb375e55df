/** A prompt hook as agents run it: `{"session_id", "prompt", "cwd"}` on standard input, and JSON on standard output. */
import { randomUUID } from 'node:crypto';
import { text } from 'node:stream/consumers';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { deliverContext, type Show } from './deliver-context.ts';

/** Shows the context of the prompt on standard input. Answers a sentence if its full phase could not be shown. */
export async function deliverForHookInput(host: string, show: Show): Promise<string | undefined> {
  const input = parseJson(await text(process.stdin));
  const textIn = (name: string) => (isRecord(input) && typeof input[name] === 'string' ? input[name] : undefined);
  const task = textIn('prompt');
  if (!task?.trim()) return 'Standard input must be a JSON object with a "prompt".';
  const turn = {
    host,
    session_id: textIn('session_id'),
    turn_id: textIn('turn_id') ?? randomUUID(),
    cwd: textIn('cwd') ?? process.cwd(),
  };
  return deliverContext({ ...turn, task }, show);
}

export function promptHookOutput(additionalContext: string): string {
  return JSON.stringify({ hookSpecificOutput: { hookEventName: 'UserPromptSubmit', additionalContext } });
}
