import { homedir } from 'node:os';
import { join } from 'node:path';
import type { SkipRecord } from '@tarrowind/shared/app-records/agent-files.ts';
import type { Computer } from '@tarrowind/stand-ins/agents/homes/place-files.ts';

/** The running test's home folder, and a place for a workspace in it. */
export function thisComputer(): Computer {
  return { home: homedir(), root: join(homedir(), 'harbor-shop') };
}

/** Each skip on one line, with only the last part of its path. */
export function skipsOf({ skipped }: { skipped: SkipRecord[] }): string[] {
  return skipped.map(({ displayPath, reason, detail = '' }) =>
    `${displayPath.split('/').at(-1)} ${reason} ${detail}`.trim(),
  );
}
