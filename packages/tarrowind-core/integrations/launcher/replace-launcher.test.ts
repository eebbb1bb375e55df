/*
 * Tests which launchers count as legacy and that replacing one is all or nothing. `prepare` writes
 * a launcher into the home folder and returns the migration for it, or undefined if the text isn't
 * recognised; `migrateLegacyCliLauncher` then gets that migration and a callback that says whether
 * there is a tool to start. Refusals, failing disk operations and kills are each checked against
 * the files that remain.
 */
import { readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { readEntryIdentity } from '../files/entry-identity.ts';
import { IntegrationSession } from '../hosts/integration-session.ts';
import { nativeCliLauncherScript, runtimeCliLauncherScript } from './launcher-scripts.ts';
import { prepareLegacyCliLauncherMigration } from './legacy-launchers.ts';
import { migrateLegacyCliLauncher } from './replace-launcher.ts';

const LAUNCHER = '.local/bin/vextal';
const OLD = nativeCliLauncherScript('codex');
const NEW = runtimeCliLauncherScript('codex');
const twoLines = (plugin: string) => `#!/bin/sh\nexec node "~/${plugin}/dist/cli/main.js" "$@"\n`;
const CLAUDES = twoLines('.vextal/claude/marketplace/vextal');

function prepare(text: string, hostId: CodingCliId = 'codex') {
  // The shell doesn't expand `~` inside double quotes and the recogniser compares full paths, so
  // the real home is filled in. Texts without a quoted `~` are written as they are.
  writeFiles(homedir(), { [LAUNCHER]: text.replace('"~', `"${homedir()}`) });
  return prepareLegacyCliLauncherMigration(new IntegrationSession({ env: {} }), hostId);
}

// Carriage returns are tolerated, but one more line makes the file the user's own. The same text
// is legacy for Claude Code and foreign for Codex, because its target lies in Claude Code's
// folder.
test.each<[CodingCliId, string, boolean]>([
  ['claude-code', CLAUDES.replaceAll('\n', '\r\n'), true],
  ['claude-code', `${CLAUDES}echo mine\n`, false],
  ['codex', CLAUDES, false],
  ['codex', twoLines('.codex/plugins/cache/vextal/vextal/0.9.0'), true],
  ['codex', twoLines('.codex/plugins/cache/vextal/vextal/0.9.0/more'), false],
  ['codex', OLD, true],
  ['codex', NEW, false],
  ['cursor', twoLines('.cursor/extensions/vextal.vextal-cursor-1.4.0/cursor-plugin'), true],
  ['cursor', twoLines('.cursor/extensions/vextal.vextal-cursor-01.4.0/cursor-plugin'), false],
])('takes only the exact launchers of an agent for legacy (%s, %#)', async (hostId, text, isLegacy) => {
  expect((await prepare(text, hostId)) !== undefined).toBe(isLegacy);
});

test('leaves a launcher behind a linked folder alone', async () => {
  await prepare(OLD);
  renameSync(join(homedir(), '.local/bin'), join(homedir(), 'dotfiles'));
  symlinkSync(join(homedir(), 'dotfiles'), join(homedir(), '.local/bin'));
  // This writes the launcher through the link, so its text is still a legacy one. Only the linked
  // folder can be the reason for undefined.
  expect(await prepare(OLD)).toBeUndefined();
});

test.each([
  [
    'was edited since the preview',
    true,
    'The legacy Vextal CLI launcher changed after preview; Tarrowind left it untouched',
  ],
  ['would have no tool to start', false, expect.stringContaining('Tarrowind kept the working legacy launcher')],
])('keeps a launcher that %s', async (_, hasDispatcher, stderr) => {
  const migration = (await prepare(OLD))!;
  // The edit is made only where a tool is available, so that each case has a single reason to be
  // refused.
  if (hasDispatcher) writeFileSync(migration.launcherPath, 'mine');
  const before = readFiles(homedir());
  const result = await migrateLegacyCliLauncher(homedir(), migration, async () => hasDispatcher);
  expect(result).toMatchObject({ exitCode: 1, stdout: '', stderr, errorCode: 'MANAGED_LAUNCHER_FAILED' });
  expect(readFiles(homedir())).toEqual(before);
});

test('whichever effect fails, the very same file is the launcher again and nothing else is left', async () => {
  const migration = (await prepare(OLD))!;
  // Each round lets one later effect fail, starting with the first. If a replacement took three
  // effects, rounds 0 to 2 would fail and round 3 would succeed and end the loop, so the number
  // needn't be known here.
  for (let failing = 0; ; failing++) {
    let count = 0;
    watchEffects(() => {
      if (count++ === failing) throw new Error('disk trouble');
    });
    const result = await migrateLegacyCliLauncher(homedir(), migration, async () => true);
    if (result.exitCode === 0) break;
    expect(result.stderr).toBe('disk trouble');
    expect(readFiles(homedir())).toEqual({ [LAUNCHER]: OLD });
    // Equal text isn't enough: device and inode must match the preview too, so a rollback has to
    // bring back the original file and not a copy. The next round also relies on this, as it uses
    // the same migration.
    expect(migration).toMatchObject(await readEntryIdentity(migration.launcherPath, 'file', 'Launcher'));
  }
  expect(readFiles(homedir())).toEqual({ [LAUNCHER]: NEW });
  expect(statSync(migration.launcherPath).mode & 0o777).toBe(0o755);
});

test('a kill leaves a whole launcher, old or new', async () => {
  const outcomes = await crashAtEveryEffect({
    work: async (home) => migrateLegacyCliLauncher(home, (await prepare(OLD))!, async () => true),
    outcome: (home) => readFileSync(join(home, LAUNCHER), 'utf8'),
    allowed: [OLD, NEW],
  });
  // Both texts have to turn up, which shows that kills were tried on either side of the switch. A
  // mixed or missing launcher isn't among the allowed outcomes.
  expect(outcomes).toEqual([NEW, OLD]);
});
