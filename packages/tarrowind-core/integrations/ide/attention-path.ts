import { join, sep } from 'node:path';
import { realpathOrResolved } from '@tarrowind/shared/files/real-path.ts';

/** Where a path ends in a refusal: with the text, with its brackets or quotes, or where the next clause begins. */
const REST_OF_PATH = /^.*?(?=[;:] |[)']|$)/m;
const FROM_HOME = /(?<=[ (])\.(?:cursor|gemini|local)\/[^\s;:)]*/;

/**
 * The path that keeps an agent blocked: the first below the home that the refusal names, else the folder that was being
 * read. The windows never show a failure's own text, and without the path nobody could put it right.
 */
export async function attentionPathOf(refusal: string, home: string, folder: string): Promise<string> {
  for (const root of [await realpathOrResolved(home), home]) {
    const [, rest] = refusal.split(root + sep);
    if (rest) return join(root, REST_OF_PATH.exec(rest)?.[0] ?? '');
  }
  return join(home, FROM_HOME.exec(refusal)?.[0] ?? folder);
}
