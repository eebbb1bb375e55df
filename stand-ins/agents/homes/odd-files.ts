import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { claudeMemoryFolder } from './agent-homes.ts';
import { type Computer, lines, placeFiles } from './place-files.ts';

/** Has the form of a key, and is none. */
export const ODD_SECRET = `sk-ant-${'x7'.repeat(12)}`;

/**
 * Among Claude Code's memories: a link, a file one byte too large, a name with spaces and accents, a text with a key.
 * In the workspace, in place of what is there: an AGENTS.md with CRLF and a CLAUDE.md in Latin-1.
 */
export function writeOddFiles({ home, root }: Computer): void {
  const memory = claudeMemoryFolder(home, root);
  placeFiles(home, { 'diary.md': lines('Nobody else is meant to read this.') });
  placeFiles(memory, {
    'huge.md': 'x'.repeat(128 * 1024 + 1),
    'café menü.md': lines('The café sells vouchers that are valid in the shop.'),
    'gateway.md': lines(`The test gateway takes the key ${ODD_SECRET} on weekdays.`),
  });
  symlinkSync(join(home, 'diary.md'), join(memory, 'linked.md'));
  writeFileSync(join(root, 'AGENTS.md'), '# Harbor Shop\r\n\r\nRun the tests before you commit.\r\n');
  writeFileSync(join(root, 'CLAUDE.md'), '# Notes for Claude\n\nThe café is closed on Mondays.\n', 'latin1');
}
