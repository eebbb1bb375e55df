import type { IntegrationPlan } from '@tarrowind/shared/app-records/integrations.ts';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { expect, test } from 'vitest';
import { attentionPathOf, withPlanAttention } from './attention-path.ts';

const HOME = "/home/Robin O'Hara (work)";

test.each([
  [`Cursor legacy file is unsafe: ${HOME}/.cursor/my rules.mdc`, '.cursor/my rules.mdc'],
  [`Changed: ${HOME}/.cursor/mcp.json; changed too: ${HOME}/.cursor/hooks.json`, '.cursor/mcp.json'],
  [`The journal is invalid: no JSON (${HOME}/.gemini/.journal.json)`, '.gemini/.journal.json'],
  [`EACCES: permission denied, opendir '${HOME}/.cursor/plugins/cache'`, '.cursor/plugins/cache'],
  ['Cursor .cursor/hooks.json is invalid JSON; Tarrowind left it untouched', '.cursor/hooks.json'],
  ['Cursor marketplace cache entry is unsafe: /elsewhere/.cursor/x', 'the/folder'],
])('%s', async (refusal, path) => {
  expect(await attentionPathOf(refusal, HOME, 'the/folder')).toBe(`${HOME}/${path}`);
});

test.each([
  ['a full disk', { sentence: appFailures.diskFull, blockedReason: `ENOSPC: no space left, write '${HOME}/tmp/x'` }],
  ['a folder of our own', { blockedReason: `The runtime is damaged: ${HOME}/.config/vextal/runtimes` }],
])('%s is nothing that somebody could clear out of the way', async (_, refusal) => {
  const plan = { hostId: 'cursor', status: 'blocked', ...refusal } as IntegrationPlan;
  expect(await withPlanAttention(plan, HOME)).toEqual(plan);
});
