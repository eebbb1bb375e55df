import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';

/** Leaves an agent's settings as if dotfiles had brought them from a computer with another home, or with Windows. */
export function settingsCameFrom(otherHome: string, folder: string): void {
  const separator = otherHome.includes('\\') ? '\\' : '/';
  const moved = (path: string) => JSON.stringify(otherHome + path.replaceAll('/', separator)).slice(1, -1);
  for (const [name, text] of Object.entries(readFiles(folder))) {
    const [first = '', ...rest] = text.split(homedir());
    writeFileSync(join(folder, name), first + rest.map((part) => part.replace(/^[^"]*/, moved)).join(''));
  }
}
