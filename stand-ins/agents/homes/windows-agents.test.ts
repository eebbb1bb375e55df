import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { IntegrationManager } from '@tarrowind/core/integrations/integration-manager.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { AGENT_VERSIONS } from '../agent-versions.ts';
import { withWindowsAgents } from './windows-agents.ts';

test("the app finds all four by the rules of Windows, where the person's own would come first", async () => {
  const own = join(homedir(), 'own');
  writeFiles(own, { 'claude.exe': '' });
  const env = withWindowsAgents({ Path: `${own};C:\\Windows` }, homedir());
  expect(env).toEqual({ Path: `${homedir()}/AppData/Roaming/npm;${dirname(process.execPath)};C:\\Windows` });

  const runtime = { state: 'ready', executable: process.execPath, version: process.versions.node } as const;
  const manager = new IntegrationManager({ platform: 'win32', env, managedRuntime: async () => runtime });
  const found = (await manager.inspectAll()).map(({ hostId, detected, hostVersion }) => [
    hostId,
    detected,
    hostVersion,
  ]);
  const { claude, codex, cursor } = AGENT_VERSIONS;
  expect(found).toEqual([
    ['claude-code', true, claude],
    ['codex', true, codex],
    ['cursor', true, cursor],
    ['antigravity', true, null],
  ]);
});
