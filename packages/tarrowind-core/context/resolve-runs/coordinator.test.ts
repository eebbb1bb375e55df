import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { deriveResolveId } from '@tarrowind/shared/control-socket/resolve-id.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { describe, expect, test, vi } from 'vitest';
import { reply, staySilent } from '../../engine/api/testing/recording-service.ts';
import { completeReceipt, documentOf, payloadOf } from '../bundle/testing/payloads.ts';
import type { ResolveContext } from './context-provider.ts';
import { InactiveWorkspaceError, ProjectResolutionUnavailableError } from './failures.ts';
import { fullPayload, hotPayload, runFileOf, scriptedRuns, startBody } from './testing/scripted-runs.ts';

const storedRun = async (ref: { resolve_id: string }) => JSON.parse(await readFile(runFileOf(ref), 'utf8'));

describe('starting', () => {
  test('asks the service once for a turn, however it is started again', async () => {
    const runs = await scriptedRuns();
    const { coordinator } = runs;
    const resolve_id = deriveResolveId('own', 'codex', 's1', 't1');
    expect(await coordinator.start(startBody({ join_only: true }))).toMatchObject({
      resolve_id,
      joined: true,
      phase: { error: { code: 'RESOLVE_NOT_FOUND', retryable: true } },
    });

    const body = startBody({ plugin_version: '1.2', workspace_signals: { git_remote: 'git@host:a/b.git' } });
    const [first, second] = await Promise.all([coordinator.start(body), coordinator.start({ ...body, newer: 1 })]);
    expect(first).toMatchObject({ resolve_id, joined: false, state: 'running', phase: null });
    expect(second).toEqual({ ...first, joined: true });
    expect(await coordinator.start({ ...body, task: 'Another' })).toMatchObject({
      trace_id: first.trace_id,
      state: 'failed',
      phase: { error: { code: 'REQUEST_HASH_MISMATCH', retryable: false } },
    });
    expect(await coordinator.start({ ...body, join_only: true })).toEqual(second);

    await expect.poll(runs.service.lines).toEqual(['POST /resolve/v2']);
    const remotes = { cwd: '/shop', git_remote: 'host/a/b', git_remotes: ['host/a/b'] };
    const workspace_signals = { ...remotes, git_branch: null, changed_files: [] };
    const { headers, body: sent } = runs.service.requests[0]!;
    expect(sent).toEqual({ ...body, ...remotes, resolve_id, project_id: 'shop', workspace_signals, max_tokens: 2200 });
    expect(headers).toMatchObject({ 'vextal-agent-kind': 'codex', 'vextal-agent-version': '1.2' });
    await coordinator.stop();
    expect((await storedRun(first)).request_hash).toBe(
      sha256Hex(
        `{"account_id":"own","turn_id":"t1","task":"Fix the cart","host":"codex","session_id":"s1","plugin_version":"1.2","project_id":"shop","workspace_signals":${JSON.stringify(workspace_signals)}}`,
      ),
    );
  });

  test('keeps an absent session apart from a null one, also on disk', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.finished({ session_id: undefined });
    await runs.restart();
    expect((await runs.coordinator.take(ref)).phase?.error?.message).toBe('Resolve operation not found');
    const again = (session_id: unknown) => runs.coordinator.start(startBody({ session_id }));
    expect((await again(null)).phase?.error?.code).toBe('REQUEST_HASH_MISMATCH');
    expect(await again(undefined)).toMatchObject({ joined: true, state: 'full' });

    expect((await runs.coordinator.take(ref)).phase?.type).toBe('hot');
    for (const other of [{ session_id: null }, { host: 'cursor' }, { turn_id: 't2' }]) {
      expect((await runs.coordinator.take({ ...ref, ...other })).phase?.error?.code).toBe('RESOLVE_NOT_FOUND');
    }
  });

  test('resumes after a stop, with the fast phase that it had', async () => {
    const runs = await scriptedRuns();
    const before = await runs.begin();
    const { phase: hot } = await before.hot();
    const waiter = runs.coordinator.join(before.waiting);
    await runs.restart();
    expect(await waiter).toMatchObject({ state: 'hot', phase: null });
    expect(await storedRun(before.ref)).toMatchObject({ state: 'hot', failed: null });

    const after = await runs.begin();
    await after.hot(fullPayload);
    expect((await after.full()).phase?.hook_resolve_ref).toBe(hot?.hook_resolve_ref);
    expect((await runs.coordinator.take(after.ref)).phase).toEqual(hot);
  });
});

test('each prompt leaves one line in the log, without its words, however its turn is started again', async () => {
  const runs = await scriptedRuns();
  const again = (changes: object = {}) => runs.coordinator.start(startBody(changes));
  await again({ join_only: true });
  await runs.begin();
  await again();
  await runs.restart();
  const resumed = await runs.begin();
  await again({ join_only: true });
  await resumed.full();
  await again();
  await runs.restart();
  await again();
  await again({ task: 'Another' });
  await again({ cwd: '/harbor', deadline_at: 'soon' });

  const cut = await runs.begin({ turn_id: 't2' });
  await cut.hot();
  await cut.send('failed', { error: { code: 'QUOTA', message: 'none left for: Fix the cart' } });
  await runs.begin({ turn_id: 't3' });
  vi.setSystemTime(Date.now() + 15 * 60_000);
  runs.answers.stream = reply(403, { error: 'no entry for: Fix the cart', code: 'not_member' });
  await runs.coordinator.join((await runs.start({ turn_id: 't4' })).waiting);
  await runs.coordinator.stop();

  // The times, and where in the code a failure came from.
  expect(runs.log.lines.map((line) => line.replace(/ \d+ ms| in [^)]+(?=\))/g, ''))).toEqual([
    'debug prompt: full context (3 documents) for codex after, in /shop',
    'debug prompt: no context (REQUEST_HASH_MISMATCH) for codex after, in /shop',
    'debug prompt: no context (INVALID_DEADLINE) for codex after, in /harbor',
    'debug prompt: only fast context (QUOTA) for codex after, in /shop',
    'debug prompt: no context (Error) for codex after, in /shop',
    'debug prompt: no context (not_member) for codex after, in /shop',
  ]);
});

test('a phase that may not be shown is no context in the log', async () => {
  const runs = await scriptedRuns();
  const required_core = [documentOf('core', { body: 'x'.repeat(2000) })];
  const tooLong = payloadOf({ required_core, required_core_status: completeReceipt('core') });
  const nothing = await runs.begin();
  await nothing.hot(tooLong);
  await nothing.full(tooLong);
  const fast = await runs.begin({ turn_id: 't2' });
  await fast.hot();
  await fast.full(tooLong);
  const failed = await runs.begin({ turn_id: 't3' });
  await failed.hot(tooLong);
  await failed.send('failed', { error: { code: 'QUOTA' } });
  await runs.coordinator.stop();
  expect(runs.log.lines.map((line) => /prompt: (.*) for/.exec(line)?.[1])).toEqual([
    'no context (required documents are incomplete or too long)',
    'only fast context (required documents are incomplete or too long)',
    'no context (QUOTA)',
  ]);
});

describe('waiting', () => {
  test('`take` answers the first phase and `join` the last', async () => {
    const runs = await scriptedRuns();
    const turn = await runs.begin();
    expect(await runs.coordinator.take(turn.ref)).toMatchObject({ state: 'running', phase: null });
    expect(await turn.hot()).toMatchObject({ state: 'hot', hot_ready: true, full_ready: false, trace_id: 'trace' });
    expect((await runs.coordinator.join({ ...turn.ref, wait_ms: 5 })).phase).toBeNull();
    expect((await turn.full()).phase).toMatchObject({
      type: 'full',
      audit_id: 'audit-1',
      timing_ms: 7,
      stages: null,
      metrics: { db_calls: 2 },
      visible_document_ids: expect.arrayContaining(['core', 'a', 'b']),
      hook_resolve_ref: expect.stringMatching(`^${turn.ref.resolve_id}\\.[\\w-]{32}$`),
    });
    expect(await runs.coordinator.take(turn.ref)).toMatchObject({ state: 'full', phase: { type: 'hot' } });
  });

  test('lasts ten seconds at the most', async () => {
    const runs = await scriptedRuns();
    const { ref } = await runs.begin();
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    const taken = runs.coordinator.take({ ...ref, wait_ms: 60_000 });
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    expect(await taken).toMatchObject({ state: 'running', phase: null });
  });

  test('ends with a failure when the run expires', async () => {
    const runs = await scriptedRuns();
    const { waiting } = await runs.begin();
    const joined = runs.coordinator.join(waiting);
    vi.setSystemTime(Date.now() + 15 * 60_000);
    await runs.start({ turn_id: 't2' });
    expect((await joined).phase?.error?.message).toBe('Resolve run expired');
  });
});

test('a network that swallows all holds up only the first prompt, also in private mode', async () => {
  const context: Partial<ResolveContext> = {};
  const { answers, coordinator, service, start } = await scriptedRuns(context);
  Object.assign(answers, { stream: staySilent, oneShot: staySilent });
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  for (const privateSession of [true, false]) {
    context.api = service.client({ privateSession });
    for (const seconds of [8, 2, 2]) {
      const asked = service.requests.length;
      const deadline_at = new Date(Date.now() + 8000).toISOString();
      const { waiting } = await start({ turn_id: `t${asked}`, deadline_at });
      await expect.poll(() => service.requests.length).toBe(asked + 1);
      const ended = coordinator.join(waiting);
      await vi.advanceTimersByTimeAsync(10_000);
      expect((await ended).phase?.error?.message).toContain(`longer than ${seconds} seconds`);
    }
    answers.replay = reply(200);
    await service.client().request('GET', '/me');
  }
});

test('a run that expired in mid-prompt does not write over the one that takes its place', async () => {
  const runs = await scriptedRuns();
  await runs.begin();
  vi.setSystemTime(Date.now() + 15 * 60_000);
  const { ref, hot } = await runs.begin();
  await hot();
  await runs.reserve(ref, 'hot');
  // Longer than a write is put off.
  await sleep(200);
  expect(await storedRun(ref)).toMatchObject({ state: 'hot', delivery_reservations: [{ phase: 'hot' }] });
});

test('the last run leaves memory without another prompt', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] });
  const runs = await scriptedRuns();
  const { ref } = await runs.finished();
  vi.advanceTimersByTime(14 * 60_000);
  expect((await runs.coordinator.take(ref)).state).toBe('full');
  vi.advanceTimersByTime(16 * 60_000);
  expect((await runs.coordinator.take(ref)).phase?.error?.code).toBe('RESOLVE_NOT_FOUND');
});

describe('the stream', () => {
  const error = { code: 'QUOTA', message: 'Used up', retryable: false };
  const failed = (message: string, retryable = true) => ({ code: 'RESOLVE_FAILED', message, retryable });

  test.each([
    ['failed', { error }, error],
    ['failed', { error: 'boom' }, failed('Vextal resolve failed')],
    ['full', { payload: fullPayload, account_id: 'x' }, failed('progressive resolver event account boundary mismatch')],
    ['full', { payload: fullPayload, project_id: 'x' }, failed('progressive resolver event project boundary mismatch')],
    ['full', { payload: { bundle: 7 } }, failed('progressive full payload is unavailable')],
    [
      'failed',
      { error: { code: 'RESOLVE_V2_UNAVAILABLE' } },
      failed('POST /resolve/v2 -> 404: progressive resolve unavailable', false),
    ],
  ] as const)('fails the run and keeps its fast phase, case %#', async (type, members, expected) => {
    const runs = await scriptedRuns();
    const turn = await runs.begin();
    await turn.hot();
    const ended = await turn.send(type, members);
    expect(ended).toMatchObject({ state: 'failed', hot_ready: true, phase: { audit_id: 'audit-1', rendered: null } });
    expect(ended.phase?.error).toEqual(expected);
    expect((await runs.coordinator.take(turn.ref)).phase?.type).toBe('hot');
    expect(await runs.coordinator.start(startBody())).toMatchObject({ state: 'failed', joined: true });
    await runs.coordinator.stop();
    expect(runs.service.lines()).toEqual(['POST /resolve/v2']);
    expect((await storedRun(turn.ref)).full_payload).toBeNull();
  });

  test.each([
    [403, false],
    [429, true],
    [503, true],
  ])('refused with %i gives a short failure on one line', async (status, retryable) => {
    const runs = await scriptedRuns();
    runs.answers.stream = reply(status, { error: `no\n\n${'😀'.repeat(200)}` });
    const { phase } = await runs.coordinator.join((await runs.start()).waiting);
    expect(phase?.error).toMatchObject({ code: 'RESOLVE_FAILED', retryable });
    expect(phase?.error?.message).toSatisfy((text) => /^.{1,240}$/.test(text) && text.isWellFormed());
  });

  test('names the project of a folder without one, which then binds the run', async () => {
    const runs = await scriptedRuns({ projectId: null });
    const turn = await runs.begin();
    await turn.hot();
    expect(await storedRun(turn.ref)).toMatchObject({ v2_project_id: null, lookup: { project_id: 'shop' } });

    await runs.restart();
    const resumed = await runs.begin();
    expect(runs.service.requests[1]?.body).toMatchObject({ project_id: null });
    const ended = await resumed.send('full', { payload: fullPayload, project_id: 'other' });
    expect(ended.phase?.error?.message).toBe('progressive resolver event project boundary mismatch');
  });

  test('goes on without a disk, unless a project has to be remembered', async () => {
    const [bound, unbound] = [await scriptedRuns(), await scriptedRuns({ projectId: null })];
    watchEffects(({ kind }) => (kind === 'create' ? Promise.reject(new Error('disk full')) : undefined));
    expect((await (await bound.begin()).full()).state).toBe('full');
    expect((await (await unbound.begin()).hot()).phase?.error?.message).toBe(
      'canonical resolve boundary could not be persisted',
    );
    expect(unbound.log.lines).toContain('debug resolve phase persistence unavailable: disk full');
  });
});

describe('without a stream', () => {
  test.each([404, 405, 501])('after %i the matched project is asked at once', async (status) => {
    const resolveLegacyContext = async () => ({ accountId: 'team', projectId: 'tides', api: runs.service.client() });
    const runs: Awaited<ReturnType<typeof scriptedRuns>> = await scriptedRuns({
      projectId: null,
      resolveLegacyContext,
    });
    runs.answers.stream = reply(status);
    runs.answers.oneShot = reply(200, { ...hotPayload, latency_ms: { total: 12 } });
    const { ref, waiting } = await runs.start();
    expect((await runs.coordinator.join(waiting)).phase).toMatchObject({ timing_ms: 12, metrics: { db_calls: 0 } });
    expect(runs.service.requests[1]).toMatchObject({
      headers: { 'vextal-account-id': 'team', 'vextal-agent-version': 'dev' },
      body: { project_id: 'tides', binding_source: 'workspace_pin', invocation_source: 'prompt_hook' },
    });
    await runs.restart();
    expect((await storedRun(ref)).lookup).toMatchObject({ account_id: 'team', project_id: 'tides' });
    expect((await runs.coordinator.start(startBody())).phase?.error?.code).toBe('REQUEST_HASH_MISMATCH');
  });

  test.each([
    [new InactiveWorkspaceError(), { code: 'WORKSPACE_INACTIVE', retryable: false }],
    [new ProjectResolutionUnavailableError(), { code: 'PROJECT_RESOLUTION_UNAVAILABLE', retryable: true }],
    [undefined, { code: 'RESOLVE_FAILED', message: 'hot event had no resolve payload' }],
  ])('%s fails the run', async (failure, error) => {
    const runs = await scriptedRuns(failure && { resolveLegacyContext: () => Promise.reject(failure) });
    runs.answers.stream = reply(404);
    runs.answers.oneShot = reply(200, 'not JSON');
    expect((await runs.coordinator.join((await runs.start()).waiting)).phase?.error).toMatchObject(error);
  });
});
