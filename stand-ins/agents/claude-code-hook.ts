/**
 * Plays Claude Code's prompt hook. It reads `{"session_id", "prompt", "cwd"}` on standard input and writes one line of
 * JSON for each phase of the context. Hooks that are given the same `turn_id` share one turn.
 * It always ends well, since a hook that fails would hold up the user's prompt; standard error says what was missing.
 */
import { deliverForHookInput, promptHookOutput } from './hook-input.ts';

const problem = await deliverForHookInput('claude-code', (phase) => console.log(promptHookOutput(phase)));
if (problem) console.error(problem);
