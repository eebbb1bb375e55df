/*
 * Gathers the plays under their names. A play is a function of the scene and keeps nothing between
 * requests, so those with several turns go by `turn` or by the results so far. The spreads come
 * last, so a name repeated there would replace one above.
 */
import { words } from '../plan.ts';
import type { Play } from '../reply.ts';
import { faultPlays } from './faults.ts';
import { fixesAFile } from './fixes-a-file.ts';
import { followsTheTask } from './follows-the-task.ts';
import { habitPlays } from './habits.ts';

/**
 * Its characters take from one to four bytes in UTF-8.
 */
export const TRICKLED_TEXT = 'Größe, 大きさ, 😀 — ok.';

export const allPlays: Record<string, Play> = {
  'follows-the-task': followsTheTask,
  'says-hello': ({ asked }) =>
    asked.tools.includes('vextal_probe')
      ? { calls: [{ name: 'vextal_probe', input: { value: 'ok' } }] }
      : { text: 'Hello. Nothing was changed.' },
  'fixes-a-file': fixesAFile,
  'repeats-the-task': ({ task }) => ({ text: task }),
  'uses-two-tools': ({ turn }) =>
    turn > 0
      ? { text: 'Both are done.' }
      : {
          text: 'Looking.',
          thinking: 'Two calls.',
          calls: [
            { name: 'look', input: { at: 'ä "quoted" 😀' } },
            { name: 'look', input: { at: 'b' } },
          ],
        },
  'types-slowly': () => ({
    text: words('One word after the other, and no hurry. '.repeat(10)).flatMap((word) => [word, 250]),
  }),
  // With one byte a piece, both these characters and the line ends of two bytes are torn apart.
  trickles: () => ({ text: TRICKLED_TEXT, fault: { pieceBytes: 1, lineEnd: '\r\n' } }),
  'writes-a-book': () => ({ text: Array.from({ length: 20_000 }, (_, index) => `word${index} `) }),
  ...faultPlays,
  ...habitPlays,
};
