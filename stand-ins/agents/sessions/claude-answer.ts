/** `claude -p --output-format json`: one question on the input, and one object as the answer. */
import { text } from 'node:stream/consumers';
import type { AgentHome } from '../agent-home.ts';
import { isSignedIn } from './switches.ts';

export async function answerOnce(home: AgentHome): Promise<string> {
  const question = await text(process.stdin);
  home.note('message', { question });
  const is_error = !isSignedIn(home);
  if (is_error) process.exitCode = 1;
  const result = is_error ? 'Not logged in · Please run /login' : `I read: ${question.split('\n').at(-1)}`;
  return JSON.stringify({ type: 'result', subtype: 'success', is_error, result });
}
