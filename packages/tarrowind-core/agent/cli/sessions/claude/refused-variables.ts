import { homedir } from 'node:os';
import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { claudeNotes } from '@tarrowind/shared/workspace/agent-trust.ts';

/**
 * The variable with an API key that the person told Claude Code not to use, if there is one. In a terminal it asks them,
 * and notes the key's end. Started by a program, it pays with any key, even beside a subscription.
 */
export async function refusedVariables(): Promise<string[]> {
  const key = process.env.ANTHROPIC_API_KEY;
  if (!key) return [];
  const { rejected } = fieldsOf((await claudeNotes(homedir())).customApiKeyResponses);
  return textsOf(rejected).includes(key.slice(-20)) ? ['ANTHROPIC_API_KEY'] : [];
}
