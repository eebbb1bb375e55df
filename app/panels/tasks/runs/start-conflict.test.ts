/*
 * Checks the sentence that names the tasks in the way of a refused start. One list of active tasks
 * serves all three codes, so the rows differ only in which tasks count as holders.
 */
import type { ActiveTaskEntry } from '@tarrowind/shared/agent/views/agents.ts';
import { expect, test } from 'vitest';
import { holdersText } from './start-conflict.ts';

const refused = { agentId: 'ann', root: '/work/shop' };

function task(label: string, cwd: string, changes: Partial<ActiveTaskEntry> = {}): ActiveTaskEntry {
  return { label, cwd, runId: label, agentId: 'bo', agentName: 'Bo', cli: true, awaitingApproval: false, ...changes };
}

/**
 * `/work/shopping` merely begins like `/work/shop` and must not count as inside it. The unlabelled
 * task has `cli: false`, so it does not hold the folder, though it does hold the agent. All six
 * hold slots: four are named and two counted.
 */
const active = [
  task('Above', '/work', { awaitingApproval: true }),
  task('Below', '/work/shop/api', { projectName: 'Shop API' }),
  task('Beside', '/work/shopping', { agentId: 'ann' }),
  task('', '/work/shop', { cli: false, agentId: 'ann', agentName: 'Ann' }),
  task('Fifth', '/far'),
  task('Sixth', '/far'),
];

test.each([
  [
    'NATIVE_CLI_WORKSPACE_BUSY',
    'Working in this folder now: “Above” (Bo · work), waiting for your approval; “Below” (Bo · Shop API).',
  ],
  ['NATIVE_AGENT_BUSY', 'This agent is working on: “Untitled task” (Ann).'],
  [
    'NATIVE_TASK_SLOTS_BUSY',
    'Slots are in use by: “Above” (Bo · work), waiting for your approval; “Below” (Bo · Shop API); “Beside” (Bo · shopping); “Untitled task” (Ann); and 2 more.',
  ],
] as const)('%s names those that hold what it needs', (code, text) => {
  expect(holdersText(code, refused, active)).toBe(text);
  expect(holdersText(code, refused, [])).toMatch(/^Tarrowind could not name the task holding it/);
});

test('folders that are written with backslashes lie inside each other too', () => {
  // The project name is taken from the last part of the path, here `api`.
  const inside = [task('Below', 'C:\\shop\\api')];
  expect(holdersText('NATIVE_CLI_WORKSPACE_BUSY', { ...refused, root: 'C:\\shop' }, inside)).toContain('(Bo · api)');
});
