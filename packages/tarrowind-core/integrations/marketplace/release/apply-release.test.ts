import { execFileSync } from 'node:child_process';
import { appendFileSync, chmodSync, existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { AGENT_SCRIPT } from '@tarrowind/stand-ins/agents/search-path.ts';
import { describe, expect, test } from 'vitest';
import { CACHE } from '../../codex/testing/codex-files.ts';
import { ReleaseSource } from '../../releases/release-source.ts';
import { agentsScene } from '../../testing/agents-scene.ts';
import { settingsCameFrom } from '../../testing/settings-from-elsewhere.ts';
import { spawnManager } from '../../testing/spawn-manager.ts';
import { carryOut, inspect, testManager } from '../../testing/test-manager.ts';

/**
 * Ends the error of a failed plan, unless the cache could not be put back: then `cache.trouble`
 * takes the place of the whole text.
 */
const PRESERVED = ' Previous release files are preserved; retry with a fresh preview.';
/**
 * Stands in the home while a Codex cache is being protected. Its absence shows that the protection
 * was ended properly.
 */
const RECORD = '.config/vextal/native-cache-backups/active-codex.json';

/**
 * Modes are compared along with the text, because a restored hook or command that lost its
 * executable bit would have the right content and still not run.
 */
const withModes = (folder: string) =>
  Object.entries(readFiles(folder)).map(([name, text]) => [name, statSync(join(folder, name)).mode, text]);

describe('Claude Code', () => {
  test("takes the published files in three steps, and keeps the user's settings", async () => {
    const { manager, home, activeRelease, changes, temporaryFiles } = await agentsScene();
    writeFiles(home, { '.claude/settings.json': '{"theme":"dark"}' });
    const plan = await manager.prepareInstallPlan('claude-code');
    const release = plan.steps[0]?.args[1];
    expect(plan).toMatchObject({
      targetVersion: '1.0.0',
      restartRequired: true,
      delivery: 'verified-local-marketplace',
    });
    // Preparing a plan only names the release folder; the first step creates it.
    expect(existsSync(release!)).toBe(false);

    const { stepResults, error } = await manager.applyPlan(plan);
    expect(error).toBeUndefined();
    // Three steps but two calls below: the first one copies the release and asks nothing of the
    // agent.
    expect(stepResults.map(({ success }) => success)).toEqual([true, true, true]);
    expect(changes('claude-code')).toEqual([
      `plugin marketplace add ${release} --scope user`,
      'plugin install vextal@vextal-ai --scope user',
    ]);
    expect(activeRelease('claude-code')).toBe(release);
    expect(temporaryFiles()).toEqual([]);
    expect(JSON.parse(readFileSync(join(home, '.claude/settings.json'), 'utf8')).theme).toBe('dark');

    const { files } = await new ReleaseSource(undefined, process.platform).marketplaceArtifact('claude-code');
    // The marketplace also holds files outside `vextal/`. Only those within it are the plugin, and
    // the cache has them without that prefix.
    const published = files.flatMap(({ relativePath, bytes }) =>
      relativePath.startsWith('vextal/') ? [[relativePath.slice('vextal/'.length), bytes.toString()]] : [],
    );
    expect(readFiles(join(home, '.claude/plugins/cache/vextal-ai/vextal/1.0.0'))).toEqual(
      Object.fromEntries(published),
    );
  });

  test('is updated although its install keeps the old version, also after an update that broke off', async () => {
    const { manager, standIn, claude, install, activeRelease } = await agentsScene();
    await install('claude-code');
    const old = activeRelease('claude-code');
    await standIn.publishPlugin({ version: '1.1.0' });
    // Strikes after the old registration was removed, so the update breaks off with neither
    // registration in order.
    claude.fault('plugin marketplace add', { exitCode: 1, stderr: 'Broke off.' });
    const failed = await carryOut(manager, 'update', 'claude-code');
    // The three results are the copy, the removal and the failed registration. A failed step is
    // recorded before the plan ends.
    expect(failed).toMatchObject({ status: 'failed', error: `Broke off.${PRESERVED}`, stepResults: { length: 3 } });
    expect(activeRelease('claude-code')).toBe(old);

    // Without a second argument the fault is lifted. The retry then meets a marketplace already
    // removed, whose second removal is a failure that `mayFail` lets pass.
    claude.fault('plugin marketplace add');
    expect((await carryOut(manager, 'update', 'claude-code')).error).toBeUndefined();
    expect((await inspect(manager, 'claude-code')).vextalVersion).toBe('1.1.0');
    expect(activeRelease('claude-code')).toMatch(/\/1\.1\.0-/);
    // The old release folder outlives a successful update as well, since the agent may still have
    // it registered.
    expect(existsSync(old)).toBe(true);
  });

  test("keeps the plugin's data through an update when it has a configuration folder of its own", async () => {
    const { standIn, home } = await agentsScene();
    const folder = join(home, 'elsewhere');
    process.env.CLAUDE_CONFIG_DIR = folder;
    // Built after the variable is set, so that it cannot have taken up the environment from
    // before.
    const manager = testManager();
    await carryOut(manager, 'install', 'claude-code');
    writeFiles(folder, { 'plugins/data/vextal-vextal-ai/notes': 'mine' });
    await standIn.publishPlugin({ version: '1.1.0' });
    expect((await carryOut(manager, 'update', 'claude-code')).error).toBeUndefined();
    expect(readFiles(join(folder, 'plugins/data'))).toEqual({ 'vextal-vextal-ai/notes': 'mine' });
  });

  test('repeats a release by its update, or by its install if the plugin is disabled', async () => {
    const { manager, claude, install, changes } = await agentsScene();
    await install('claude-code');
    expect((await carryOut(manager, 'update', 'claude-code')).ok).toBe(true);
    await claude.run(['plugin', 'disable', 'vextal@vextal-ai']);
    expect((await carryOut(manager, 'update', 'claude-code')).ok).toBe(true);
    // The second word of each call. A new registration would show up as `marketplace`, so this
    // also proves that repeating a release leaves the registration as it is.
    expect(changes('claude-code').map((call) => call.split(' ')[1])).toEqual(['update', 'disable', 'install']);
  });

  test('is left alone if it changed after the preview', async () => {
    const { manager, standIn, claude, install, changes, releaseRoot } = await agentsScene();
    await install('claude-code');
    await standIn.publishPlugin({ version: '1.1.0' });
    const plan = await manager.prepareUpdatePlan('claude-code');
    // Now the plugin's facts differ from those kept at the preview, which `assertAsPreviewed`
    // finds before the first step; hence no step results.
    claude.home.change({ plugins: { 'vextal@vextal-ai': '1.0.5' } });
    expect(await manager.applyPlan(plan)).toMatchObject({
      stepResults: [],
      error: `The agent changed after the preview. Recheck and prepare a new preview.${PRESERVED}`,
    });
    expect(changes('claude-code')).toEqual([]);
    // A copied 1.1.0 would be a third entry.
    expect(readdirSync(releaseRoot('claude-code'))).toHaveLength(2);
  });

  test('takes a legacy vextal command along, which then needs no Node on the PATH', async () => {
    const { manager, home } = await agentsScene();
    // This old script looks for `node` on the PATH, so with the PATH used below it could not
    // start.
    const legacy = `#!/bin/sh\nexec node "${home}/.vextal/claude/marketplace/vextal/dist/cli/main.js" "$@"\n`;
    writeFiles(home, { '.local/bin/vextal': legacy });
    process.env.CLAUDE_CONFIG_DIR = join(home, 'elsewhere');
    const result = await carryOut(testManager(), 'install', 'claude-code');
    // The launcher comes last because it is replaced only after the agent has confirmed the
    // release.
    expect(result.stepResults.at(-1)).toMatchObject({ success: true, step: { kind: 'managed-launcher' } });
    const env = { HOME: home, PATH: '/nowhere' };
    expect(execFileSync(join(home, '.local/bin/vextal'), { env, encoding: 'utf8' })).toContain('1.0.0');
    // Once replaced, the command is no longer taken for a legacy one, and a new plan leaves the
    // step out.
    expect((await manager.prepareInstallPlan('claude-code')).steps.map(({ kind }) => kind)).not.toContain(
      'managed-launcher',
    );
  });
});

describe('an agent that does not do as it is told', () => {
  // The lying agent reports success without any effect, so each step passes and only the final
  // confirmation catches it. The silent one gives a blank `stderr`, which is trimmed to nothing,
  // and no error code, so the general message is used.
  test.each([
    ['lies', { effect: false }, 'The agent has not confirmed this release is installed. Recheck to resume.'],
    ['fails without a word', { exitCode: 2, stderr: ' ' }, 'The agent could not activate Vextal.'],
  ])('%s', async (_, fault, message) => {
    const { manager, codex, releaseRoot, temporaryFiles } = await agentsScene();
    codex.fault('plugin add', fault);
    expect(await carryOut(manager, 'install', 'codex')).toMatchObject({ ok: false, error: message + PRESERVED });
    // `active.json` must not name a release that the agent has not confirmed.
    expect(readdirSync(releaseRoot('codex'))).not.toContain('active.json');
    expect(temporaryFiles()).toEqual([]);
  });

  test('hangs', async () => {
    const { manager, codex } = await agentsScene({ applyTimeoutMs: 200 });
    // Ten minutes against a limit of 200 ms: the step can end in time only by being cut off.
    codex.fault('plugin marketplace add', { delayBeforeMs: 600_000 });
    expect((await carryOut(manager, 'install', 'codex')).stepResults.at(-1)?.errorCode).toBe('ETIMEDOUT');
  });
});

describe('Codex', () => {
  // Leaves 1.0.0 installed and 1.1.0 published, with a picture of the old cache folder taken
  // before the update can touch it.
  async function aboutToUpdate() {
    const scene = await agentsScene();
    await scene.install('codex');
    const oldFolder = join(scene.home, CACHE, '1.0.0');
    // An unusual mode, so that a restore which merely sets common ones would be noticed.
    chmodSync(join(oldFolder, 'dist/cli/main.js'), 0o751);
    await scene.standIn.publishPlugin({ version: '1.1.0' });
    return { ...scene, oldFolder, old: withModes(oldFolder) };
  }

  test('keeps the version that running tasks use', async () => {
    const { manager, home, old, oldFolder } = await aboutToUpdate();
    expect((await carryOut(manager, 'update', 'codex')).error).toBeUndefined();
    // Codex itself deletes 1.0.0 when it adds 1.1.0, so its presence here is the work of
    // `CacheProtection`.
    expect(readdirSync(join(home, CACHE))).toEqual(['1.0.0', '1.1.0']);
    expect(withModes(oldFolder)).toEqual(old);
    expect(existsSync(join(home, RECORD))).toBe(false);
    expect((await inspect(manager, 'codex')).vextalVersion).toBe('1.1.0');
  });

  test('gets that version back at the next inspection if the app is killed when Codex has just deleted it', async () => {
    const { home, codex, old, oldFolder } = await aboutToUpdate();
    // Holds the command open after it has done its work. The app is still waiting for it then, and
    // has not reached `cache.restore()`.
    codex.fault('plugin add', { delayAfterMs: 600_000 });
    const app = spawnManager('apply', 'codex', 'update');
    // Killing the app any earlier could hit it before the deletion, and there would be nothing to
    // recover.
    await expect.poll(() => codex.calls('effect')).toContain('plugin add vextal@vextal');
    await app.kill();
    // The agent is a process of its own and would otherwise linger for the rest of its ten
    // minutes.
    process.kill(codex.log().at(-1)!.pid, 'SIGKILL');
    // Proves that the folder was really gone, without which the recovery below would show nothing.
    expect(existsSync(oldFolder)).toBe(false);

    // A new process knows nothing of the killed one, so it can work only from what that one left
    // on disk.
    expect(await spawnManager('inspect', 'codex').outcome).not.toHaveProperty('inspectionError');
    expect(withModes(oldFolder)).toEqual(old);
    expect(existsSync(join(home, RECORD))).toBe(false);
  });

  test('gets it back too when its command fails after deleting it', async () => {
    const { manager, home, codex, old, oldFolder } = await aboutToUpdate();
    // The command does its work and then reports failure. `perform` restores the cache before the
    // result is judged, so the files return all the same.
    codex.fault('plugin add', { exitCode: 1, effect: true });
    expect((await carryOut(manager, 'update', 'codex')).status).toBe('failed');
    expect(withModes(oldFolder)).toEqual(old);
    expect(existsSync(join(home, RECORD))).toBe(false);
  });

  test('repeats a release only over the same files', async () => {
    const { manager, home, install } = await agentsScene();
    await install('codex');
    expect((await carryOut(manager, 'update', 'codex')).error).toBeUndefined();
    // One changed file is enough: its hash no longer matches that of the release, though the
    // version is still 1.0.0.
    appendFileSync(join(home, CACHE, '1.0.0/dist/cli/main.js'), '// changed');
    expect(await carryOut(manager, 'update', 'codex')).toMatchObject({
      stepResults: [],
      error: `A release cannot reuse a cached Codex version with different files${PRESERVED}`,
    });
    // The backup is made before the files are compared, so the refusal comes with a recovery
    // already begun, which `finishAfterFailure` has to end.
    expect(existsSync(join(home, RECORD))).toBe(false);
  });
});

describe.each(['claude-code', 'codex'] as const)('%s, when its registered folder is gone,', (hostId) => {
  test.each(['1.0.0', '1.1.0'])('is offered an install, and mended by that of %s', async (version) => {
    const { manager, standIn, install, activeRelease, changes } = await agentsScene();
    await install(hostId);
    rmSync(activeRelease(hostId), { recursive: true });
    expect((await inspect(manager, hostId)).vextalInstalled).toBe(false);
    if (version !== '1.0.0') await standIn.publishPlugin({ version });
    expect((await carryOut(manager, 'install', hostId)).error).toBeUndefined();
    // The same version goes back to the folder already registered, so nothing is removed. 1.1.0
    // lies in another folder, and the old registration has to go first.
    expect(changes(hostId).some((call) => call.startsWith('plugin marketplace remove'))).toBe(version !== '1.0.0');
    expect(await inspect(manager, hostId)).toMatchObject({ vextalVersion: version, vextalEnabled: true });
  });

  // A path with a space in each of the two styles; one is mended by an install, the other by an
  // update.
  test.each([
    ['/Users/ada lovelace', 'install'],
    ['C:\\Users\\Ada Lovelace', 'update'],
  ] as const)('since its settings came from %s, is mended by an %s', async (otherHome, action) => {
    const { manager, agents, install } = await agentsScene();
    await install(hostId);
    const installed = await inspect(manager, hostId);
    settingsCameFrom(otherHome, agents[hostId].home.folder);
    expect(await inspect(manager, hostId)).toMatchObject({ vextalInstalled: false });
    expect((await carryOut(manager, action, hostId)).error).toBeUndefined();
    // The whole inspection must be as before, not just the version.
    expect(await inspect(manager, hostId)).toEqual(installed);
  });
});

test('an agent that is a Node script is run by the included runtime, with no other Node in reach', async () => {
  const { home, codex } = await agentsScene();
  // Puts `codex` before the agent's own arguments: `plugin add` reaches the shared script as
  // `codex plugin add`.
  const script = `#!/usr/bin/env node\nprocess.argv.splice(2, 0, 'codex');\nimport('${AGENT_SCRIPT}');\n`;
  writeFiles(home, { '.local/bin/codex': script });
  chmodSync(join(home, '.local/bin/codex'), 0o755);
  process.env.PATH = '/usr/bin:/bin';
  const manager = testManager();
  const plan = await manager.prepareInstallPlan('codex');
  // Step 0 is the copy, so step 1 is the first that starts the agent. Its executable is the
  // runtime and not the script, whose first line would need a `node` on the PATH.
  expect(plan.steps[1]?.executable).toMatch(/runtimes\/.*\/node$/);
  expect((await manager.applyPlan(plan)).error).toBeUndefined();
  expect(codex.calls()).toContain('plugin add vextal@vextal');
});
