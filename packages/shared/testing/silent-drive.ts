import fs from 'node:fs';
import { onTestFinished } from 'vitest';
import { isSameOrInside } from '../files/paths.ts';
import { replaceCalls } from './instant-files.ts';

const QUESTIONS = ['access', 'lstat', 'open', 'opendir', 'readdir', 'readFile', 'realpath', 'stat', 'statfs'] as const;

/**
 * From now on no question about what lies in these folders is answered, as on a network drive that is away: not until
 * `end`, or the end of the test.
 */
export function silence(...folders: string[]): { asked: string[]; end: () => void } {
  const asked: string[] = [];
  const back = Promise.withResolvers<void>();
  const original = { ...fs.promises };
  const calls = QUESTIONS.map((name) => {
    const ask = async (path: unknown, ...rest: unknown[]) => {
      const places = typeof path === 'string' ? [path, placeOf(name, path)] : [];
      if (folders.some((folder) => places.some((place) => isSameOrInside(place, folder)))) {
        asked.push(String(path));
        await back.promise;
      }
      return Reflect.apply(original[name], fs.promises, [path, ...rest]);
    };
    return [name, ask];
  });
  replaceCalls(Object.fromEntries(calls));
  const end = () => {
    replaceCalls(original);
    back.resolve();
  };
  onTestFinished(end);
  return { asked, end };
}

/** Only `lstat` asks about a link itself. */
function placeOf(question: string, path: string): string {
  try {
    return question === 'lstat' ? path : fs.realpathSync(path);
  } catch {
    return path;
  }
}
