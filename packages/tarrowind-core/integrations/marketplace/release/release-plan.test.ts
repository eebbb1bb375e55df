import { existsSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { agentFailures, agentFolderOutside } from '@tarrowind/shared/failures/plugins.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { CACHE } from '../../codex/testing/codex-files.ts';
import { agentsScene } from '../../testing/agents-scene.ts';
import { inspect, testManager } from '../../testing/test-manager.ts';

/**
 * Output for the agent's marketplace list that names a GitHub repository as the source, in place
 * of a local release folder.
 */
const registeredAt = (repo: string) => ({ stdout: JSON.stringify([{ name: 'vextal-ai', source: 'github', repo }]) });

test.each(['wrong-byte', 'other-key', 'expired', 'unlisted'] as const)(
  'a release with the fault %s leaves nothing',
  async (fault) => {
    const { manager, standIn, releaseRoot, temporaryFiles, changes } = await agentsScene();
    await standIn.publishPlugin({ version: '1.1.0', fault });
    expect(await manager.prepareInstallPlan('claude-code')).toMatchObject({
      status: 'blocked',
      steps: [],
      blockedCode: 'RELEASE_UNAVAILABLE',
      blockedReason: expect.stringMatching(/^Could not prepare the verified release: \w/),
    });
    expect(existsSync(releaseRoot('claude-code'))).toBe(false);
    // Preparing is only a preview: even a release that fails verification must leave no temporary
    // download and must have run no changing command of the agent.
    expect([...temporaryFiles(), ...changes('claude-code')]).toEqual([]);
  },
);

test('refuses a downgrade', async () => {
  const { manager, standIn, install, temporaryFiles } = await agentsScene();
  await install('codex');
  await standIn.publishPlugin({ version: '0.9.0' });
  expect((await manager.prepareUpdatePlan('codex')).blockedReason).toBe(
    'Could not prepare the verified release: The signed release would downgrade this integration.',
  );
  // The older release was already fetched when the versions were compared, so the refusal has to
  // clean it up.
  expect(temporaryFiles()).toEqual([]);
});

test('an update that nobody previews neither installs nor turns on nor leaves the Git marketplace; one that is previewed does', async () => {
  const { manager, claude, install } = await agentsScene();
  const unattended = async () => (await manager.prepareMaintenanceUpdatePlan('claude-code')).blockedReason;
  expect(await unattended()).toBe('Automatic updates never perform a first install.');
  await install('claude-code');
  // From here the plugin counts as installed but registered from Git, which gets the maintenance
  // plan past the first-install refusal and on to the next one.
  claude.fault('plugin marketplace list', registeredAt('vextal-ai/vextal-claude-plugin'));
  expect(await unattended()).toBe('Open Tarrowind to preview the switch to Git-free updates.');
  expect((await inspect(manager, 'claude-code')).nativeMarketplaceMigrationAvailable).toBe(true);

  const { steps } = await manager.prepareUpdatePlan('claude-code');
  // The first step stages the release and its second argument is the new folder. The old source is
  // neither null nor that folder, so it is removed first; that is why the last command is an
  // install and not an update.
  expect(steps.slice(1).map(({ args }) => args.join(' '))).toEqual([
    'plugin marketplace remove vextal-ai --scope user',
    `plugin marketplace add ${steps[0]?.args[1]} --scope user`,
    'plugin install vextal@vextal-ai --scope user',
  ]);

  // The plan looks for a disabled plugin before it asks where the marketplace is registered, so
  // turnedOff is the sentence expected now.
  await claude.run(['plugin', 'disable', 'vextal@vextal-ai']);
  expect(await manager.prepareMaintenanceUpdatePlan('claude-code')).toMatchObject({
    status: 'blocked',
    sentence: agentFailures['claude-code'].turnedOff,
  });
});

test("names CODEX_HOME when that leads out of the home, where Codex's files are not ours to change", async () => {
  await agentsScene();
  // Set before testManager builds a new manager, so that this one starts with the folder outside
  // the home.
  process.env.CODEX_HOME = temporaryFolder();
  expect(await testManager().prepareInstallPlan('codex')).toMatchObject({
    status: 'blocked',
    sentence: agentFolderOutside.of({ agent: 'Codex', place: 'CODEX_HOME' }),
  });
});

test("names what in Codex's cache could not be put back after an update", async () => {
  const { manager, home, standIn, install } = await agentsScene();
  await install('codex');
  await standIn.publishPlugin({ version: '1.1.0' });
  // One link lies inside a version's folder, the other directly beside the version folders; both
  // must be named by their full path.
  for (const odd of ['1.0.0/skills/mine', '.DS_Store']) {
    const attentionPath = join(home, CACHE, odd);
    symlinkSync(home, attentionPath);
    const blocked = { status: 'blocked', sentence: agentFailures.codex.blocked, attentionPath };
    expect(await manager.prepareUpdatePlan('codex')).toMatchObject(blocked);
  }
});

test("touches no marketplace that is somebody else's, or of which the agent prints garbage", async () => {
  const { manager, claude } = await agentsScene();
  // A foreign owner and unreadable output end in the same refusal: an owner that cannot be
  // established is treated like a wrong one.
  for (const fault of [registeredAt('someone/else'), { stdout: '<html>{[' }]) {
    claude.fault('plugin marketplace list', fault);
    expect(await manager.prepareInstallPlan('claude-code')).toMatchObject({
      blockedCode: 'INSPECTION_REQUIRED',
      blockedReason: 'Tarrowind could not verify the Vextal marketplace owner. Recheck the agent.',
    });
  }
});
