import { existsSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const DAY_MS = 24 * 60 * 60_000;

/** A user's home folder, and the checkout that they work in. */
export interface Computer {
  home: string;
  root: string;
}

/** By their path below a folder. */
export type Files = Record<string, string | Uint8Array>;

/** Writes those that are not there yet, as if yesterday: a plan that has only just changed would wait to settle. */
export function placeFiles(folder: string, files: Files): void {
  const yesterday = new Date(Date.now() - DAY_MS);
  for (const [name, contents] of Object.entries(files)) {
    const path = join(folder, name);
    if (existsSync(path)) continue;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, contents);
    utimesSync(path, yesterday, yesterday);
  }
}

export function lines(...texts: string[]): string {
  return `${texts.join('\n')}\n`;
}

export function json(value: unknown): string {
  return lines(JSON.stringify(value, null, 2));
}

export function skillFile(name: string, description: string, ...steps: string[]): string {
  return lines('---', `name: ${name}`, `description: ${description}`, '---', '', ...steps);
}
