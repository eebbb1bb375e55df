/** Parses beside the page: a long answer takes seconds, in which the window would not answer a key. */
import { parseAnswer } from './parse-answer.ts';

addEventListener('message', ({ data }: MessageEvent<string>) => postMessage(parseAnswer(data)));
