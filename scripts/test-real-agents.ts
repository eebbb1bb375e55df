/**
 * `npm run test:real-agents`: the tests in `tests/real-agents`, against the real Claude Code and Codex. The programs
 * come from npm into a temporary folder, or are kept in the one that `VEXTAL_REAL_AGENTS_FOLDER` names, and run only
 * shut in. They are those that the stand-ins follow, or with `VEXTAL_REAL_AGENTS_NEWEST=1` the newest. Arguments go to
 * Vitest.
 */
import { spawnSync } from 'node:child_process';
import { constants, copyFileSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { AGENT_VERSIONS } from '@tarrowind/stand-ins/agents/agent-versions.ts';

const ROOT = join(import.meta.dirname, '..');
const TESTS = 'tests/real-agents';

const state = mkdtempSync(join(tmpdir(), 'tarrowind-real-agents-'));
// Ctrl+C ends the child, and this process stays to remove some hundred megabytes.
process.on('SIGINT', () => {});
try {
  if (process.platform !== 'linux') throw new Error('The real agents can be shut in on Linux only.');
  const programs = resolve(process.env.VEXTAL_REAL_AGENTS_FOLDER || join(state, 'programs'));
  install(programs);
  const vitest = ['node', 'node_modules/vitest/vitest.mjs', 'run', '--config', `${TESTS}/vitest.config.ts`];
  const args = [`${TESTS}/shut-in.sh`, programs, state, ...vitest, ...process.argv.slice(2)];
  process.exitCode = spawnSync('/bin/sh', args, { cwd: ROOT, stdio: 'inherit' }).status ?? 1;
} catch (error) {
  console.error(errorMessage(error));
  process.exitCode = 1;
} finally {
  rmSync(state, { recursive: true, force: true });
}

/** Leaves `claude`, `codex` and this Node in the folder's `bin`. No install script runs: it would not be shut in. */
function install(folder: string): void {
  const dependencies = { '@anthropic-ai/claude-code': AGENT_VERSIONS.claude, '@openai/codex': AGENT_VERSIONS.codex };
  mkdirSync(join(folder, 'bin'), { recursive: true });
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ private: true, dependencies }));
  // Only when npm is asked for it by name does it look for a newer one than the folder has.
  const newest = process.env.VEXTAL_REAL_AGENTS_NEWEST ? Object.keys(dependencies).map((name) => `${name}@latest`) : [];
  const args = ['install', ...newest, '--prefix', folder, '--ignore-scripts', '--no-audit', '--no-fund'];
  if (spawnSync('npm', args, { cwd: folder, stdio: 'inherit' }).status !== 0) {
    throw new Error('The agents could not be installed. Mend what npm reports above and try again.');
  }
  spawnSync('npm', ['ls', '--prefix', folder], { stdio: 'inherit' });
  const targets = {
    claude: `@anthropic-ai/claude-code-linux-${process.arch}/claude`,
    codex: '@openai/codex/bin/codex.js',
  };
  for (const [name, target] of Object.entries(targets)) {
    rmSync(join(folder, 'bin', name), { force: true });
    symlinkSync(`../node_modules/${target}`, join(folder, 'bin', name));
  }
  copyFileSync(process.execPath, join(folder, 'bin', 'node'), constants.COPYFILE_FICLONE);
}
