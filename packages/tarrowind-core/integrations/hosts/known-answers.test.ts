import { chmodSync, renameSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { layOutRuntime, standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { expect, test, vi } from 'vitest';
import { testManager } from '../testing/test-manager.ts';

const LISTS = ['plugin list --json', 'plugin marketplace list --json'];

test('a quiet inspection starts an agent only when its last answer may not hold; any other asks anew', async () => {
  const { claude, codex } = standInAgents();
  layOutRuntime();
  const marketplace = join(homedir(), 'marketplace');
  const plugin = { name: 'vextal', source: './vextal' };
  writeFiles(marketplace, {
    '.claude-plugin/marketplace.json': JSON.stringify({
      name: 'vextal-ai',
      owner: { name: 'Vextal' },
      plugins: [plugin],
    }),
    'vextal/.claude-plugin/plugin.json': JSON.stringify({ name: 'vextal', version: '1.0.0' }),
    '.agents/plugins/marketplace.json': JSON.stringify({ name: 'vextal', plugins: [] }),
  });
  await claude.run(['plugin', 'marketplace', 'add', marketplace]);

  const manager = testManager();
  // Calls are cleared first, so that only those made by `work` are returned, Claude Code's before
  // Codex's. Sorting keeps the expectations free of the order in which they were made.
  const callsDuring = async (work: () => Promise<unknown>) => {
    for (const agent of [claude, codex]) agent.clearCalls();
    await work();
    return [claude.calls().sort(), codex.calls().sort()];
  };
  const quietly = () => manager.inspectAll({ quietly: true });
  const seen = await manager.inspectAll();
  // Two checks in one: the quiet result equals the ordinary one, and neither agent was started for
  // it.
  expect(await callsDuring(async () => expect(await quietly()).toEqual(seen))).toEqual([[], []]);

  // What fails may well succeed the next time, though nothing has changed.
  claude.fault('plugin list', { exitCode: 1 });
  expect(await manager.inspectAll()).toMatchObject([{ vextalInstalled: null }, {}, {}, {}]);
  claude.fault('plugin list');
  // Only the list that failed is asked again; the version and the marketplace list still hold.
  expect(await callsDuring(quietly)).toEqual([['plugin list --json'], []]);
  // Preparing a plan asks for the marketplaces anew, though the quiet inspection just before was
  // content with the known answer.
  expect(await callsDuring(() => manager.prepareUninstallPlan('claude-code'))).toEqual([[LISTS[1]], []]);

  // Both changes go through the agents' own commands, so the manager is not told and has to notice
  // them itself.
  await claude.run(['plugin', 'install', 'vextal@vextal-ai']);
  await codex.run(['plugin', 'marketplace', 'add', marketplace]);
  const changed = [{ vextalInstalled: true, vextalVersion: '1.0.0' }, { marketplaceConfigured: true }, {}, {}];
  expect(await quietly()).toMatchObject(changed);

  // Only the date is faked, so real timers keep running. An hour later nothing has changed on
  // disk, yet both agents are asked all three questions again: answers also expire with age.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  expect(await callsDuring(quietly)).toEqual(Array(2).fill(['--version', ...LISTS]));
});

test('a quiet inspection notices what agy has installed at a terminal', async () => {
  const { agy } = standInAgents();
  const manager = testManager();
  await manager.inspectAll();
  writeFiles(homedir(), { 'vextal/plugin.json': '{"name":"vextal"}' });
  await agy.run(['plugin', 'install', join(homedir(), 'vextal')]);
  const installed = { vextalInstalled: true, vextalEnabled: true };
  expect(await manager.inspectAll({ quietly: true })).toMatchObject([{}, {}, {}, installed]);
});

test('a quiet inspection notices a program that was replaced', async () => {
  const program = join(homedir(), 'bin', 'claude');
  // The new script is made executable under another name and then renamed over the old one, so the
  // path stays the same while the file behind it is a different one.
  const publish = (version: string) => {
    writeFiles(homedir(), { 'bin/new': `#!/bin/sh\necho ${version}\n` });
    chmodSync(join(homedir(), 'bin', 'new'), 0o755);
    renameSync(join(homedir(), 'bin', 'new'), program);
  };
  publish('2.0.0');
  const manager = testManager({ executableOverrides: { 'claude-code': program } });
  expect(await manager.inspectAll()).toMatchObject([{ hostVersion: '2.0.0' }, {}, {}, {}]);
  publish('2.0.1');
  // The path and arguments are those of the first inspection, so only the replaced file can show
  // that the known version no longer holds.
  expect(await manager.inspectAll({ quietly: true })).toMatchObject([{ hostVersion: '2.0.1' }, {}, {}, {}]);
});
