/*
 * Runs the migration from capture to resume against a temporary home, with a stubbed command
 * runner in place of Codex. `legacyCodex` builds the home and returns live handles to it.
 * `approve` captures the wiring and begins the journal, but gives back a function that applies
 * later, so a test can change files, plugin data or the session between approval and execution.
 * The tests then compare the files on disk, the refusal messages and what the next capture sees.
 */
import { appendFileSync, chmodSync, existsSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { IntegrationSession } from '../../hosts/integration-session.ts';
import { runtimeCliLauncherScript } from '../../launcher/launcher-scripts.ts';
import { successResult } from '../../runtime/command-runner.ts';
import {
  CACHE,
  cacheVersion,
  codexSettings,
  legacyLauncher,
  legacyServer,
  writeLegacyWiring,
} from '../testing/codex-files.ts';
import {
  applyCodexLegacyMigration,
  captureCodexLegacyMigration,
  resumeApprovedCodexMigration,
} from './approved-migration.ts';
import { beginCodexLegacyMigration } from './journal.ts';
import { OWNER_FILES } from './native-owner.ts';

const LAUNCHER = '.local/bin/vextal';

/** A home with the wiring of 0.9.0 and the launcher of 0.9.5, whose Codex has our plugin 1.0.0. */
function legacyCodex() {
  const home = temporaryFolder();
  writeLegacyWiring(home);
  writeFiles(home, { [LAUNCHER]: legacyLauncher(home, '0.9.5') });
  // The capture records this mode and the swapped file must carry it, which the first test checks
  // at its end.
  chmodSync(join(home, LAUNCHER), 0o755);
  writeFiles(join(home, CACHE, '1.0.0'), Object.fromEntries(OWNER_FILES.map((name) => [name, 'x'])));
  cacheVersion(home, '1.0.0');

  // These two objects are serialized anew on each runner call, so a test that mutates them later
  // changes what Codex reports from then on.
  const marketplace = { name: 'vextal', repo: 'vextal-ai/vextal-codex-plugin' };
  const plugin = {
    pluginId: 'vextal@vextal',
    marketplaceName: 'vextal',
    source: {},
    installed: true,
    enabled: true,
    version: '1.0.0',
  };
  // Only the arguments decide the answer: any call with `marketplace` among them lists the
  // marketplace, any other lists the plugin.
  const runner = async (_: string, args: readonly string[]) =>
    successResult(JSON.stringify([args.includes('marketplace') ? marketplace : plugin]));
  const session = new IntegrationSession({ home, env: {}, runner });
  session.programs.set('codex', { executable: 'codex', commandPrefix: [] });

  const capture = async () => (await captureCodexLegacyMigration(session, true))!;
  async function approve() {
    const approved = await capture();
    const transaction = await beginCodexLegacyMigration(approved);
    return () => applyCodexLegacyMigration(session, approved, transaction);
  }
  // The pattern leaves out paths that match. Because `^\.config` is anchored, `.codex/config.toml`
  // still counts.
  const files = () => readFiles(home, /^tools|backups|plugins|^\.config/);
  return { home, session, marketplace, plugin, capture, approve, files };
}

test('the launcher is migrated with the wiring, and what the user wrote since the preview stays', async () => {
  const { home, capture, approve, files } = legacyCodex();
  expect(await capture()).toMatchObject({ version: '0.9.5', legacyVersions: ['0.9.0', '0.9.5'] });
  const apply = await approve();
  // Applying captures the files again and compares only the fingerprints of our own entries, so
  // this foreign line neither blocks the migration nor gets lost.
  appendFileSync(join(home, '.codex/config.toml'), '[later]\n');
  expect(await apply()).toMatchObject({ exitCode: 0 });

  const expected = codexSettings(home, 'migrated');
  expected['.codex/config.toml'] += '[later]\n';
  expect(files()).toEqual({ ...expected, [LAUNCHER]: runtimeCliLauncherScript('codex') });
  expect(statSync(join(home, LAUNCHER)).mode & 0o777).toBe(0o755);
});

test('a launcher that is not ours stays, and one of ours that was edited stops everything', async () => {
  const { home, capture } = legacyCodex();
  // The text names no legacy cache path, so the capture is returned without a launcher.
  writeFiles(home, { [LAUNCHER]: '#!/bin/sh\nexec node "/mine/main.js" "$@"\n' });
  expect((await capture()).files.map(({ role }) => role)).toEqual(['config', 'hooks']);
  // The extra line keeps the launcher from parsing as ours, yet the cache path is still in it, so
  // the capture fails instead of skipping the file.
  writeFiles(home, { [LAUNCHER]: `${legacyLauncher(home)}echo done\n` });
  await expect(capture()).rejects.toThrow('a legacy Codex cache path in an unsupported shape');
});

test('wiring that the user has removed by hand meanwhile needs no backup', async () => {
  const { home, approve } = legacyCodex();
  const apply = await approve();
  // The launcher is still the old one, but it is only looked at when the settings hold wiring. The
  // new capture is therefore undefined, and the migration runs with an empty file list.
  writeFiles(home, codexSettings(home, 'migrated'));
  expect((await apply()).stdout).toBe('Verified the native Codex plugin; exact legacy wiring was already retired');
  expect(existsSync(join(home, '.codex/vextal-tarrowind-backups'))).toBe(false);
  expect(readFiles(join(home, '.config'))).toEqual({});
});

// Each row pairs a part of the expected refusal with a change made after approval. In the version
// row, plugin 0.9.4 is below the capture's highest legacy version, 0.9.5.
test.each<[string, (codex: ReturnType<typeof legacyCodex>) => unknown]>([
  [
    'not registered through the canonical marketplace',
    ({ marketplace }) => Object.assign(marketplace, { repo: 'a/b' }),
  ],
  ['is not installed and enabled', ({ plugin }) => Object.assign(plugin, { enabled: false })],
  ['(0.9.4) is older than the legacy wiring (0.9.5)', ({ plugin }) => Object.assign(plugin, { version: '0.9.4' })],
  ['dist/hooks/stop.js is missing or unsafe', ({ home }) => rmSync(join(home, CACHE, '1.0.0/dist/hooks/stop.js'))],
  ['must be freshly detected', ({ session }) => session.forgetProgram('codex')],
  [
    'config wiring changed after',
    ({ home }) => writeFiles(home, { '.codex/config.toml': legacyServer(home, '0.9.1') }),
  ],
])('nothing is migrated when "%s"', async (refusal, change) => {
  const codex = legacyCodex();
  const apply = await codex.approve();
  change(codex);
  // Taken after the change and without a filter, so the comparison below covers whatever the
  // refused attempt might have written or removed.
  const before = readFiles(codex.home);
  await expect(apply()).rejects.toThrow(refusal);
  expect(readFiles(codex.home)).toEqual(before);
});

test('an inspection carries out only the very migration that the user approved', async () => {
  const { home, session, capture, approve } = legacyCodex();
  const resume = async () => resumeApprovedCodexMigration(session, await capture());
  expect(await resume()).toBe(false);
  await approve();
  // Another version gives the launcher another fingerprint, and with it the whole capture.
  writeFiles(home, { [LAUNCHER]: legacyLauncher(home, '0.9.6') });
  await expect(resume()).rejects.toThrow('no longer matches the exact legacy wiring');
  writeFiles(home, { [LAUNCHER]: legacyLauncher(home, '0.9.5') });
  // A plain file where the backup's parent folder belongs makes the backup fail before any wiring
  // is touched. The journal stays pending, so the same migration can be resumed below.
  const inTheWay = join(home, '.codex/vextal-tarrowind-backups');
  writeFileSync(inTheWay, '');
  await expect(resume()).rejects.toHaveProperty('path', inTheWay);
  rmSync(inTheWay);
  expect(await resume()).toBe(true);
  expect(await capture()).toBeUndefined();
});
