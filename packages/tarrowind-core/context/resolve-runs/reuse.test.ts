/*
 * Checks how a run that the hook began is found again by the agent's tools, by scope and task or
 * by its reference. Scripted runs play the service, so each test decides when the fast and full
 * phases arrive, and a restart forces the run to be read from disk. Time is moved by setting the
 * system clock, always forwards, so within a test the later expectations build on the earlier
 * ones.
 */
import { readdir } from 'node:fs/promises';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { describe, expect, test, vi } from 'vitest';
import { reply } from '../../engine/api/testing/recording-service.ts';
import type { ResolveContext, ServiceAccess } from './context-provider.ts';
import { fullPayload, type ScriptedRuns, scriptedRuns } from './testing/scripted-runs.ts';

/**
 * Untidy on purpose: the blanks around session and task and the slash after the folder must not
 * keep the run from being found.
 */
const asked = {
  account_id: 'own',
  project_id: 'shop',
  host: 'codex',
  session_id: ' s1 ',
  task: ' Fix the cart\n',
  cwd: '/shop/',
  request_profile: 'codex-hook-v1:tokens=2200',
};
const reuse = (runs: ScriptedRuns, changes: object = {}) => runs.coordinator.reuse({ ...asked, ...changes });

describe.each(['in memory', 'on disk'])('a run %s', (where) => {
  async function oneRun() {
    const runs = await scriptedRuns();
    const turn = await runs.finished();
    await runs.deliver(turn.ref, 'hot');
    const statusOf = async (changes: object) => {
      // Restarting before every call makes each lookup begin from the files, not from what an
      // earlier one brought back into memory.
      if (where === 'on disk') await runs.restart();
      return (await reuse(runs, changes)).status;
    };
    return { runs, statusOf, ...turn };
  }

  test('is found by its scope and task for a minute', async () => {
    const { runs, ref, statusOf } = await oneRun();
    // Another task or profile in the same scope is a mismatch, another scope a miss. The task
    // padded to 4001 characters would match once trimmed, but is refused for its length before any
    // search.
    for (const [changes, status] of [
      [{ task: 'Another' }, 'mismatch'],
      [{ request_profile: 'other' }, 'mismatch'],
      [{ account_id: 'team' }, 'miss'],
      [{ project_id: null }, 'miss'],
      [{ session_id: 's2' }, 'miss'],
      [{ session_id: undefined }, 'miss'],
      [{ cwd: 'shop' }, 'miss'],
      [{ workspace_signals: { git_remote: 'host/a' } }, 'miss'],
      [{ task: asked.task.padEnd(4001) }, 'miss'],
      [{}, 'reused'],
    ] as const) {
      expect(await statusOf(changes), JSON.stringify(changes)).toBe(status);
    }
    expect(await reuse(runs)).toMatchObject({
      resolve_id: ref.resolve_id,
      session_id: 's1',
      phase: 'full',
      output_capped: false,
      result: { bundle: { required_core: [], memory: [{ id: 'a' }, { id: 'b' }] } },
    });
    // A second turn with the same session and task leaves two runs that fit, and neither is
    // preferred.
    await runs.finished({ turn_id: 't2' });
    expect(await statusOf({})).toBe('ambiguous');
    // One second past the window of 60.
    vi.setSystemTime(Date.now() + 61_000);
    expect(await statusOf({})).toBe('miss');
  });

  test('is found by its reference for as long as it lives, without its session', async () => {
    const { runs, reference, statusOf } = await oneRun();
    const by = (hook_resolve_ref: string, changes = {}) => statusOf({ session_id: null, hook_resolve_ref, ...changes });
    // Far beyond the one-minute window, which limits only the search by scope. One more minute,
    // further down, ends the life of the run.
    vi.setSystemTime(Date.now() + 14 * 60_000);
    // Swaps the last character for one that surely differs, so the reference keeps its form and
    // only the token is wrong.
    expect(await by(reference.slice(0, -1) + (reference.endsWith('a') ? 'b' : 'a'))).toBe('mismatch');
    expect(await by(reference, { task: 'Another' })).toBe('mismatch');
    expect(await by(reference, { cwd: '/other' })).toBe('mismatch');
    // This does not have the form of a reference, so it counts as none; without a session either,
    // the request is a miss.
    expect(await by(`../${reference}`)).toBe('miss');
    // Only the id is put in capitals, because the token is compared exactly.
    expect(await by(` ${reference.replace(/^[^.]+/, (id) => id.toUpperCase())}\n`)).toBe('reused');
    vi.setSystemTime(Date.now() + 60_000);
    expect(await by(reference)).toBe('mismatch');
    // Apart from delivery reports, the service was asked once: none of the lookups went back to
    // it.
    expect(runs.service.lines().filter((line) => !line.endsWith('/delivery'))).toHaveLength(1);
  });
});

test('answers with what an unfinished run has, and waits for the rest', async () => {
  const runs = await scriptedRuns();
  const turn = await runs.begin();
  expect(await reuse(runs)).toMatchObject({ status: 'pending', turn_id: 't1', result: null });
  await turn.hot();
  // The 5 ms run out before the full phase comes, so the answer is what is there by then.
  expect(await reuse(runs, { wait_ms: 5 })).toMatchObject({ status: 'reused', phase: 'hot' });
  // The reuse is called first and is already under way when the full phase is sent.
  const [waited] = await Promise.all([reuse(runs, { wait_ms: 4000 }), turn.full()]);
  expect(waited.phase).toBe('full');

  const error = { code: 'QUOTA', message: 'Used up', retryable: false };
  await (await runs.begin({ session_id: 's2' })).send('failed', { error });
  expect(await reuse(runs, { session_id: 's2' })).toMatchObject({ status: 'failed', error });
});

test('a stored run stays on disk when its folder has gone to another account', async () => {
  const context: Partial<ResolveContext> = {};
  const runs = await scriptedRuns(context);
  await runs.finished();
  await runs.restart();
  // The scripted runs hold this same object, so the change takes effect on the next lookup of the
  // folder's owner.
  context.accountId = 'team';
  expect((await reuse(runs)).status).toBe('mismatch');
});

test('a run that has moved to another account is not given to the one it began in', async () => {
  // Held open so that the run is first stored under its original account and moves only when the
  // test says so.
  const match = Promise.withResolvers<ServiceAccess>();
  const runs = await scriptedRuns({ resolveLegacyContext: () => match.promise });
  runs.answers.stream = reply(404);
  runs.answers.oneShot = reply(200, fullPayload);
  const { waiting } = await runs.start();
  const markers = () => readdir(userConfigPath('resolve-runs', 'lookup'), { recursive: true });
  // The first marker must be on disk before the move, or there would be nothing left behind to
  // find.
  await expect.poll(markers).toContainEqual(expect.stringMatching(/\.json$/));
  match.resolve({ accountId: 'team', projectId: 'tides', api: runs.service.client() });
  await runs.coordinator.join(waiting);
  // A mismatch and not a miss: the old marker is still found, but the run behind it belongs to the
  // team now.
  expect((await reuse(runs)).status).toBe('mismatch');
  expect((await reuse(runs, { account_id: 'team', project_id: 'tides' })).status).toBe('reused');
});

test("a run that came back for reuse is resumed by its hook alone, and with the hook's request", async () => {
  const runs = await scriptedRuns();
  await (await runs.begin({ plugin_version: '1.2' })).hot();
  await runs.restart();
  expect((await reuse(runs)).phase).toBe('hot');
  vi.setSystemTime(Date.now() + 30_000);
  await (await runs.begin({ plugin_version: '1.2' })).full();
  // Two requests, both from the hook: the reuse in between sent none. The plugin version in the
  // second shows that it was built from the hook's request, since the reuse knew only the task.
  expect(runs.service.requests).toMatchObject([{}, { body: { task: 'Fix the cart', plugin_version: '1.2' } }]);
  expect((await reuse(runs)).phase).toBe('full');
});
