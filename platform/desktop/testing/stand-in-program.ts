import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';

/** Puts a shell script first on the test's `PATH`. The result reads the arguments of its last run. */
export function standInProgram(name: string, script = ''): () => string[] | undefined {
  const folder = temporaryFolder();
  const record = join(folder, 'arguments');
  writeFileSync(join(folder, name), `#!/bin/sh\nprintf '%s\\0' "$@" > ${record}\n${script}\n`, { mode: 0o700 });
  process.env.PATH = `${folder}${delimiter}${process.env.PATH}`;
  return () => (existsSync(record) ? readFileSync(record, 'utf8').split('\0').slice(0, -1) : undefined);
}
