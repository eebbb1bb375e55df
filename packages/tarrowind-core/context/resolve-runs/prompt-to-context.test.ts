/** The whole road: a hook in a process of its own, the control socket, the engine, and the service over HTTPS. */
import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ReservationResult, ResolveRunSnapshot } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { runClaudeCodeHook, runMarkdownHook } from '@tarrowind/stand-ins/agents/testing/run-hook.ts';
import { startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, onTestFinished, test } from 'vitest';
import { modules } from '../../control-room/modules.ts';
import { startEngine } from '../../control-room/testing/start-engine.ts';
import { callSocket } from '../../engine/testing/call-socket.ts';
import { spawnEngine } from '../../testing/spawn-engine.ts';
import { documentOf, payloadOf } from '../bundle/testing/payloads.ts';
import { runFileOf, startBody } from './testing/scripted-runs.ts';

const prompt = 'Why does the payment webhook arrive twice?';
/**
 * The three titles that the tests look for in the demo shop's answers. The first two are expected
 * in the fast phase, the third only once the full answer is in.
 */
const REQUIRED = 'Money is whole cents';
const PINNED = 'Before you push';
const MATCHING = 'Payment webhooks arrive twice';

/** A signed-in user with a folder that is linked to the demo shop. */
async function linkedFolder() {
  const standIn = await startStandIn();
  await standIn.signIn();
  const cwd = join(homedir(), 'shop');
  await ensureFolder(cwd);
  await writeWorkspaceBinding(cwd, { account_id: standIn.demo.accountId, project_id: standIn.demo.projects[0].id });
  // Each call runs the hook anew, in session s1 unless a test changes that. The overrides come
  // last, so they win over the defaults.
  const hook = (changes = {}) => runClaudeCodeHook({ prompt, cwd, session_id: 's1', ...changes });
  // Read afresh on each call, so that expect.poll can wait for reports that arrive after the hook
  // has ended.
  const outcomes = async () => (await standIn.read('deliveries')).map(({ outcome }) => outcome);
  return { standIn, cwd, hook, outcomes };
}

/**
 * The engine runs inside the test's own process here, so a test can reach its parts, such as
 * engine.privateMode. The test that kills the app uses spawnEngine instead.
 */
async function runningApp() {
  const folder = await linkedFolder();
  return { ...folder, ...(await startEngine(modules)) };
}

/**
 * Starts turn t1 over the socket without a hook, so that a test can make the later calls one by
 * one. A second call for the same folder joins the first run. The ref it gives is the body for
 * take, join and reserve.
 */
async function startTurn(cwd: string) {
  const started = await callSocket<ResolveRunSnapshot>('resolve.start', startBody({ cwd, task: prompt }));
  const ref = { resolve_id: started.resolve_id, turn_id: 't1', host: 'codex', session_id: 's1', wait_ms: 10_000 };
  return { started, ref };
}

/**
 * The result follows the order of this list and not that of the text, and a title counts once per
 * text. A document shown twice is therefore noticed only across separate texts.
 */
function titlesIn(text = ''): string[] {
  return [REQUIRED, PINNED, MATCHING].filter((title) => text.includes(title));
}

describe('a prompt', () => {
  test('is asked once in private mode, for an answer that the service forgets, and nothing is reported', async () => {
    const { standIn, engine, hook } = await runningApp();
    await hook();
    await engine.privateMode.setPrivateMode('forever');
    // The first hook ran before private mode was on. Its requests are dropped, so that those
    // compared at the end were all made in private mode.
    await standIn.clearRequests();
    const { phases } = await hook({ session_id: 's2' });
    expect(titlesIn(phases.join())).toEqual([REQUIRED, PINNED, MATCHING]);

    // A second folder, bound to another account, shows that private mode does not depend on which
    // account a folder belongs to.
    const team = await standIn.seed('accounts', { name: 'Team' });
    const project = await standIn.seed('projects', { name: 'Tides', account_id: team.id });
    const cwd = join(homedir(), 'tides');
    await ensureFolder(cwd);
    await writeWorkspaceBinding(cwd, { account_id: team.id, project_id: project.id });
    await hook({ session_id: 's3', cwd });
    await engine.stop();
    const asked = { path: expect.stringMatching(/\/resolve$/), headers: { 'vextal-private': '1' } };
    // For an array, toMatchObject compares the length as well: one request for each of the two
    // private prompts, and a third on these paths would fail the test.
    expect(await standIn.requests({ path: '/resolve*' })).toMatchObject([asked, asked]);
  });

  test('gets the fast phase, then what is new in the full one, and the service hears of both in order', async () => {
    const { standIn, hook, outcomes } = await runningApp();
    // The gap between 50 and 400 ms lets the hook print the fast phase by itself before the full
    // one is there.
    await standIn.switches({ hotDelayMs: 50, fullDelayMs: 400 });
    const { phases, problem } = await hook();
    expect(problem).toBe('');
    // The second output holds MATCHING alone, because what the fast phase has shown is not
    // repeated.
    expect(phases.map(titlesIn)).toEqual([[REQUIRED, PINNED], [MATCHING]]);
    // The s flag lets the dot cross line breaks. Without the m flag, the anchors stand for the
    // start and end of the whole output, so nothing may surround the element.
    expect(phases[0]).toMatch(/^<vextal-resolved-context phase="hot">\n.*\n<\/vextal-resolved-context>$/s);
    // The limit counts UTF-8 bytes, not characters, and holds for each phase by itself. Checking
    // the larger of the two covers both.
    const [hotBytes, fullBytes] = phases.map((text) => Buffer.byteLength(text));
    expect(Math.max(hotBytes!, fullBytes!)).toBeLessThanOrEqual(2200);

    // The reports may reach the service after the hook has ended. Once both are there, the read
    // below can rely on finding two.
    await expect.poll(outcomes).toEqual(['inline_hot', 'inline_full']);
    const [hot, full] = await standIn.read('deliveries');
    // The sizes reported to the service must be those of the text that the hook really printed.
    expect([hot?.detail.hot_output_bytes, full?.detail.full_output_bytes]).toEqual([hotBytes, fullBytes]);
    expect(hot?.visible_document_ids).toHaveLength(2);
    expect(full?.visible_document_ids.filter((id) => hot?.visible_document_ids.includes(id))).toEqual([]);
  });

  test('gets every pinned rule, though all together are too long for the fast phase', async () => {
    const { standIn, hook } = await runningApp();
    const { accountId: account_id } = standIn.demo;
    // Each body is 11 characters times 40, so 440 bytes. Four of them take 1760 before titles,
    // markup and the demo's own documents are counted, against 2200 for one phase.
    const rules = ['Branches', 'Reviews', 'Releases', 'Secrets'];
    for (const title of rules) {
      await standIn.seed('documents', {
        account_id,
        kind: 'memory',
        title,
        body: 'Ask first. '.repeat(40),
        pinned: true,
      });
    }
    const { phases, problem } = await hook();
    expect(problem).toBe('');
    // The phases are joined, since it matters only that each rule arrives, not in which phase.
    for (const title of [...rules, REQUIRED, PINNED]) expect(phases.join()).toContain(title);
  });

  test('gets its full phase although the app was killed after the fast one', async () => {
    const { standIn, cwd } = await linkedFolder();
    // Ten minutes, so that the full phase cannot arrive before the app is killed.
    await standIn.switches({ fullDelayMs: 600_000 });
    const killed = await spawnEngine();
    onTestFinished(() => killed.kill());
    const { ref } = await startTurn(cwd);
    const hot = await callSocket<ResolveRunSnapshot>('resolve.take', ref);
    // The fast phase must be on disk before the kill: SIGKILL leaves the process no chance to save
    // anything.
    await expect.poll(() => readFile(runFileOf(ref), 'utf8')).toContain('"state":"hot"');
    await killed.kill('SIGKILL');

    // Moves the start of the resolution back by the same 600,000 ms, so that for the restarted app
    // the delay has already run out.
    await standIn.update('resolutions', ref.resolve_id, { started_at: Date.now() - 600_000 });
    const restarted = await spawnEngine();
    onTestFinished(() => restarted.kill());
    // The same id, joined and already hot, shows that the run was read back from disk and not
    // begun again.
    expect((await startTurn(cwd)).started).toMatchObject({ resolve_id: ref.resolve_id, joined: true, state: 'hot' });
    const { phase } = await callSocket<ResolveRunSnapshot>('resolve.join', ref);
    expect(phase?.rendered).toContain(MATCHING);
    // The reference that was handed out with the fast phase must stay valid after the restart, so
    // its token has to be stored with the run.
    expect(phase?.hook_resolve_ref).toBe(hot.phase?.hook_resolve_ref);
  });

  test('that two callers start and reserve at once is asked once and given to one', async () => {
    const { standIn, cwd } = await runningApp();
    const race = async () => {
      const { ref } = await startTurn(cwd);
      await callSocket('resolve.take', ref);
      // Each caller brings a request id of its own, so the second reservation is not taken for a
      // repeat of the first.
      const asked = { ...ref, phase: 'hot', owner: 'hook', request_id: randomUUID() };
      return (await callSocket<ReservationResult>('resolve.reserve', asked)).status;
    };
    // Either caller may win. Sorting makes the comparison independent of which one does.
    expect((await Promise.all([race(), race()])).sort()).toEqual(['busy', 'reserved']);
    expect(await standIn.requests({ method: 'POST', path: '/resolve/v2' })).toHaveLength(1);
  });

  test('that three hooks serve shows each document once', async () => {
    const { standIn, hook } = await runningApp();
    // The 300 ms before the fast phase give all three hooks time to join the same turn.
    await standIn.switches({ hotDelayMs: 300, fullDelayMs: 600 });
    const outputs = await Promise.all([1, 2, 3].map(() => hook({ turn_id: 't1' })));
    // Titles are gathered over all outputs of all hooks, so one shown by two hooks would be listed
    // twice. Alphabetical order puts "Before" ahead of "Money" and "Payment".
    expect(outputs.flatMap(({ phases }) => phases.flatMap(titlesIn)).sort()).toEqual([PINNED, REQUIRED, MATCHING]);
    expect(await standIn.requests({ method: 'POST', path: '/resolve/v2' })).toHaveLength(1);
  });

  test('at a service without the stream gets core and pins first, and the whole answer after', async () => {
    const { standIn, cwd } = await runningApp();
    await standIn.switches({ resolveV2: false });
    const { ref } = await startTurn(cwd);
    const shown = async (method: string) => (await callSocket<ResolveRunSnapshot>(method, ref)).phase;
    // The elements of the array are awaited from left to right, so the take has its answer before
    // the join is sent.
    const [hot, full] = [await shown('resolve.take'), await shown('resolve.join')];
    expect(titlesIn(hot?.rendered ?? '')).toEqual([REQUIRED, PINNED]);
    expect(hot?.visible_document_ids).toHaveLength(2);
    // The full phase carries the first two titles again here, unlike the one that the hook prints
    // from the stream.
    expect(titlesIn(full?.rendered ?? '')).toEqual([REQUIRED, PINNED, MATCHING]);
  });
});

describe('whatever the service sends', () => {
  test('a megabyte of emoji is cut between two characters', async () => {
    const { standIn, hook } = await runningApp();
    // An emoji takes four bytes in UTF-8, so 2 ** 18 of them make 1,048,576 bytes.
    await standIn.switches({ payload: payloadOf({ memory: [documentOf('big', { body: '😀'.repeat(2 ** 18) })] }) });
    const { phases } = await hook();
    // With the u flag the quantifier counts whole emoji. Without it, it would repeat only the
    // second half of the surrogate pair.
    expect(phases[1]).toMatch(/\n\s*😀{200,}\n\s*…\[truncated\]/u);
    // A cut inside a surrogate pair leaves a text that is not well formed, and a cut inside the
    // UTF-8 bytes decodes to U+FFFD. Both are ruled out.
    expect(phases[1]).toSatisfy((text) => text.isWellFormed() && !text.includes('\uFFFD'));
    expect(Buffer.byteLength(phases[1]!)).toBeLessThanOrEqual(2200);
  });

  test('a stream that breaks is picked up again, and unknown members do no harm', async () => {
    const { standIn, hook } = await runningApp();
    // The document must still be shown in spite of a member nobody knows, a citation that is a
    // number, and a null beside it in the list.
    const memory = [{ ...documentOf('new'), colour: ['red'], citation: 5 }, null];
    const payload = { bundle: { memory, goals: 'none', omens: [{}] }, token_budget: null, weather: {} };
    // The connection ends after the fast phase, so the full one can arrive only if the engine
    // picks the stream up again.
    await standIn.switches({ breakAfterHot: true, fullDelayMs: 100, payload });
    expect(await hook()).toMatchObject({ phases: [expect.any(String), expect.stringContaining('Body of new')] });
  });

  test('a failure after the fast phase leaves that, and is told and reported', async () => {
    const { standIn, hook, outcomes } = await runningApp();
    await standIn.switches({ resolveFailure: { code: 'INDEX', message: 'The index is away', retryable: true } });
    const { phases, ...rest } = await hook();
    expect(phases.map(titlesIn)).toEqual([[REQUIRED, PINNED]]);
    // The exit code stays 0 although the full phase failed, because the fast phase has been
    // printed and still counts.
    expect(rest).toEqual({ problem: 'The context could not be fetched: The index is away', exitCode: 0 });
    await expect.poll(outcomes).toEqual(['inline_hot', 'failed']);
  });

  test('an event over the limit leaves the fast phase and a fixed text', async () => {
    const { standIn, cwd } = await runningApp();
    await standIn.switches({ payloadBytes: 2.1 * 1_000_000 });
    // The GET is the engine's way to ask for the stream again. Answering it with 404 leads to the
    // message about the rejected replay.
    await standIn.fault({ method: 'GET', path: '/resolve/v2/*', status: 404 });
    const { ref } = await startTurn(cwd);
    expect(await callSocket('resolve.join', ref)).toMatchObject({
      hot_ready: true,
      phase: { error: { message: 'Vextal progressive resolver replay was rejected after resolution started' } },
    });
  });
});

describe('whatever a hook sends', () => {
  test('a start that is unsound is refused by the first rule that it breaks', async () => {
    const { cwd } = await runningApp();
    // Starts from a sound body, so that each case breaks only the rules it names.
    const changed = (changes: object) => startBody({ cwd, ...changes });
    // The order of the rules shows in the first list: a blank turn_id together with an empty task
    // is reported for the turn. In the last, 2030 is refused for being a number, since only text
    // is read as a date.
    const refusals = {
      TURN_ID_REQUIRED: [null, 7, 'text', [], changed({ turn_id: ' ', task: '' }), changed({ turn_id: 7 })],
      INVALID_REQUEST: [
        { task: ' ' },
        { task: 7 },
        { cwd: [] },
        { host: '' },
        { session_id: 7 },
        { project_id: {} },
      ].map(changed),
      INVALID_DEADLINE: [{ deadline_at: 'soon' }, { deadline_at: 2030 }, { deadline_at: null }].map(changed),
    };
    for (const [code, bodies] of Object.entries(refusals)) {
      for (const body of bodies) {
        // The body serves as the message, so that a failure tells which of the cases it was.
        expect(await callSocket('resolve.start', body), JSON.stringify(body)).toMatchObject({
          state: 'failed',
          joined: false,
          turn_id: expect.any(String),
          phase: { error: { code, retryable: false } },
        });
      }
    }
  });

  test('no member of any type makes a method fail', async () => {
    const { cwd } = await runningApp();
    const { ref } = await startTurn(cwd);
    // The run exists and has been waited for, so bodies built on its ref get past the lookup of
    // the run.
    await callSocket('resolve.join', ref);
    // Members set to undefined are still keys of the object, so each of them gets its turn at
    // holding an odd value. The later wait_ms of 0 replaces the ten seconds in ref, which keeps
    // the many calls short.
    const sound = {
      ...startBody({
        cwd,
        task: prompt,
        plugin_version: undefined,
        workspace_signals: undefined,
        project_id: undefined,
      }),
      ...ref,
      ...{ wait_ms: 0, phase: 'hot', owner: 'hook', request_id: 'request-1', reservation_token: 'token' },
      ...{ outcome: 'pending', account_id: 'own', request_profile: 'profile', hook_resolve_ref: undefined },
    };
    // The text with a NUL character matters wherever a member ends up in a path, since Node's file
    // functions throw on it.
    const oddities = [null, -1, 'a\0b', { git_remotes: 1, cwd: [] }];
    // One member is spoilt at a time, so the others cannot have the body refused before that
    // member is looked at.
    const bodies = Object.keys(sound).flatMap((member) => oddities.map((odd) => ({ ...sound, [member]: odd })));
    const refusals = {
      start: { state: 'failed' },
      take: { phase: { error: { code: 'RESOLVE_NOT_FOUND' } } },
      join: { phase: { error: { code: 'RESOLVE_NOT_FOUND' } } },
      reuse: { status: 'miss' },
      reserve: { status: 'unavailable' },
      'reserve-late': { status: 'unavailable', source: null },
      commit: { accepted: false },
      release: { released: false },
      report: { accepted: false },
    };
    for (const [method, refusal] of Object.entries(refusals)) {
      expect(await callSocket(`resolve.${method}`, null)).toMatchObject(refusal);
      // Only a null body has a fixed answer. For the spoilt ones it is enough that every call is
      // answered, whatever the answer says.
      await Promise.all(bodies.map((body) => callSocket(`resolve.${method}`, body)));
    }
  });
});

test('by hand, the Markdown form is printed, or a sentence on why not', async () => {
  const { cwd } = await linkedFolder();
  // By hand a problem ends with exit code 1, whereas the hook above ends with 0.
  const nothing = (problem: string) => ({ phases: [], problem: expect.stringContaining(problem), exitCode: 1 });
  // No engine runs yet, and still the blank prompt is what the message is about: it is checked
  // first.
  expect(await runMarkdownHook(' ', cwd)).toEqual(nothing('Give a prompt'));
  expect(await runMarkdownHook(prompt, cwd)).toEqual(nothing('Tarrowind is not running'));

  const { engine } = await startEngine(modules);
  const { phases, exitCode } = await runMarkdownHook(prompt, cwd);
  expect([phases.map(titlesIn), exitCode]).toEqual([[[REQUIRED, PINNED], [MATCHING]], 0]);
  // The m flag lets the anchor match at any line, so the title must stand in a Markdown heading
  // somewhere in the output.
  expect(phases[1]).toMatch(new RegExp(`^#+ .*${MATCHING}`, 'm'));

  await engine.tokens.signOut();
  expect(await runMarkdownHook(prompt, cwd)).toEqual(nothing('Tarrowind is not signed in'));
});
