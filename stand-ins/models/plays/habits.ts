/** Sound replies in the shapes that single providers give them. In the other protocols they are ordinary ones. */
import type { Play, Reply } from '../reply.ts';

/**
 * Two calls of the same tool, so that only their ids, positions and arguments tell them apart.
 */
const TWO_CALLS = [
  { name: 'look', input: { at: 'a' } },
  { name: 'look', input: { at: 'b' } },
];

/**
 * The given reply is spread last, so it adds to the default text or replaces it.
 */
const says =
  (reply: Reply): Play =>
  () => ({ text: 'All is well.', ...reply });

/**
 * Calls only on the first turn. Once the results are back the turn is 1 and the text ends the
 * task; without that check the calls would be repeated for every request. A `calls` member in the
 * reply replaces the two.
 */
const callsOnce =
  (reply: Reply): Play =>
  ({ turn }) =>
    turn === 0 ? { calls: TWO_CALLS, ...reply } : { text: 'All is well.' };

/**
 * A habit takes effect only where a protocol's `frames` looks for it. Given usage replaces the
 * counts that `plan` works out, and the input count stays: with a limit of 1000,
 * `reasons-past-the-limit` reports 1103 output tokens, 1100 of them reasoning.
 * `wants-its-reasoning-back` needs no habit, since its thinking puts a seal into the call ids that
 * is checked on the next request.
 */
export const habitPlays: Record<string, Play> = {
  // xAI
  'counts-reasoning-apart': says({ usage: { output: 291, reasoning: 290 }, habits: ['reasoning-counted-apart'] }),
  'reasons-past-the-limit': ({ asked: { maxOutputTokens } }) => ({
    text: 'All is well.',
    usage: { output: maxOutputTokens + 103, reasoning: maxOutputTokens + 100 },
  }),
  // Anthropic
  'calls-without-arguments': callsOnce({ calls: [{ name: 'look' }] }),
  'sends-null-counts': says({ habits: ['null-counts'] }),
  'fills-its-window': says({ stop: 'length', habits: ['window-exceeded'] }),
  'begins-with-an-empty-text': callsOnce({ habits: ['empty-first-text'] }),
  // Gemini
  'only-thinks': ({ asked: { maxOutputTokens } }) => ({
    stop: 'length',
    usage: { output: maxOutputTokens, reasoning: maxOutputTokens },
  }),
  'is-blocked': () => ({ stop: 'refused' }),
  'names-its-calls': callsOnce({ habits: ['call-ids'] }),
  'ends-with-an-empty-part': callsOnce({ habits: ['empty-last-part'] }),
  // … behind Chat Completions
  'signs-its-calls': callsOnce({ thinking: 'I should look at both.', habits: ['signed'] }),
  // LiteLLM, Google's own Chat Completions
  'stops-plainly-after-calls': callsOnce({ habits: ['plain-stop'] }),
  // Servers that follow OpenAI's Responses
  'lists-nothing-at-its-end': callsOnce({ habits: ['empty-output'] }),
  // llama.cpp
  'counts-no-items': callsOnce({ habits: ['no-index'] }),
  // DeepSeek
  'wants-its-reasoning-back': callsOnce({ thinking: 'I should look at both.' }),
  'wants-all-reasoning-back': says({ fault: { refused: ['reasoning_content'] } }),
  // Perplexity, GPUStack
  'omits-the-end-mark': says({ habits: ['no-end-mark'] }),
  // Mistral
  'sends-content-as-a-list': says({ thinking: 'Is it?', habits: ['content-as-list'] }),
  'calls-without-index': callsOnce({ habits: ['calls-without-index'] }),
  'refuses-stream-options': says({ fault: { refused: ['stream_options'] } }),
  // Groq, Ollama
  'sends-null-arguments': callsOnce({ calls: [{ name: 'look' }], habits: ['null-arguments'] }),
  'sends-whole-calls': callsOnce({ habits: ['whole-calls'] }),
  'counts-every-call-as-the-first': callsOnce({ habits: ['one-index'] }),
  // OpenAI
  'refuses-include': says({ fault: { refused: ['include'] } }),
  'refuses-max-tokens': says({ fault: { refused: ['max_tokens'] } }),
  'refuses-tools-with-reasoning': says({ fault: { refused: ['max_tokens', 'reasoning_effort'] } }),
};
