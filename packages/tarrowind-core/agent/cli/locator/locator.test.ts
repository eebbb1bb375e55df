/*
 * Runs the locator against scripted programs, which are started as real processes and whose calls
 * can be counted. The tests follow a CLI from being found, through its sign-in probe, to its
 * models, login plan and session. Later ones cover locations that the user saved, both how they
 * are judged and how they are stored. Files go below the home folder, and several tests change
 * `process.env`, which is read anew whenever a program is started.
 */
import { chmodSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { MODELS } from '@tarrowind/stand-ins/agents/sessions/models.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { describe, expect, test, vi } from 'vitest';
import { cliSpawnEnvironment } from '../environment.ts';
import { scriptedProgram } from '../testing/scripted-program.ts';
import { checkCliLocation } from './check-location.ts';
import { AgentCliLocator } from './locator.ts';
import { readCliLocations, saveCliLocation } from './saved-locations.ts';

const at = (path: string) => join(homedir(), path);
/**
 * A fixed platform keeps the results alike on each host: Linux would add its warning to the
 * messages, and Windows would refuse at once.
 */
const onMac = (options = {}) => new AgentCliLocator({ platform: 'darwin', ...options });
const task = { cwd: '/', onThread: async () => {}, onEvent() {} };

describe.each([
  ['codex', 'codex'],
  ['claude-code', 'claude'],
  ['cursor', 'cursorAgent'],
] as const)('%s', (provider, name) => {
  test('tells its sign-in and models, and sees nothing of the app’s environment', async () => {
    const agent = standInAgents()[name];
    process.env.VEXTAL_TOKEN = 'secret';
    const locator = onMac();
    expect(await locator.status(provider)).toMatchObject({ provider, state: 'ready' });
    expect(await locator.models(provider)).toEqual(
      MODELS.map((model) => (provider === 'cursor' ? { ...model, efforts: [] } : model)),
    );
    const variables = agent.log().flatMap(({ detail }) => detail.variables ?? []);
    // This name is among the fixed variables. Finding it proves that the log has entries, without
    // which the next line would pass for nothing.
    expect(variables).toContain('NO_OPEN_BROWSER');
    expect(variables).not.toContain('VEXTAL_TOKEN');

    // Both calls below allow no old probe, so each notices the change at once.
    agent.set({ signedIn: false });
    expect(await locator.status(provider)).toMatchObject({ state: 'sign-in-required' });
    await expect(locator.models(provider)).rejects.toMatchObject({ code: 'NATIVE_CLI_UNAVAILABLE' });
  });
});

test('Linux is warned, and on Windows nothing is run', async () => {
  const { claude } = standInAgents();
  expect(await new AgentCliLocator({ platform: 'win32' }).status('claude-code')).toMatchObject({
    state: 'unavailable',
  });
  expect(claude.calls()).toEqual([]);
  expect((await new AgentCliLocator({ platform: 'linux' }).status('claude-code')).message).toMatch(
    /^Claude Code is installed and signed in .* not supported on Linux yet\. Tasks may not work as expected\.$/,
  );
});

// The CLI itself goes on reporting `ready` here. The refusal is laid over that answer after the
// probe, so even a reused probe shows it.
test('a refused sign-in counts as none until there may be a new one', async () => {
  const { claude } = standInAgents();
  const locator = onMac();
  const signOutAndIn = async () => {
    claude.set({ signedIn: false });
    // This probe is what clears the refusal, because it sees the CLI signed out. Without it the
    // locator would never learn of the change, and the old refusal would stand.
    await locator.status('claude-code');
    claude.set({ signedIn: true });
  };
  for (const renew of [
    () => locator.loginPlan('claude-code'),
    () => locator.forgetSignInRefusal('claude-code'),
    signOutAndIn,
  ]) {
    locator.noteSignIn('claude-code', 'refused');
    expect(await locator.status('claude-code', 60_000)).toMatchObject({
      state: 'sign-in-required',
      message: expect.stringMatching(/^The provider refused Claude Code’s saved sign-in/),
    });
    await renew();
    expect(await locator.status('claude-code')).toMatchObject({ state: 'ready' });
  }
});

test('a recent probe is reused only by those who allow it', async () => {
  const { claude } = standInAgents();
  const locator = onMac();
  // The first call stores its probe as a promise before waiting for the answer, so the second
  // finds it and waits for the same one.
  await Promise.all([locator.status('claude-code', 60_000), locator.status('claude-code', 60_000)]);
  expect(claude.calls()).toHaveLength(1);
  await locator.status('claude-code');
  // A session accepts a probe of up to ten seconds, so the count stays at 2 after the plain
  // `status` call. The empty selection also spares it the listing of models.
  await locator.create({ ...task, provider: 'claude-code', selection: {} });
  expect(claude.calls()).toHaveLength(2);
});

// Either field alone makes `create` fetch the model list, so an effort without a model is checked
// too.
test.each([{ effort: 'low' }, { model: 'gone' }, { model: 'stand-in-small', effort: 'low' }])(
  'no session is made for %j',
  async (selection) => {
    standInAgents();
    await expect(onMac().create({ ...task, provider: 'codex', selection })).rejects.toMatchObject({
      code: 'NATIVE_CLI_MODEL',
    });
  },
);

test('the login may open the browser, and finds the Node beside its program', async () => {
  const executable = scriptedProgram(at('.local/bin/claude'));
  scriptedProgram(at('.local/bin/node'));
  // The folder has a `node` beside the program, so it moves from last place to first. The empty
  // entry between the two colons is dropped.
  process.env.PATH = `/usr/bin::${at('.local/bin')}`;
  const { env, ...plan } = await onMac().loginPlan('claude-code');
  expect(plan).toEqual({ executable, args: ['auth', 'login'], cwd: homedir() });
  expect(env).toMatchObject({ PATH: `${at('.local/bin')}:/usr/bin`, VEXTAL_REMOTE_CONTROL_MANAGED: '1' });
  expect(env).not.toHaveProperty('NO_OPEN_BROWSER');
  // Only the value `file` is passed on for this variable.
  expect(cliSpawnEnvironment('/a', { AGENT_CLI_CREDENTIAL_STORE: 'other' })).not.toHaveProperty(
    'AGENT_CLI_CREDENTIAL_STORE',
  );
});

/** With a session bus and a display it asks the keyring, and would move there what is still in its file. */
const CURSOR_AGENT = `
if [ -n "$DBUS_SESSION_BUS_ADDRESS$XDG_RUNTIME_DIR" ] && [ -n "$DISPLAY$WAYLAND_DISPLAY" ]; then place=storedIn
else place=accessToken; fi
grep -q $place "\${XDG_CONFIG_HOME:-$HOME/.config}/cursor/auth.json" && in=true
echo "{\\"isAuthenticated\\":\${in:-false}}"`;

// The keyring variables are handed over on Linux alone, and only when `auth.json` has a
// `storedIn`. In the third case it has none, so the script sees no display and looks for
// `accessToken` in the file.
test.runIf(process.platform === 'linux').each([
  ['the keyring', undefined, { storedIn: 'os-secret-store' }],
  ['the keyring, with settings elsewhere', 'settings', { storedIn: 'os-secret-store' }],
  ['its file, which stays as it is', undefined, { accessToken: 'x' }],
])('finds Cursor signed in by %s', async (_, folder, auth) => {
  const XDG_CONFIG_HOME = folder && at(folder);
  const desktop = { XDG_RUNTIME_DIR: '/run/user/1000', WAYLAND_DISPLAY: 'wayland-0' };
  // An undefined `XDG_CONFIG_HOME` is unset, so that a value from the machine cannot lead away
  // from `.config`.
  for (const [name, value] of Object.entries({ ...desktop, XDG_CONFIG_HOME })) vi.stubEnv(name, value);
  writeFiles(XDG_CONFIG_HOME ?? at('.config'), { 'cursor/auth.json': JSON.stringify(auth) });
  scriptedProgram(at('.local/bin/cursor-agent'), CURSOR_AGENT);
  expect(await new AgentCliLocator().status('cursor')).toMatchObject({ state: 'ready' });
  // The program's name decides: `claude` gets no display, whatever Cursor's file says.
  expect(Object.keys(cliSpawnEnvironment(at('.local/bin/claude')))).not.toContain('WAYLAND_DISPLAY');
});

describe('a chosen location', () => {
  test('has to be the program itself', async () => {
    chmodSync(scriptedProgram(at('plain/claude')), 0o644);
    mkdirSync(at('folder/claude'), { recursive: true });
    // The rows follow the order of the checks, each path passing those before the one that it
    // fails.
    for (const [provider, path, reason] of [
      ['codex', 'bin/codex', 'not a full path'],
      ['codex', scriptedProgram(at('capital/Codex')), '“Codex” is not the codex command-line program'],
      ['claude-code', scriptedProgram(at('Claude.app/claude')), 'the copy inside the Claude desktop app'],
      ['claude-code', at('folder/claude'), 'not a program file'],
      ['claude-code', at('plain/claude'), 'missing or cannot be run'],
      ['codex', scriptedProgram(at('mute/codex'), 'exit 1'), 'did not answer a version check'],
      ['codex', scriptedProgram(at('other/codex'), 'echo notcodex 1.0'), 'did not report Codex'],
    ] as const) {
      expect(await checkCliLocation(provider, path)).toContain(reason);
    }
  });

  test('goes before that of the Connections screen, and Codex is tested once', async () => {
    // The script adds a line to `runs` in its working folder, which is the home folder, so the
    // file counts the version tests. Its `hello` shows that the version need not come first.
    const chosen = scriptedProgram(at('Codex.app/codex'), 'echo run >> runs; echo hello; echo codex-cli 0.177.4');
    const connected = standInAgents().codex.install();
    const locator = onMac({ selectedExecutable: async () => connected });
    const executable = async () => (await locator.loginPlan('codex')).executable;
    await saveCliLocation('codex', chosen);
    expect([await executable(), await executable()]).toEqual([chosen, chosen]);
    expect(readFileSync(at('runs'), 'utf8')).toBe('run\n');
    // A saved path that no longer works gives way to the connected program.
    await saveCliLocation('codex', at('gone/codex'));
    expect(await executable()).toBe(connected);
  });

  test('that is of no use explains a missing program', async () => {
    process.env.PATH = '';
    const message = async (options = {}) => (await onMac(options).status('cursor')).message;
    expect(await message()).toMatch(/^Install Cursor CLI on this computer to use this agent\./);
    expect(await message({ selectedExecutable: async () => at('cursor') })).toMatch(
      /^The location saved for Cursor is/,
    );
    // This path has the right name but no file, so the reason comes from the look at the disk. The
    // one before, `cursor`, already fails by its name.
    await saveCliLocation('cursor', at('cursor-agent'));
    expect(await message()).toContain(
      'cannot be used. The chosen cursor-agent program is missing or cannot be run. Use',
    );
  });

  test('is kept beside the others, even when two are saved at once', async () => {
    // Two saves that each read, changed and wrote the file unguarded could lose one entry. That
    // `codex` remains after `cursor` is removed shows that its save survived.
    await Promise.all([saveCliLocation('codex', '/a/codex'), saveCliLocation('cursor', 'C:\\b\\cursor-agent.exe')]);
    expect(await saveCliLocation('cursor', null)).toEqual({ codex: '/a/codex' });
    await expect(saveCliLocation('codex', 'codex')).rejects.toThrow('The CLI location must be a full path.');

    // Reading drops the relative path and the unknown id but keeps `/b`, whose file name is not
    // judged at this point. Through a link nothing is read.
    const locations = { codex: 'relative', cursor: '/b', antigravity: '/c' };
    writeFileSync(at('file'), JSON.stringify({ schemaVersion: 1, locations }));
    symlinkSync(at('file'), at('link'));
    expect([await readCliLocations(at('file')), await readCliLocations(at('link'))]).toEqual([{ cursor: '/b' }, {}]);
  });
});
