/** Other ways for the computer's own browser to start, for the rest of the running test. */
import { spawnSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { findBrowserProgram } from '../windows/browser-program.ts';

const OWN_POLICIES = 'mount -t tmpfs none /etc/chromium';

/** Has the shell do this first; it then starts the browser with `exec "$browser" "$@"`. */
export async function startBrowserBy(script: string): Promise<void> {
  const folder = temporaryFolder();
  const text = `#!/bin/sh\nexport browser='${await findBrowserProgram()}'\n${script}\n`;
  writeFileSync(join(folder, 'chromium'), text, { mode: 0o755 });
  process.env.PATH = `${folder}:${process.env.PATH}`;
}

export function canSetPolicy(): boolean {
  return spawnSync('unshare', ['-rm', 'sh', '-c', OWN_POLICIES]).status === 0;
}

/** Starts the browser as on a company's computer. */
export function startBrowserUnder(policy: object): Promise<void> {
  const file = join(temporaryFolder(), 'company.json');
  writeFileSync(file, JSON.stringify(policy));
  return startBrowserBy(`exec unshare -rm sh -c '${OWN_POLICIES} && mkdir -p /etc/chromium/policies/managed
    cp ${file} /etc/chromium/policies/managed
    exec "$browser" --no-sandbox "$@"' sh "$@"`);
}
