/*
 * Takes a home folder with an early installer's wiring through the migration, once undisturbed and
 * once for each point at which the process is killed. Both tests start from the same installation
 * and judge it by whole file contents. In the killed cases a separately spawned manager begins the
 * update, and a manager within the test then inspects. That inspection alone has to bring the
 * files back to one complete wiring, old or new.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { layOutRuntime, standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, test } from 'vitest';
import { runtimeCliLauncherScript } from '../../launcher/launcher-scripts.ts';
import { spawnManager } from '../../testing/spawn-manager.ts';
import { carryOut, inspect, preview, testManager } from '../../testing/test-manager.ts';
import { CACHE, cacheVersion, codexSettings, legacyLauncher, writeLegacyWiring } from '../testing/codex-files.ts';

const LAUNCHER = '.local/bin/vextal';

/** A Codex as an early installer left it, among the user's own comments and hooks, and a service that has 1.0.0. */
async function legacyInstallation() {
  const home = homedir();
  standInAgents();
  layOutRuntime();
  await startStandIn();
  writeLegacyWiring(home);
  cacheVersion(home, '0.9.0');
  writeFiles(home, { [LAUNCHER]: legacyLauncher(home) });
  chmodSync(join(home, LAUNCHER), 0o755);

  const journal = join(home, '.config/vextal/.codex-tarrowind-legacy-migration.json');
  // Undefined means that there is no journal, which is how the last test tells that nothing is
  // left to recover.
  const phase = () => (existsSync(journal) ? JSON.parse(readFileSync(journal, 'utf8')).phase : undefined);

  /** The three files to the byte, but for the tables that Codex itself appends, and nothing else beside them. */
  function expectWiring(wiring: 'legacy' | 'migrated'): void {
    // The pattern names what may lie there besides the wiring. Any other file, such as a hold file
    // left beside `config.toml`, makes the comparison below fail.
    const files = readFiles(
      home,
      /^tools|^\.config|^\.claude|^\.codex\/(plugins|vextal-tarrowind-backups)|\/stand-in\./,
    );
    // Drops everything from that header to the end of the file. Without such a table, `split`
    // gives the whole text back.
    files['.codex/config.toml'] = files['.codex/config.toml']!.split(/\n?\[marketplaces\.vextal\]/)[0]!;
    const launcher = wiring === 'legacy' ? legacyLauncher(home) : runtimeCliLauncherScript('codex');
    expect(files).toEqual({ ...codexSettings(home, wiring), [LAUNCHER]: launcher });
    expect(existsSync(join(home, CACHE, '0.9.0/run.sh')), 'the version that old tasks run on').toBe(true);
  }
  return { home, phase, expectWiring };
}

test('legacy wiring is migrated only by a plan that the user saw, and `vextal` then runs the new release', async () => {
  const { home, expectWiring } = await legacyInstallation();
  const manager = testManager();
  expect(await inspect(manager, 'codex')).toMatchObject({ vextalInstalled: true, codexLegacyMigrationAvailable: true });
  expect((await manager.prepareMaintenanceUpdatePlan('codex')).blockedReason).toContain(
    'Review the legacy integration',
  );
  expect((await preview(manager, 'uninstall', 'codex')).blockedReason).toContain('found exact legacy Codex wiring');
  // Neither the blocked plan nor the blocked preview may have touched a file.
  expectWiring('legacy');

  const { ok, stepResults } = await carryOut(manager, 'update', 'codex');
  expect([ok, stepResults.at(-1)?.stdout]).toEqual([true, expect.stringContaining('reversible backup retained at')]);
  expectWiring('migrated');
  expect(await inspect(manager, 'codex')).toMatchObject({
    vextalVersion: '1.0.0',
    codexLegacyMigrationAvailable: false,
  });
  expect(execFileSync(join(home, LAUNCHER), { env: { HOME: home }, encoding: 'utf8' })).toContain('1.0.0');
});

// Each row has the journal's phase at the kill, words for the title, the effect at which to kill,
// and the wiring that the next inspection must leave. Under "native-pending" it goes either way,
// depending on how far the work had come.
test.each([
  ['native-pending', 'before Codex has the plugin', 'mkdir .*native-marketplaces', 'legacy'],
  ['native-pending', 'amid the backup', 'create .*codex-legacy-.*hooks.json', 'migrated'],
  ['cleanup-prepared', 'amid the first replacement', 'write .*-replacement-', 'legacy'],
  ['mutating', 'while there is no config.toml', 'link .*/config.toml$', 'legacy'],
  ['mutating', 'with two of three files exchanged', 'rename .*/.vextal.vextal-tarrowind-hold', 'legacy'],
  ['committed', 'amid the tidying', 'unlink .*/.hooks.json.vextal-tarrowind-hold', 'migrated'],
] as const)('killed in "%s" %s, the next inspection has one wiring whole', async (expected, _, effect, wiring) => {
  const { phase, expectWiring } = await legacyInstallation();
  // The process ends before it can give an outcome. The phase then shows that the kill came where
  // it was meant to.
  expect(await spawnManager('apply', 'codex', 'update', effect).outcome).toBeUndefined();
  expect(phase()).toBe(expected);

  const manager = testManager();
  expect(await inspect(manager, 'codex')).not.toHaveProperty('inspectionError');
  expectWiring(wiring);
  // What was rolled back must still be fit for a complete update.
  if (wiring === 'legacy') expect(await carryOut(manager, 'update', 'codex')).toMatchObject({ ok: true });
  expectWiring('migrated');
  expect(phase()).toBeUndefined();
});
