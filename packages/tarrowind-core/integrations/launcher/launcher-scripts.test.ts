/*
 * Runs the generated launcher as a real executable and checks which copy of the tool it starts, or
 * how it refuses. Each case describes a home folder as a map of files; `launch` writes them with
 * the script, runs it and condenses exit status and output into one line. The tools are tiny
 * scripts that print their own label, so the line shows which one was chosen. The runtime is laid
 * out before each test, because the launcher finds no other Node.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { layOutRuntime } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { beforeEach, expect, test } from 'vitest';
import { runtimeCliLauncherScript } from './launcher-scripts.ts';

const CACHE = '.codex/plugins/cache/vextal/vextal';
const ROOT = '.config/vextal/native-marketplaces/codex';
/**
 * The release pointer accepts only a name that starts with a digit and ends in a hyphen and 64
 * hexadecimal digits, so the suffix is padded to that length.
 */
const RELEASE = `1.0.0-${'a'.repeat(64)}`;

const tool = (folder: string, name: string) => ({
  [`${folder}/dist/cli/main.js`]: `console.log('${name}', ...process.argv.slice(2));`,
});
const cached = (...versions: string[]) => Object.assign({}, ...versions.map((one) => tool(`${CACHE}/${one}`, one)));
const pointer = (directory: unknown) => ({ [`${ROOT}/active.json`]: JSON.stringify({ directory }) });

/** With no Node on the PATH, and options that would stop one from starting. */
function launch(files: FolderContents, hostId: CodingCliId = 'codex') {
  writeFiles(homedir(), { ...files, 'bin/vextal': runtimeCliLauncherScript(hostId) });
  // The script is started directly and not through a shell or Node, so it needs the executable bit
  // and its own first line has to work.
  chmodSync(join(homedir(), 'bin/vextal'), 0o755);
  const env = { HOME: homedir(), PATH: '/nowhere', NODE_OPTIONS: '--no-such-option' };
  const { status, stdout, stderr } = spawnSync(join(homedir(), 'bin/vextal'), ['a b'], { env, encoding: 'utf8' });
  return `${status} ${(stdout + stderr).trim().replace(homedir(), '~')}`;
}

beforeEach(() => void layOutRuntime());

// Versions compare by number, not as text: 1.10.0 beats 1.9.0, and also its own beta, while
// `latest` is no version. Among pre-releases `rc.10` beats `rc.9`, the shorter `rc` is below both,
// and the purely numeric `1` is lowest. The pointer `1/../../…` does match the pattern for a
// release name; it is refused because it differs from its own basename.
test.each<[string, FolderContents, string]>([
  [
    'the active release before any cached',
    { ...pointer(RELEASE), ...tool(`${ROOT}/${RELEASE}/vextal`, 'active'), ...cached('9.0.0') },
    '0 active a b',
  ],
  ['the highest cached version', cached('1.9.0', '1.10.0', '1.10.0-beta.1', 'latest'), '0 1.10.0 a b'],
  ['the highest pre-release', cached('2.0.0-rc.9', '2.0.0-rc.10', '2.0.0-rc', '2.0.0-1'), '0 2.0.0-rc.10 a b'],
  ['as a module too', { ...cached('1.0.0'), 'package.json': '{"type":"module"}' }, '0 1.0.0 a b'],
  [
    'nothing in an empty cache',
    { [`${CACHE}/1.0.0/other`]: '' },
    `1 vextal: No installed Vextal native plugin was found in ~/${CACHE}`,
  ],
  ['nothing that a pointer leads out to', pointer(`1/../../${RELEASE}`), '1 vextal: Invalid native release pointer'],
  [
    'nothing on another Node',
    { '.config/vextal/runtimes/current': 'node-22.1.0\n' },
    '1 Vextal runtime needs repair. Open Tarrowind.',
  ],
])('runs %s', (_, files, outcome) => {
  expect(launch(files)).toBe(outcome);
});

test('follows no link to a tool', () => {
  // The file `keep` is there only so that the folder exists for the link. The link's target would
  // run, so the failure comes from the link alone.
  writeFiles(homedir(), { ...tool('other', 'other'), [`${ROOT}/${RELEASE}/vextal/dist/cli/keep`]: '' });
  symlinkSync(join(homedir(), 'other/dist/cli/main.js'), join(homedir(), ROOT, RELEASE, 'vextal/dist/cli/main.js'));
  expect(launch(pointer(RELEASE))).toBe('1 vextal: Unsafe native dispatcher');
});

// Cursor's plugin has one fixed folder, without a version. Claude Code's is found by searching the
// cache, as no pointer exists here.
test("runs the tool of each agent's own plugin", () => {
  expect(launch(tool('.cursor/plugins/local/vextal', 'cursor'), 'cursor')).toBe('0 cursor a b');
  expect(launch(tool('.claude/plugins/cache/vextal-ai/vextal/1.0.0', 'claude'), 'claude-code')).toBe('0 claude a b');
});
