import {
  appendFileSync,
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  unlinkSync,
} from 'node:fs';
import { join } from 'node:path';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { CACHE } from '../codex/testing/codex-files.ts';
import { buildIntegrationServices } from '../services.ts';
import { agentsScene } from '../testing/agents-scene.ts';
import { carryOut, confinedRunner, inspect, laidOutRuntime, preview, testManager } from '../testing/test-manager.ts';

const CLAUDE_CACHE = '.claude/plugins/cache/vextal-ai/vextal';

/**
 * Finds the single archive under an agent's folder. The expectation on the rest makes a second
 * archive fail the test, so callers need not say which one they mean.
 */
function archiveIn(agentFolder: string): string {
  const [name, ...more] = readdirSync(join(agentFolder, 'vextal-tarrowind-backups'));
  expect(more).toEqual([]);
  return join(agentFolder, 'vextal-tarrowind-backups', name!);
}

/** As a manager of dotfiles does. */
function linkAgentFolder(home: string, name: string): void {
  // The target exists before the link and the link before the installation, so the agent writes
  // through it from the start. The link is relative to the home.
  mkdirSync(join(home, 'dotfiles', name), { recursive: true });
  symlinkSync(join('dotfiles', name), join(home, name));
}

test.each([
  ['claude-code', CLAUDE_CACHE, 'plugin uninstall vextal@vextal-ai --scope user --keep-data'],
  ['codex', CACHE, 'plugin remove vextal@vextal --json'],
] as const)('removes the plugin from %s and keeps a copy of it, also behind a link', async (hostId, cache, command) => {
  const { manager, home, agents, install, changes } = await agentsScene();
  // The first part of the cache path is the agent's folder, so
  // '.claude/plugins/cache/vextal-ai/vextal' gives '.claude'.
  linkAgentFolder(home, cache.split('/')[0]!);
  await install(hostId);
  // Read before the removal, because these files are what the archive is compared with.
  const installed = readFiles(join(home, cache, '1.0.0'));
  const result = await carryOut(manager, 'uninstall', hostId);
  // The agent's folder is a link here, while the result names the archive by its real path.
  const archive = archiveIn(realpathSync(agents[hostId].home.folder));
  expect(result.error).toBeUndefined();
  // The note on the archive is the last line of the step's output, after whatever the agent
  // printed.
  expect(result.stepResults[0]?.stdout.split('\n').at(-1)).toBe(`Reversible archive: ${archive}`);
  expect(readFiles(join(archive, 'plugin'))).toEqual(installed);
  expect(changes(hostId)).toEqual([command]);
  expect((await inspect(manager, hostId)).vextalInstalled).toBe(false);
});

test("leaves Codex's running tasks the files that they use, which a new install replaces even if edited", async () => {
  const { manager, home, standIn, install } = await agentsScene();
  await install('codex');
  await standIn.publishPlugin({ version: '1.1.0' });
  await carryOut(manager, 'update', 'codex');
  const cached = readFiles(join(home, CACHE));
  expect((await carryOut(manager, 'uninstall', 'codex')).error).toBeUndefined();
  // The agent no longer lists the plugin, yet the cached files must all still be there, since
  // running tasks go on reading them.
  expect(readFiles(join(home, CACHE))).toEqual(cached);
  expect((await inspect(manager, 'codex')).vextalInstalled).toBe(false);
  // An edited file left over from the removed plugin must not survive: the new install has to
  // bring back the published contents.
  writeFiles(join(home, CACHE), { '1.1.0/package.json': 'edited' });
  expect((await carryOut(manager, 'install', 'codex')).error).toBeUndefined();
  expect(readFiles(join(home, CACHE))).toEqual(cached);
});

test("whatever else lies in Codex's cache after a removal holds up no new install", async () => {
  const { manager, home } = await agentsScene();
  // A stray file and an incomplete version folder, with no plugin installed that could own them.
  writeFiles(join(home, CACHE), { '.DS_Store': '', '0.9.0/half-deleted': '' });
  expect((await carryOut(manager, 'install', 'codex')).error).toBeUndefined();
  expect((await inspect(manager, 'codex')).vextalVersion).toBe('1.0.0');
});

test('does not believe an agent that only says that it has removed it, and goes on updating it', async () => {
  const { home, codex, install } = await agentsScene();
  await install('codex');
  const { engine } = await startEngine({ integrations: buildIntegrationServices }, { managedRuntime: laidOutRuntime });
  // Switched on beforehand, so that the end of the test can show that a failed removal does not
  // switch it off.
  await engine.integrations.setPluginAutoUpdateEnabled('codex', true);
  await engine.integrations.inspectIntegrationsLocal();
  // The command reports success but changes nothing, so only a new look at the inventory can tell.
  codex.fault('plugin remove', { effect: false });
  const { planId } = await engine.plans.createIntegrationPlan('codex', 'uninstall');

  expect(await engine.plans.applyIntegrationPlan(planId)).toMatchObject({
    status: 'failed',
    stepResults: [{ success: false, errorCode: 'NATIVE_UNINSTALL_VERIFY_FAILED' }],
    error: expect.stringMatching(
      /failed: The host plugin manager returned success, but the exact Vextal plugin is still/,
    ),
  });
  // The archive was made before the command ran, so it exists although the removal failed.
  expect(readFiles(join(archiveIn(codex.home.folder), 'plugin'))).toEqual(readFiles(join(home, CACHE, '1.0.0')));
  const settings = JSON.parse(readFileSync(join(home, '.config/vextal/plugin-auto-updates.json'), 'utf8'));
  expect(settings.hosts.codex.enabled).toBe(true);
});

type Scene = Awaited<ReturnType<typeof agentsScene>>;

// Each row gives a name for what changes, the change itself, and the refusal expected from the
// check that notices it.
test.each<[string, (scene: Scene) => unknown, RegExp]>([
  [
    'its version',
    ({ claude }) => claude.home.change({ plugins: { 'vextal@vextal-ai': '1.0.5' } }),
    /plugin changed after the removal preview/,
  ],
  [
    'its marketplace',
    ({ claude }) => claude.home.change({ marketplaces: {} }),
    /marketplace changed after the removal preview/,
  ],
  [
    'one of its files',
    ({ home }) => appendFileSync(join(home, CLAUDE_CACHE, '1.0.0/package.json'), ' '),
    /size changed/,
  ],
  [
    "the agent's program",
    ({ manager }) => manager.setExecutableOverride('claude-code', '/other'),
    /executable changed after/,
  ],
])('leaves the plugin if %s changed after the preview', async (_, change, refusal) => {
  const scene = await agentsScene();
  await scene.install('claude-code');
  const plan = await preview(scene.manager, 'uninstall', 'claude-code');
  await change(scene);
  // The promise rejects, and no failed step is returned, because these checks run before the first
  // step starts.
  await expect(scene.manager.applyPlan(plan)).rejects.toThrow(refusal);
  expect(scene.changes('claude-code')).toEqual([]);
});

test("leaves the plugin if the link for the agent's folder leads elsewhere after the preview", async () => {
  const { manager, home, install, changes } = await agentsScene();
  linkAgentFolder(home, '.claude');
  await install('claude-code');
  const plan = await preview(manager, 'uninstall', 'claude-code');
  // The copy has the same version and the same files, so only the path to which the link leads can
  // give the change away.
  cpSync(join(home, 'dotfiles/.claude'), join(home, 'other'), { recursive: true });
  unlinkSync(join(home, '.claude'));
  symlinkSync('other', join(home, '.claude'));
  await expect(manager.applyPlan(plan)).rejects.toThrow('plugin changed after the removal preview');
  expect(changes('claude-code')).toEqual([]);
});

test('leaves the plugin if no copy of it can be kept', async () => {
  const { manager, home, install, changes } = await agentsScene();
  await install('codex');
  // A plain file stands where the backup folder has to be made, so archiving fails and the removal
  // command must not run.
  writeFiles(home, { '.codex/vextal-tarrowind-backups': 'in the way' });
  expect((await carryOut(manager, 'uninstall', 'codex')).stepResults[0]?.errorCode).toBe('REVERSIBLE_ARCHIVE_FAILED');
  expect(changes('codex')).toEqual([]);
});

test("removes the user's installation beside that of a project, and never the project's", async () => {
  await (await agentsScene()).install('claude-code');
  const manager = testManager({
    // Passes each command on to the confined runner and alters only the answer to Claude Code's
    // plugin list, where it puts a project's installation before the real records. The project's
    // record therefore stays listed after the user's has gone.
    async runner(executable, args, options) {
      const result = await confinedRunner(executable, args, options);
      if (![executable, ...args].join(' ').endsWith('claude plugin list --json')) return result;
      const ofProject = { id: 'vextal@vextal-ai', version: '1.0.0', scope: 'project', enabled: true };
      return { ...result, stdout: JSON.stringify([ofProject, ...JSON.parse(result.stdout)]) };
    },
  });
  // Succeeds although a record is still listed, because the check after the removal leaves out
  // those of projects.
  expect((await carryOut(manager, 'uninstall', 'claude-code')).error).toBeUndefined();
  // Now only the project's installation is left, which is a reason to refuse the preview and not
  // something to remove.
  expect((await preview(manager, 'uninstall', 'claude-code')).blockedReason).toBe(
    'Tarrowind could not safely prepare the Vextal removal: Tarrowind removes only the user-scoped Claude Code Vextal plugin',
  );
});
