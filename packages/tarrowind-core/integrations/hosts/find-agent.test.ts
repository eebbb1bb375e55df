/*
 * Tests how an agent's command line or desktop application is found on Linux, Windows and macOS,
 * and what its plugin needs before it can be installed. Most tests build a manager with
 * `computer`, whose fake runner answers from a table instead of starting programs, while
 * `writeFiles` lays out the files that the search meets. They then inspect one agent or all of
 * them, and check the record that comes back, the commands that were started, or both. Files must
 * be in place before the inspection that should see them.
 */
import { appendFileSync, mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { describe, expect, test, vi } from 'vitest';
import { IntegrationManager, type IntegrationManagerOptions } from '../integration-manager.ts';
import { type CommandRunner, failureResult, successResult } from '../runtime/command-runner.ts';
import { inspect } from '../testing/test-manager.ts';
import { cliInsideAppBundle } from './desktop-apps.ts';

const at = (path: string) => join(homedir(), path);

/** A computer on which only the given command lines answer. */
function computer(answers: Record<string, string>, options: IntegrationManagerOptions = {}) {
  const runner = vi.fn<CommandRunner>(async (executable, args) => {
    const line = [executable, ...args].join(' ');
    // The first entry whose key begins the command line wins, so a longer key must stand before a
    // shorter one that it starts with.
    const answer = Object.entries(answers).find(([start]) => line.startsWith(start))?.[1];
    if (answer === undefined) return failureResult('', 'ENOENT');
    // An answer that begins with `Error` becomes a failed run with that text. Any question with
    // `--json` gets an empty list, whatever the table says.
    return answer.startsWith('Error') ? failureResult(answer) : successResult(line.includes('--json') ? '[]' : answer);
  });
  const started = () => runner.mock.calls.map(([executable]) => executable);
  return {
    manager: new IntegrationManager({
      platform: 'linux',
      env: {},
      runner,
      antigravityApplicationCandidates: [],
      ...options,
    }),
    runner,
    started,
  };
}

const passedOver = (reason: string) =>
  `Saved location could not be used (${reason}); Tarrowind continued with automatic discovery.`;

test.each([
  ['codex-cli 0.2.0', { executable: '/opt/codex', hostVersion: '0.2.0', configuredExecutableActive: true }],
  ['Error: broken', { hostVersion: '0.1.0', configuredExecutableError: passedOver('Error: broken') }],
  [undefined, { hostVersion: '0.1.0', configuredExecutableError: passedOver('the selected file no longer exists') }],
])('a saved location that answers %s', async (answer, expected) => {
  // The `codex` on PATH fails, which leaves `/usr/bin/codex` as the one to fall back on. Without
  // an answer, `/opt/codex` is missing from the table and ends in ENOENT.
  const answers = { codex: 'Error: no', '/usr/bin/codex': 'v0.1.0', ...(answer && { '/opt/codex': answer }) };
  const { manager } = computer(answers, { executableOverrides: { codex: '/opt/codex' } });
  // These values describe the fallback. `expected` comes last, so the row in which the saved
  // location works can override them.
  expect(await inspect(manager, 'codex')).toMatchObject({
    detected: true,
    executable: '/usr/bin/codex',
    configuredExecutable: '/opt/codex',
    configuredExecutableActive: false,
    ...expected,
  });
});

test.each([
  ['linux', 'Antigravity', {}, { detectionKind: 'application', cliAvailable: false }],
  ['linux', 'antigravity', { agy: '1.2.0' }, { detectionKind: 'cli', executable: 'agy' }],
  ['win32', 'Antigravity.exe', {}, { detectionKind: 'application', cliAvailable: false }],
  ['win32', 'Antigravity IDE.exe', {}, { detectionKind: 'application', cliAvailable: false }],
  ['linux', 'antigravity-ide', { agy: '1.3.4' }, { detectionKind: 'cli', executable: 'agy' }],
] as const)('on %s, a chosen %s is never started, beside %j', async (platform, name, answers, expected) => {
  writeFiles(homedir(), { [name]: '' });
  const { manager, started } = computer(answers, { platform, executableOverrides: { antigravity: at(name) } });
  const found = await inspect(manager, 'antigravity');
  // The chosen application counts as in use although it was not run. Where `agy` answers, that
  // becomes the executable and the application's path is still reported.
  expect(found).toMatchObject({ applicationPath: at(name), configuredExecutableActive: true, ...expected });
  expect(found).not.toHaveProperty('configuredExecutableError');
  expect(started()).not.toContain(at(name));
});

test.each([
  ['win32', 'AppData/Local/Programs/Antigravity IDE/Antigravity IDE.exe', true],
  ['darwin', 'Applications/Antigravity IDE.app/Contents/Info.plist', true],
  ['win32', 'AppData/Local/Programs/Antigravity Tools/Antigravity Tools.exe', false],
] as const)('on %s, %s alone counts as Antigravity: %s', async (platform, file, detected) => {
  // The file is empty, so on macOS the bundle counts without stating an identifier. The last row
  // shows that a similar name is not enough.
  writeFiles(homedir(), { [file]: '' });
  const runner = async () => failureResult('', 'ENOENT');
  // Built without `computer`, which would set `antigravityApplicationCandidates` to an empty list
  // and so hide the usual places.
  expect(await inspect(new IntegrationManager({ platform, env: {}, runner }), 'antigravity')).toMatchObject({
    detected,
  });
});

test('tries a saved location that is also a usual place once', async () => {
  // Nothing answers, so no success ends the search early, and a second try of the same path would
  // show in the count.
  const { manager, started } = computer({}, { executableOverrides: { codex: '/usr/bin/codex' } });
  await manager.inspectAll();
  expect(started().filter((path) => path === '/usr/bin/codex')).toHaveLength(1);
});

test("finds after login what npm installed under a Node manager, the newest Node first, and in a trial none of the person's", async () => {
  const codexOf = (nvm: string, node: string) => at(`${nvm}/versions/node/${node}/bin/codex`);
  // The Node under `own` has the highest version, so it would win if the `NVM_DIR` given below
  // were followed.
  const [newest, older, own] = [
    codexOf('.nvm', 'v22.11.0'),
    codexOf('.nvm', 'v18.20.4'),
    codexOf('own/.nvm', 'v24.0.0'),
  ];
  // The keys are absolute paths already, hence the root as the folder to write to.
  writeFiles('/', { [newest]: '', [older]: '', [own]: '' });
  const { manager } = computer(
    { [newest]: '0.177.4', [older]: '0.1.0', [own]: '9.9.9' },
    { env: { NVM_DIR: at('own/.nvm') } },
  );
  expect(await inspect(manager, 'codex')).toMatchObject({ executable: newest, hostVersion: '0.177.4' });
});

test('asks Cursor, and no other, in the way in which an AppImage opens no window', async () => {
  const { manager, runner } = computer({ claude: '2.1.0', codex: '0.1.0', cursor: '3.1.0', agy: '1.2.0' });
  await manager.inspectAll();
  // The third argument of a call holds its options. A program may be asked more than once, so the
  // names are compared as a set.
  const askedSo = runner.mock.calls.filter(([, , { env }]) => env.ELECTRON_RUN_AS_NODE).map(([program]) => program);
  expect(new Set(askedSo)).toEqual(new Set(['cursor']));
});

test('runs the first command on PATH by the included runtime if it is a Node script, verifying that only when touched', async () => {
  writeFiles(homedir(), {
    node: '',
    'lib/cli.js': '#!/usr/bin/env node\r\n',
    'second/claude': '#!/bin/sh\n',
    'first/codex': '#!/bin/sh\n',
    'second/codex': '#!/usr/bin/env node\n',
  });
  // The link leads to a Node script, so `claude` has to be followed to its target before its first
  // line tells how to run it. That line ends in `\r\n`, which must not hide the match.
  symlinkSync(at('lib/cli.js'), at('first/claude'));
  const managedRuntime = vi.fn(async () => ({ state: 'ready', executable: at('node'), version: '24.0.0' }) as const);
  // The key for Node with the script stands before the one for Node alone, which begins the same
  // line. A result of 9.9.9 would mean that Node ran without this script.
  const { manager } = computer(
    { [`${at('node')} ${at('lib/cli.js')}`]: '2.1.0', [at('node')]: '9.9.9', codex: '0.1.0' },
    { env: { PATH: `relative:${at('first')}:${at('second')}` }, managedRuntime },
  );
  // The record names the command that was found, not the runtime that ran its script.
  expect(await inspect(manager, 'claude-code')).toMatchObject({ executable: 'claude', hostVersion: '2.1.0' });
  // Forgets the calls made for Claude Code, so that the next check speaks for the inspection of
  // Codex alone.
  managedRuntime.mockClear();
  expect(await inspect(manager, 'codex')).toMatchObject({ executable: 'codex', hostVersion: '0.1.0' });
  expect(managedRuntime).not.toHaveBeenCalled();

  // Changes the runtime's file on disk, after which the same manager has to ask for the runtime
  // again.
  appendFileSync(at('node'), 'tampered');
  await manager.inspectAll();
  expect(managedRuntime).toHaveBeenCalled();
});

describe('on Windows', () => {
  const platform = 'win32';
  const script = 'npm/node_modules/@openai/codex/bin/codex.js';
  const program = 'npm/node_modules/@openai/codex/bin/codex.exe';
  const naming = (...paths: string[]) => paths.map((path) => `"%~DP0\\${path.slice(4)}" %*`).join('\r\n');

  test.each([
    ['its script, run by a Node that is new enough', naming(script), '1.0.0'],
    ['its program before its script', naming(script, program), '2.0.0'],
    ['nothing that it does not name', '@echo off', null],
  ])("takes from npm's batch file %s", async (_, shim, hostVersion) => {
    // Script and program exist in each row, so the text of the batch file alone decides. The
    // second row names the script first, and the program is still preferred.
    writeFiles(homedir(), { 'npm/codex.cmd': shim, [script]: '', [program]: '' });
    // The `node.exe` on PATH says v18.0.0, this one v20.11.1. The script has an answer only when
    // this one runs it, so 1.0.0 shows which Node was used.
    const node = 'C:\\nvm\\node.exe';
    const { manager } = computer(
      {
        'node.exe --version': 'v18.0.0',
        [`${node} --version`]: 'v20.11.1',
        [`${node} ${at(script)}`]: '1.0.0',
        [at(program)]: '2.0.0',
      },
      { platform, env: { Path: `relative; "${at('npm')}"`, NVM_SYMLINK: 'C:\\nvm' } },
    );
    expect(await inspect(manager, 'codex')).toMatchObject({
      hostVersion,
      executable: hostVersion ? at('npm/codex.cmd') : 'codex.exe',
    });
  });

  test("looks for no agent where Claude's desktop application has a program of its name, and in all other folders", async () => {
    const local = 'C:\\Users\\ann\\AppData\\Local\\Microsoft';
    // Near misses that must stay: another folder of the same parent, the same name on another
    // drive, and a folder below the one left out.
    const others = [`${local}\\WinGet\\Links`, 'D:\\WindowsApps', `${local}\\WindowsApps\\bin`];
    // The unwanted folder stands here twice, the second time in quotes, in lower case and with a
    // trailing backslash.
    const Path = [`${local}\\WindowsApps`, ...others, `"${local}\\windowsapps\\"`].join(';');
    const { manager, runner } = computer({}, { platform, env: { Path } });
    await manager.inspectAll();
    // A set with one entry means that all calls got the same shortened `Path`.
    expect(new Set(runner.mock.calls.map(([, , { env }]) => env.Path))).toEqual(new Set([others.join(';')]));
  });

  test('starts Cursor only to run its command-line script', async () => {
    const executableOverrides = { cursor: at('Cursor/Cursor.exe') };
    // The answer fits anything below the `Cursor` folder, even `Cursor.exe` itself, so the first
    // inspection fails for want of the script and not of an answer.
    const { manager, runner, started } = computer({ [at('Cursor')]: '3.1.0' }, { platform, executableOverrides });
    expect(await inspect(manager, 'cursor')).toMatchObject({
      detected: false,
      configuredExecutableActive: false,
      configuredExecutableError: passedOver('its bundled command-line entry was not found next to it'),
    });
    expect(started()).not.toContain(executableOverrides.cursor);

    writeFiles(homedir(), { 'Cursor/resources/app/out/cli.js': '' });
    expect(await inspect(manager, 'cursor')).toMatchObject({ hostVersion: '3.1.0', configuredExecutableActive: true });
    // With `ELECTRON_RUN_AS_NODE` an Electron program acts as plain Node and runs the script given
    // first. `env` is compared as a whole, so another variable would fail the test.
    expect(runner).toHaveBeenCalledWith(
      executableOverrides.cursor,
      [at('Cursor/resources/app/out/cli.js'), '--version'],
      expect.objectContaining({ env: { HOME: homedir(), USERPROFILE: homedir(), ELECTRON_RUN_AS_NODE: '1' } }),
    );
  });

  test("does not take Cursor's usual place for in use just because it was saved", async () => {
    // No file is written there and no command answers, so the saved path is all that speaks for
    // Cursor.
    const cursor = at('AppData/Local/Programs/cursor/Cursor.exe');
    const { manager } = computer({}, { platform, executableOverrides: { cursor } });
    expect(await inspect(manager, 'cursor')).toMatchObject({ detected: false, configuredExecutableActive: false });
  });

  test('says so when Codex is there only as an app of the Store', async () => {
    // The registry query is the one command that answers, so the Store package explains the
    // missing command line without counting as one.
    const { manager } = computer({ 'C:\\Windows\\System32\\reg.exe query': 'OpenAI.Codex_1' }, { platform });
    expect((await inspect(manager, 'codex')).inspectionError).toMatch(/^The Codex desktop app \(Microsoft Store\)/);
  });
});

describe('on macOS', () => {
  const bundle = (name: string, identifier: string) => {
    // A property list in plain text is read by pattern, without starting `plutil`. The line break
    // and tab between key and value must be allowed for.
    const text = `<key>CFBundleIdentifier</key>\n\t<string>${identifier}</string><key>CFBundleShortVersionString</key><string>1.4.2</string>`;
    writeFiles(homedir(), { [`${name}/Contents/Info.plist`]: text });
    return at(name);
  };

  test('knows a desktop application by its identifier, and takes only that of Antigravity for the agent', async () => {
    const claude = bundle('Applications/Claude.app', 'com.anthropic.claudefordesktop');
    // Neither name nor place is the usual one, so the identifier has to settle it. For `impostor`
    // it is the other way round: a usual name with a foreign identifier.
    const antigravity = bundle('Elsewhere/Renamed.app', 'com.google.antigravity');
    const impostor = bundle('Applications/ChatGPT.app', 'com.example.other');
    const { manager, started } = computer(
      {},
      {
        platform: 'darwin',
        executableOverrides: { antigravity },
        applicationCandidates: { 'claude-code': [claude], codex: [impostor] },
      },
    );
    // The gap skips Cursor, which comes third.
    const [inClaude, inCodex, , inAntigravity] = await manager.inspectAll();
    expect(inClaude).toMatchObject({ detected: false, applicationPath: claude, detectionKind: 'application' });
    expect(inClaude?.inspectionError).toMatch(/^Claude desktop is installed/);
    expect(inCodex).not.toHaveProperty('applicationPath');
    expect(inAntigravity).toMatchObject({
      detected: true,
      detectionKind: 'application',
      cliAvailable: false,
      hostVersion: '1.4.2',
      configuredExecutableActive: true,
    });
    // The version 1.4.2 was therefore read from the bundle and not asked of the program.
    expect(started()).not.toContain(antigravity);
  });

  test('finds the command line inside a chosen application', async () => {
    // The ending is in capitals because bundle names are matched without regard to case.
    const resources = at('Codex.APP/Contents/Resources');
    // Without the packaged command line, the older place is given without a check that anything is
    // there.
    expect(await cliInsideAppBundle('codex', at('Codex.APP'), 'darwin')).toBe(`${resources}/codex`);
    // Making `codex` a folder is enough, since the lookup asks only whether the path exists.
    mkdirSync(`${resources}/codex-cli/bin/codex`, { recursive: true });
    expect(await cliInsideAppBundle('codex', at('Codex.APP'), 'darwin')).toBe(`${resources}/codex-cli/bin/codex`);
    expect(await cliInsideAppBundle('codex', at('Codex.APP'), 'linux')).toBe(at('Codex.APP'));
  });
});

describe('what a plugin needs to run', () => {
  test("without the included runtime, a Node that is new enough for the agent's plugin", async () => {
    // Names under `.invalid` never resolve, so no release can be fetched from here.
    const managedCatalogBase = 'http://refused.invalid';
    const { manager } = computer({ claude: '2.1.0', codex: '0.1.0', node: 'v18.20.4' }, { managedCatalogBase });
    expect(await manager.prepareInstallPlan('codex')).toMatchObject({
      blockedCode: 'NODE_REQUIRED',
      blockedReason: expect.stringMatching(/^Vextal for Codex requires Node.js 20 or newer/),
      prerequisite: { id: 'node', minimumMajor: 20 },
    });
    // The same Node 18 does not hold up Claude Code, whose plan gets as far as the missing
    // release.
    expect((await manager.prepareInstallPlan('claude-code')).blockedCode).toBe('RELEASE_UNAVAILABLE');
  });

  test('with it, that it is ready, whatever Node the computer has', async () => {
    const message = updateFailures.runtimeNotReady;
    const managedRuntime = async () => ({ state: 'repair-required', message }) as const;
    // Node 24 would satisfy the check for Node, so the refusal can come only from the runtime that
    // is not ready.
    const { manager } = computer({ codex: '0.1.0', node: 'v24.0.0' }, { managedRuntime });
    const plan = await manager.prepareInstallPlan('codex');
    expect(plan).toMatchObject({ blockedCode: 'RUNTIME_REPAIR_REQUIRED', blockedReason: message });
    expect(plan).not.toHaveProperty('prerequisite');
  });
});
