/*
 * Pins down the setup rules as tables of cases, then the store that saves their results. The rule
 * tests call pure functions and need no disk, while each store test works in a temporary folder of
 * its own. Both state progress as differences from the default, so a row shows only the fields
 * that matter to it.
 */
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { describe, expect, test } from 'vitest';
import type { SetupProgress } from '../../windows/bridge/records/setup.ts';
import { type AgentFacts, applySetupAction, defaultSetupProgress, revalidateSetupProgress } from './progress.ts';
import { SetupProgressStore } from './progress-store.ts';

type Fields = Partial<SetupProgress>;

const progress = (fields: Fields): SetupProgress => ({ ...defaultSetupProgress(), ...fields });

// Each row is the request, the progress before and the progress after. An empty last column means
// the plain default, so `restart` must drop the put-off agents and the link as well as the step.
// Putting off `codex` a second time moves it behind `cursor` instead of listing it twice.
test.each<[Record<string, unknown>, Fields, Fields]>([
  [{ action: 'restart' }, { step: 'complete', deferredHosts: ['codex'], linkedRoot: '/a' }, {}],
  [{ action: 'start' }, {}, { step: 'agents' }],
  [{ action: 'agents-done' }, { step: 'agents' }, { step: 'projects' }],
  [{ action: 'back-projects' }, { step: 'complete' }, { step: 'projects' }],
  [{ action: 'defer-project' }, { linkedRoot: '/a' }, { step: 'review', projectDeferred: true }],
  [{ action: 'project-linked', root: '/a' }, { projectDeferred: true }, { step: 'review', linkedRoot: '/a' }],
  [{ action: 'complete' }, { step: 'review' }, { step: 'complete' }],
  [
    { action: 'defer-host', host: 'codex' },
    { deferredHosts: ['codex', 'cursor'] },
    { deferredHosts: ['cursor', 'codex'] },
  ],
  [{ action: 'include-host', host: 'codex' }, { deferredHosts: ['codex', 'cursor'] }, { deferredHosts: ['cursor'] }],
])('%j moves %j to %j', (action, before, after) => {
  expect(applySetupAction(progress(before), action)).toEqual(progress(after));
});

// `constructor` is a name that plain objects inherit, so a lookup with `in` would wrongly take it
// for an agent.
test.each([
  [{ action: 'complete' }, 'Review setup before finishing.'],
  [{ action: 'project-linked', root: 'code/app' }, 'Choose a local folder.'],
  [{ action: 'defer-host', host: 'constructor' }, 'Unknown agent.'],
  [{ action: 'skip' }, 'Unknown setup action.'],
])('%j is refused', (action, sentence) => {
  // The step is `projects`, which is what makes `complete` fail. The other requests are refused at
  // any step.
  expect(() => applySetupAction(progress({ step: 'projects' }), action)).toThrow(sentence);
});

// The columns are the saved progress, what differs in the agent, whether the linked folder still
// counts, and the fields expected to change. In the first row both the plugin and the link are
// lost: the agent step wins, and `/a` stays saved.
test.each<[string, Fields, Partial<AgentFacts>, boolean, Fields]>([
  ['a plugin was removed', { step: 'review', linkedRoot: '/a' }, { vextalInstalled: false }, false, { step: 'agents' }],
  ['a plugin cannot be proven', { step: 'projects' }, { vextalInstalled: null }, true, { step: 'agents' }],
  ['an inspection failed', { step: 'projects' }, { inspectionError: 'No answer.' }, true, { step: 'agents' }],
  ['that agent was put off', { step: 'review', deferredHosts: ['codex'] }, { vextalInstalled: false }, true, {}],
  ['that agent is not there', { step: 'review' }, { detected: false, vextalInstalled: false }, true, {}],
  ['the link is gone', { step: 'review', linkedRoot: '/a' }, {}, false, { step: 'projects', linkedRoot: null }],
  ['the project was put off', { step: 'review', projectDeferred: true }, {}, false, {}],
  ['setup is complete', { step: 'complete' }, { vextalInstalled: false }, false, {}],
])('revalidation when %s', (_, saved, agent, linkedRootValid, change) => {
  // Without overrides the one agent is present and has its plugin, so a row fails on nothing but
  // what it names.
  const agents: AgentFacts[] = [{ hostId: 'codex', detected: true, vextalInstalled: true, ...agent }];
  expect(revalidateSetupProgress(progress(saved), { agents, linkedRootValid })).toEqual(
    progress({ ...saved, ...change }),
  );
});

describe('the store', () => {
  const newStore = () => new SetupProgressStore(join(temporaryFolder(), 'setup-progress'));
  // Starts from the `review` step, so a fallback to the default shows up as a step of `welcome`.
  const saved = (fields: object) => JSON.stringify({ ...progress({ step: 'review' }), ...fields });

  // A broken step, version, agent list or flag discards everything. A relative folder costs only
  // the link: the last row keeps `review`, and its unknown key is gone.
  test.each<[string, Fields]>([
    ['{"version":1,', {}],
    [saved({ version: 2 }), {}],
    [saved({ step: 'done' }), {}],
    [saved({ deferredHosts: ['codex', 'windsurf'] }), {}],
    [saved({ projectDeferred: 0 }), {}],
    [saved({ linkedRoot: 'code/app', extra: 1 }), { step: 'review' }],
  ])('reads %s as %j', async (text, fields) => {
    const store = newStore();
    await replaceFile(store.file('ann'), text);
    expect(await store.read('ann')).toEqual(progress(fields));
  });

  test('applies quick changes in order, past a refused one, for their identity alone', async () => {
    const store = newStore();
    // Started together, without waiting between them. `complete` is refused because the step is
    // still `welcome`, and `start` must then run as if nothing had happened.
    const actions = [{ action: 'defer-host', host: 'codex' }, { action: 'complete' }, { action: 'start' }];
    const results = await Promise.allSettled(actions.map((action) => store.update('ann', action)));

    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled']);
    // Compares the text itself, so the order of the keys counts too.
    expect(readFileSync(store.file('ann'), 'utf8')).toBe(saved({ step: 'agents', deferredHosts: ['codex'] }));
    // The mask drops the file type bits and leaves the permissions: read and write for the owner
    // alone.
    expect(statSync(store.file('ann')).mode & 0o777).toBe(0o600);
    expect(await store.read('bob')).toEqual(defaultSetupProgress());
  });

  test('does not take an unreadable file, or nobody, for a fresh start', async () => {
    const store = newStore();
    // A folder in the file's place makes the read fail with something other than "not found".
    mkdirSync(store.file('ann'), { recursive: true });
    await expect(store.read('ann')).rejects.toThrow('EISDIR');
    await expect(store.read('')).rejects.toThrow('Sign in before saving setup.');
  });
});
