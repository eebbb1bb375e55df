import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { isUnsafeWorkspaceRoot } from './allowed-roots.ts';

test.each([
  ['/', true],
  ['~', true],
  ['~/code/app', false],
  ['~/.codex/.chatgpt-projects', true],
  ['~/Documents/Codex/2026-01-02', true],
  ['~/Documents/Codex notes', false],
  ['/tmp/scratch', true],
  ['/private/var/folders/x', true],
  ['/tmp-not/app', false],
])('%s is unsafe: %s', async (path, unsafe) => {
  expect(await isUnsafeWorkspaceRoot(path.replace('~', homedir()))).toBe(unsafe);
});
