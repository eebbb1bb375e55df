import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

export function writeProgram(path: string, script = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return realpathSync(path);
}

/** Puts an AppImage into the test's home, and gives the variables by which `executable` would know that it runs from it. */
export function appImageOf(executable: string, name = 'Tarrowind.AppImage') {
  return { APPIMAGE: writeProgram(join(homedir(), 'Applications', name)), APPDIR: dirname(executable) };
}
