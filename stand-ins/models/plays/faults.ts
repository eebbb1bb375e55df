/** Replies that go wrong. Those that call a tool call `look`, which takes `{ at }`. */
import type { Fault, Play } from '../reply.ts';

/**
 * The text makes four pieces. A midway fault lets only 'one ' through, a status or redirect lets
 * nothing through, and a mere delay is followed by all four.
 */
const withFault =
  (fault: Fault): Play =>
  () => ({ text: 'one two three four', fault });

/**
 * In `is-cut-in-a-call` the argument alone has four bytes for each allowed token, which is all the
 * room that `plan` gives. The text and the JSON around it exceed that, so the call breaks off
 * unless 'Looking.' has already used up the room.
 */
export const faultPlays: Record<string, Play> = {
  refuses: () => ({ text: 'No.', stop: 'refused' }),
  'forgets-usage': () => ({ text: 'Done.', usage: 'none' }),
  'sends-wrong-fields': () => ({ calls: [{ name: 'look', input: { where: 1 } }] }),
  'sends-broken-json': () => ({ calls: [{ name: 'look', raw: '{"at": ' }] }),
  'never-stops-asking': () => ({ calls: [{ name: 'look', input: { at: 'a' } }] }),
  'is-cut-in-a-call': ({ asked }) => ({
    text: 'Looking.',
    calls: [{ name: 'look', input: { at: 'long'.repeat(asked.maxOutputTokens) } }],
  }),
  'breaks-off': withFault({ midway: 'break' }),
  'ends-early': withFault({ midway: 'end' }),
  'falls-silent': withFault({ midway: 'silence' }),
  'reports-an-error': withFault({ midway: 'error' }),
  'sends-garbage': withFault({ midway: 'garbage' }),
  'answers-late': withFault({ headersAfterMs: 3000 }),
  redirects: withFault({ redirect: '/elsewhere' }),
  'rejects-the-key': withFault({ status: 401 }),
  'is-busy': withFault({ status: 429 }),
  'is-down': withFault({ status: 503 }),
  'is-given-up-by-its-gateway': withFault({ status: 408 }),
};
