import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** A shell script that plays a CLI which the stand-ins are too well-behaved to be. */
export function scriptedProgram(path: string, script = ''): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}

/** A script for a Codex app server that answers `initialize`, and then each request with the next of these replies. */
export function codexScript(...replies: object[]): string {
  const answers = replies.map((reply, index) => `read line; echo '${JSON.stringify({ id: index + 2, ...reply })}'`);
  return [`read line; echo '{"id":1,"result":{}}'; read line`, ...answers, 'cat > /dev/null'].join('\n');
}
