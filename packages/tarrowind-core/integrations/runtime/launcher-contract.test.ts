/*
 * Runs the contract check over releases built in memory, then the POSIX launcher text in a real
 * `/bin/sh`. `release` lays out a valid set of files that each case spoils or extends in one
 * place, and the small builders above it spell launcher commands as a plugin's JSON would hold
 * them. They write the options and the bootstrap out again instead of calling the production
 * builders, so a change to those shows up here.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { describe, expect, test } from 'vitest';
import { validateManagedRuntimeContract } from './launcher-contract.ts';
import { managedRuntimeLaunchers } from './launcher-texts.ts';

const { posix, powershell } = managedRuntimeLaunchers;
/**
 * The backslash keeps `${...}` as literal text: the check matches the placeholder itself, and
 * nothing here is filled in.
 */
const ROOT = `\${CURSOR_PLUGIN_ROOT}`;
const OPTIONS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];
const POSIX_LINE = `/bin/sh "${ROOT}/runtime/launch.sh" stop.js`;
const windowsLine = (root: string) => `powershell.exe ${OPTIONS.join(' ')} -File "${root}/runtime/launch.ps1" stop.js`;
const env = { VEXTAL_HOST: 'codex' };
/**
 * `args` is `unknown[]` so that a case can pass a number, and `name` is open so that one can pass
 * something other than `vextal`.
 */
const posixBootstrap = (name: string, ...args: unknown[]) => ({
  command: '/bin/sh',
  args: ['-c', posix, name, ...args],
  env,
});
/**
 * Takes the base64 ready-made, so that a case can give a text that decodes to the same arguments
 * but is written differently.
 */
function windowsBootstrap(base64: string) {
  const opening = `$args = @(ConvertFrom-Json ([Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${base64}'))))`;
  return { command: 'powershell.exe', args: [...OPTIONS, '-Command', `${opening}\n${powershell}`], env };
}

/**
 * `files` and `contract` are spread last, so they replace the valid defaults. Strings become bytes
 * as they are, objects become JSON.
 */
function release(platform: string, files: Record<string, string | object> = {}, contract = {}) {
  const all = {
    'runtime/contract.json': { schemaVersion: 1, provider: 'tarrowind', nodeMajor: 24, platform, ...contract },
    'runtime/launch.sh': posix,
    'runtime/launch.ps1': powershell,
    ...files,
  };
  return new Map(
    Object.entries(all).map(([path, one]) => [path, Buffer.from(typeof one === 'string' ? one : JSON.stringify(one))]),
  );
}

describe('the contract', () => {
  test('does not bind a release that has none', () => {
    const files = new Map([['mcp.json', Buffer.from('{ "command": "node" }')]]);
    // `toBe` asks for the very same map, although its `mcp.json` calls plain `node`.
    expect(validateManagedRuntimeContract(files)).toBe(files);
  });

  // The darwin case spoils only `launch.ps1`: both launchers are compared whatever the platform
  // is.
  test.each([
    ['an extra key', release('linux', {}, { extra: 1 })],
    ['another Node', release('linux', {}, { nodeMajor: 22 })],
    ['an unknown platform', release('freebsd')],
    ["one byte more in the other platform's launcher", release('darwin', { 'runtime/launch.ps1': `${powershell}\n` })],
    ['a launcher of its own', release('linux', { 'runtime/launch.sh': 'exec node "$@"' })],
  ])('is invalid with %s', (_, files) => {
    expect(() => validateManagedRuntimeContract(files)).toThrow('Invalid managed runtime launcher contract');
  });

  // The second linux case holds a Windows line, since `commandWindows` is read as win32 on every
  // platform. The last two carry `env`, which marks them as Codex's and so calls for the inline
  // bootstrap.
  test.each([
    ['darwin', { command: POSIX_LINE }, { command: 'node stop.js' }],
    ['win32', { command: windowsLine('.') }, { command: 'node stop.js' }],
    ['linux', { commandWindows: windowsLine('$env:PLUGIN_ROOT') }, { commandWindows: 'node stop.js' }],
    ['linux', { command: '/bin/sh', args: ['./runtime/launch.sh', 'a'] }, { command: 'node', args: ['a'] }],
    [
      'win32',
      { command: 'powershell.exe', args: [...OPTIONS, '-File', `${ROOT}/runtime/launch.ps1`, 'a'] },
      { command: 'node', args: ['a'] },
    ],
    ['linux', posixBootstrap('vextal', 'a'), { command: 'node', args: ['a'], env }],
    ['win32', windowsBootstrap(btoa('["a"]')), { command: 'node', args: ['a'], env }],
  ])('gives a launcher command for %s back as plain Node (%#)', (platform, entry, plain) => {
    const files = release(platform, { 'hooks.json': { deep: [entry] } });
    // Compared as text, so the order of the keys counts too. The next line shows that the map
    // passed in keeps its launcher commands.
    expect(`${validateManagedRuntimeContract(files).get('hooks.json')}`).toBe(JSON.stringify({ deep: [plain] }));
    expect(`${files.get('hooks.json')}`).toBe(JSON.stringify({ deep: [entry] }));
  });

  // `nodemon` gets past the test for system Node and fails the later one. `./runtime/launch.sh` is
  // a good launcher by itself, but not beside Codex's `env`. The line break put into the base64
  // leaves the decoded `["a"]` unchanged, so only making the bootstrap again tells the two apart.
  test.each([
    ['linux', { command: 'node', args: ['a'] }, 'Managed plugin cannot require system Node'],
    ['linux', { commandWindows: 'node\tstop.js' }, 'Managed plugin cannot require system Node'],
    ['win32', { command: POSIX_LINE }, 'Invalid managed runtime command'],
    ['linux', { command: '/bin/sh', args: ['/tmp/runtime/launch.sh', 'a'] }, 'Invalid managed runtime command'],
    ['linux', { command: 'nodemon' }, 'Invalid managed runtime command'],
    ['linux', { commandWindows: windowsLine(ROOT) }, 'Invalid managed Windows runtime command'],
    ['linux', posixBootstrap('other', 'a'), 'Invalid managed Codex bootstrap'],
    ['linux', posixBootstrap('vextal', 1), 'Invalid managed Codex bootstrap'],
    ['linux', { command: '/bin/sh', args: ['./runtime/launch.sh'], env }, 'Invalid managed Codex bootstrap'],
    ['win32', windowsBootstrap(btoa('["a"]').replace(/..../, '$&\n')), 'Invalid managed Codex bootstrap'],
  ])('refuses a command for %s that goes another way (%#)', (platform, entry, refusal) => {
    expect(() => validateManagedRuntimeContract(release(platform, { '.mcp.json': { deep: [entry] } }))).toThrow(
      refusal,
    );
  });

  test("wants Codex's two files to start the server alike, and only once", () => {
    const vextal = posixBootstrap('vextal', 'a');
    // A JSON array of strings is also a valid TOML array, which lets the check compare the two
    // files as text.
    const toml = `command = "/bin/sh"\nargs = ${JSON.stringify(vextal.args)}\n`;
    const check = (text: string) => () =>
      validateManagedRuntimeContract(
        release('linux', { '.mcp.json': { mcpServers: { vextal } }, 'config.toml': text }),
      );
    expect(check(toml)).not.toThrow();
    // The first text has two `command` lines, the second passes `"b"` where `.mcp.json` passes
    // `"a"`.
    for (const wrong of [`${toml}command = "/bin/sh"\n`, toml.replace('"a"', '"b"')]) {
      expect(check(wrong)).toThrow('Managed Codex TOML and MCP launchers must match');
    }
  });
});

// The last release name would lead to the folder that exists, yet is refused for its slashes. `[a
// b][]` shows one argument kept whole and both Node variables gone.
test.each([
  ['node-24.1.0-linux\n', 0, '[a b][]\n', ''],
  ['node-22.1.0\n', 1, '', 'Vextal runtime needs repair. Open Tarrowind.\n'],
  ['node-24.1.0 linux\n', 1, '', ''],
  ['node-24.1.0-linux/../node-24.1.0-linux\n', 1, '', ''],
])('the POSIX launcher, pointed to %j, ends with %i', (current, status, stdout, stderr) => {
  const root = join(homedir(), '.config', 'vextal', 'runtimes');
  writeFiles(root, { current, 'node-24.1.0-linux/node': '#!/bin/sh\necho "[$1][$NODE_OPTIONS$NODE_PATH]"' });
  chmodSync(join(root, 'node-24.1.0-linux', 'node'), 0o755);
  const env = { HOME: homedir(), NODE_OPTIONS: '--require=x', NODE_PATH: '/x' };
  // After `-c` and the script, `sh` takes `vextal` as `$0`, so `a b` arrives as `$1`.
  expect(spawnSync('/bin/sh', ['-c', posix, 'vextal', 'a b'], { env, encoding: 'utf8' })).toMatchObject({
    status,
    stdout,
    stderr,
  });
});

// `env` is a function so that `homedir()` is read when the test runs, not when this table is
// built.
test.each([
  ['runtime', () => ({ HOME: homedir() })],
  ['home', () => ({})],
])('the POSIX launcher without a %s fails, but not as a hook does to block its agent', (_, env) => {
  expect(spawnSync('/bin/sh', ['-c', posix, 'vextal', 'hook.js'], { env: env() }).status).toBe(1);
});
