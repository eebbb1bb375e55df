import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { vi } from 'vitest';

/**
 * Puts a shell script in the place of a program of Linux, by whose ways the test then goes on every system. The result reads
 * the arguments of its last run.
 */
export function standInProgram(name: string, script = ''): () => string[] | undefined {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
  const folder = temporaryFolder();
  const record = join(folder, 'arguments');
  writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\0' "$@" > ${record}\n${script}\n`, { mode: 0o700 });
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  return () => (existsSync(record) ? readFileSync(record, 'utf8').split('\0').slice(0, -1) : undefined);
}

/** Makes this a Windows computer whose PowerShell prints `answer`. The result reads the script of its last run. */
export function standInPowerShell(answer: string): () => string {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  process.env.SystemRoot = temporaryFolder();
  const folder = join(process.env.SystemRoot, 'System32', 'WindowsPowerShell', 'v1.0');
  mkdirSync(folder, { recursive: true });
  const record = join(folder, 'script');
  const program = `#!/bin/sh\nfor last; do :; done\nprintf %s "$last" > ${record}\nprintf %s '${answer}'\n`;
  writeFileSync(join(folder, 'powershell.exe'), program, { mode: 0o700 });
  return () => Buffer.from(readFileSync(record, 'utf8'), 'base64').toString('utf16le');
}
