/** One step of a conversation, in words that are the same for every agent. */
import { basename, isAbsolute, relative } from 'node:path';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { oneLine } from '../../existing-tasks/texts.ts';

export interface DetailEntry {
  at: string | null;
  kind: 'you' | 'agent' | 'tool';
  text: string;
  /** It ran a command. */
  command?: true;
  /** The file that it edited. */
  file?: string;
}

export type Step = Omit<DetailEntry, 'at'>;

export const toolStep = (text: string): Step => ({ kind: 'tool', text });

export function commandStep(command: unknown): Step {
  return { ...toolStep(`Ran ${oneLine(command) || 'a command'}`), command: true };
}

export function editStep(path: unknown, root: string): Step {
  const file = displayPath(path, root);
  return file ? { ...toolStep(`Edited ${file}`), file } : toolStep('Edited a file');
}

/** Tells nothing of the folders around the task's own. Empty when there is no path. */
export function displayPath(value: unknown, root: string): string {
  const path = oneLine(value);
  if (!isAbsolute(path)) return path.replace(/^\.\//, '');
  return (isSameOrInside(path, root) && relative(root, path)) || basename(path);
}

/** A time comes as a text, in seconds or in milliseconds. */
export function isoTime(value: unknown): string | null {
  if (typeof value !== 'number' && typeof value !== 'string') return null;
  const time = new Date(typeof value === 'number' && value < 1e11 ? value * 1000 : value);
  return time.getTime() > 0 ? time.toISOString() : null;
}
