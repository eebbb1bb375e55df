import { replaceFile } from './replace-file.ts';

/** Replaces a private file by the value as it is now, indented for whoever looks into it. */
export function writeJsonFileAtomically(path: string, value: unknown): Promise<void> {
  return replaceFile(path, `${JSON.stringify(value, null, 2)}\n`);
}
