import { readFile } from 'node:fs/promises';
import { parseJson } from '../json.ts';

/** The value in a JSON file, or undefined when the file is missing, unreadable or malformed. */
export function readJsonFile(path: string): Promise<unknown> {
  return readFile(path, 'utf8').then(parseJson, () => undefined);
}
