/*
 * Runs the sign-in probes, the hook check, the Codex reader and the status cache against short
 * shell scripts that take the place of the real programs. A script prints an answer, hangs, floods
 * or kills itself, and the test checks which state or error comes of it. Both sides share the home
 * folder, where files such as `pid` and `answer` carry back what a script has seen.
 */
import { existsSync, readFileSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { processStart } from '@tarrowind/shared/processes/process-start.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { describe, expect, test, vi } from 'vitest';
import { codexScript, scriptedProgram } from '../testing/scripted-program.ts';
import { withCodexReader } from './codex-reader.ts';
import { awaitsHookApproval } from './hook-approval.ts';
import { claudeAuthStatus, codexAuthStatus, neutralCursorFolder } from './sign-in-probes.ts';
import { ClaudeStatusCache } from './status-cache.ts';

const at = (name: string) => join(homedir(), name);
const program = (script: string) => scriptedProgram(at('program'), script);
/**
 * Replaces the probes' five seconds. On a slow computer those could run out and give
 * 'unavailable', which some cases expect for quite another reason.
 */
const PATIENT = { timeoutMs: 60_000 };

/** Ignores SIGTERM, and notes the id of a child that does the same. */
const STUBBORN = `trap '' TERM; sleep 600 & echo $! > pid.tmp; mv pid.tmp pid`;
/**
 * Undefined is taken to mean that the child is gone. The script renames `pid.tmp` to `pid`, so the
 * id read here is never half written.
 */
const stubbornChild = () => processStart(Number(readFileSync(at('pid'), 'utf8')));

describe('a status command', () => {
  // The boolean and the exit status have to agree: true counts only with 0, false only with 0 or
  // 1. The text "true" is not the boolean.
  test.each([
    ['{"loggedIn":true}', 0, 'ready'],
    ['{"loggedIn":true}', 1, 'unavailable'],
    ['{"loggedIn":false}', 0, 'sign-in-required'],
    ['{"loggedIn":false}', 1, 'sign-in-required'],
    ['{"loggedIn":false}', 2, 'unavailable'],
    ['{"loggedIn":"true"}', 0, 'unavailable'],
    ['Logged in', 0, 'unavailable'],
  ])('that prints %s and exits with %i means %s', async (output, status, state) => {
    expect(await claudeAuthStatus(program(`echo '${output}'; exit ${status}`), PATIENT)).toBe(state);
  });

  test('knows of no API key that its person has refused in Claude Code', async () => {
    process.env.ANTHROPIC_API_KEY = 'refused';
    writeFiles(homedir(), { '.claude.json': '{"customApiKeyResponses":{"rejected":["refused"]}}' });
    // Prints only when the key is missing from its environment. Were the key passed on, there
    // would be no output and the state would be 'unavailable'.
    const status = program(`[ "$ANTHROPIC_API_KEY" ] || echo '{"loggedIn":false}'`);
    expect(await claudeAuthStatus(status, PATIENT)).toBe('sign-in-required');
  });

  test('that is missing, hangs or floods is unavailable and leaves no process', async () => {
    expect(await claudeAuthStatus(at('missing'))).toBe('unavailable');
    expect(await claudeAuthStatus(program('sleep 600'), { timeoutMs: 50 })).toBe('unavailable');
    // 70000 bytes exceed the limit of 65536, and with a minute to spare it is the flood, not the
    // clock, that ends the probe. `wait` keeps the script from ending by itself.
    expect(await claudeAuthStatus(program(`${STUBBORN}; head -c 70000 /dev/zero; wait`), PATIENT)).toBe('unavailable');
    await expect.poll(stubbornChild).toBeUndefined();
  });
});

// A null account is ready only where no OpenAI sign-in is required. An error makes the request
// fail, which the probe turns into 'unavailable'.
test.each([
  [{ result: { account: { type: 'apiKey' } } }, 'ready'],
  [{ result: { account: null, requiresOpenaiAuth: true } }, 'sign-in-required'],
  [{ result: { account: null, requiresOpenaiAuth: false } }, 'ready'],
  [{ result: { account: [] } }, 'unavailable'],
  [{ error: { code: -32600 } }, 'unavailable'],
])("Codex's account %j means %s", async (reply, state) => {
  expect(await codexAuthStatus(program(codexScript(reply)), PATIENT)).toBe(state);
});

const hooks = (...hooks: object[]) => ({ result: { data: [{ cwd: '/home', hooks }] } });
const OURS = { pluginId: 'vextal@vextal', enabled: true, trustStatus: 'modified' };
const TRUSTED = { ...OURS, trustStatus: 'trusted' };
// One changed hook of ours is enough, even beside a trusted one. Hooks that are disabled, of
// another plugin or of none do not count.
test.each([
  [hooks(TRUSTED, OURS), true],
  [hooks(TRUSTED), false],
  [hooks({ ...OURS, trustStatus: 'untrusted' }), false],
  [hooks({ ...OURS, pluginId: 'other@vextal' }, { ...OURS, pluginId: null }, TRUSTED), false],
  [hooks({ ...OURS, enabled: false }), false],
  [{ error: { code: -32600, message: 'Invalid request: unknown variant `hooks/list`' } }, 'not said'],
])("Codex's hooks %j await an approval: %s", async (reply, awaited) => {
  const codex = { executable: '/bin/sh', commandPrefix: [program(codexScript(reply))] };
  expect(await awaitsHookApproval(codex).catch(() => 'not said')).toBe(awaited);
});

describe('the Codex reader', () => {
  const ask = (executable: string, options = {}) =>
    withCodexReader({ executable, ...options }, (reader) => reader.request('thread/list', {}));

  test('refuses a request that has the id of its own, and reads past garbage', async () => {
    // Codex's own request bears id 1 while the reader's first request, also 1, still waits. Only
    // the later line with id 1 and no method is its reply. `thread/list` then has id 2, and the
    // error for it is what `ask` reports.
    const asking = `read line; echo '{"id":1,"method":"ask"}'; read answer; echo "$answer" > answer; echo garbage
      echo '{"id":1}'; read line; read line; echo '{"id":2,"error":{"code":-32600}}'; cat > /dev/null`;
    await expect(ask(program(asking))).rejects.toMatchObject({ name: 'CodexRequestError', code: -32600 });
    expect(JSON.parse(readFileSync(at('answer'), 'utf8'))).toEqual({
      id: 1,
      error: { code: -32601, message: 'This client only reads task metadata.' },
    });
  });

  test('says why there is no answer', async () => {
    await expect(ask(at('missing'))).rejects.toThrow('Codex could not start on this computer.');
    await expect(ask(program('exit 3'))).rejects.toThrow('Codex stopped while reading local tasks.');
    await expect(ask(program('sleep 600'), { timeoutMs: 50 })).rejects.toThrow('Codex took too long');
  });

  test('can be cancelled, and then ends a Codex that will not end', async () => {
    const stop = new AbortController();
    const asked = ask(program(`${STUBBORN}; wait`), { signal: stop.signal });
    // Cancelled any earlier, there might be no child yet whose end could be checked.
    await expect.poll(() => existsSync(at('pid'))).toBe(true);
    stop.abort();
    await expect(asked).rejects.toThrow('Codex task reading was cancelled.');
    await expect.poll(stubbornChild).toBeUndefined();
  });
});

test('Cursor is not run in a folder that somebody else has prepared', async () => {
  process.env.TMPDIR = homedir();
  // `lstat` sees the link and not the folder behind it, so the first name is passed over for the
  // one with the user's id.
  symlinkSync('/usr', at('vextal-cursor'));
  expect(await neutralCursorFolder()).toBe(at(`vextal-cursor-${process.getuid?.()}`));
});

test('a status cache probes once a minute, however many ask', async () => {
  const { claude } = standInAgents();
  // Only the date stands still; real timers go on for the probe.
  vi.useFakeTimers({ toFake: ['Date'] });
  const cache = new ClaudeStatusCache(PATIENT);
  const ready = { executable: claude.program, signedIn: true };
  expect(await Promise.all([cache.status(), cache.status()])).toEqual([ready, ready]);
  claude.set({ signedIn: false });
  // At 59 seconds the kept status still holds. At 60 its age is no longer below the limit, and the
  // second probe runs.
  vi.advanceTimersByTime(59_000);
  expect(await cache.status()).toEqual(ready);
  vi.advanceTimersByTime(1000);
  expect(await cache.status()).toMatchObject({ signedIn: false });
  expect(claude.calls()).toHaveLength(2);
});

test('who is signed in stays so while no answer comes, but only for the program that gave the last one', async () => {
  // An age of 0 is not below 0, so each call searches and probes again.
  const cache = new ClaudeStatusCache({ ...PATIENT, ttlMs: 0, pathEnv: at('bin') });
  const silent = 'kill -9 $$';
  const signedIn = async (path: string, script: string) => {
    const executable = scriptedProgram(at(path), script);
    const status = await cache.status();
    expect(status.executable).toBe(executable);
    return status.signedIn;
  };
  expect(await signedIn('bin/claude', silent)).toBe(false);
  expect(await signedIn('bin/claude', `echo '{"loggedIn":true}'`)).toBe(true);
  expect(await signedIn('bin/claude', silent)).toBe(true);
  expect(await signedIn('bin/claude', `echo '{"loggedIn":false}'`)).toBe(false);
  expect(await signedIn('bin/claude', silent)).toBe(false);
  expect(await signedIn('bin/claude', `echo '{"loggedIn":true}'`)).toBe(true);
  // Another path is found now, so the true kept for the first one does not carry over.
  expect(await signedIn('.local/bin/claude', silent)).toBe(false);
});
