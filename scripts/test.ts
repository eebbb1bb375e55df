/** Types, lint and every test, closed by one line that counts them. Arguments go to Vitest. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { packRuntime } from './pack-runtime.ts';

interface Report {
  numPassedTests: number;
  numFailedTests: number;
  numPendingTests: number;
}

const root = join(import.meta.dirname, '..');
const REPORT = 'build/test-report.json';
const reportFile = join(root, REPORT);
const options = { cwd: root, shell: process.platform === 'win32' };

/** What it says is kept for later: on a terminal, the tests' display would wipe it away. */
async function check(program: string, ...args: string[]): Promise<{ passed: boolean; output: string }> {
  const child = spawn(program, args, { ...options, stdio: ['ignore', 'pipe', 'pipe'] });
  const [[exitCode], ...output] = await Promise.all([once(child, 'close'), text(child.stdout), text(child.stderr)]);
  return { passed: exitCode === 0, output: output.join('') };
}

await Promise.all([packRuntime(), rm(reportFile, { force: true })]);
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${REPORT}`];
const tests = spawn('vitest', ['run', ...reporters, ...process.argv.slice(2)], { ...options, stdio: 'inherit' });
const [[testsExitCode], ...checks] = await Promise.all([
  once(tests, 'close'),
  check('tsc', '--noEmit'),
  check('biome', 'check', '--error-on-warnings'),
]);
for (const { output } of checks) process.stdout.write(output);

const report = (await readJsonFile(reportFile)) as Report | undefined;
const skipped = report?.numPendingTests ?? 0;
// A file that does not load, or a stray error, fails the run without failing a test.
const failedTests = Math.max(report?.numFailedTests ?? 0, testsExitCode === 0 ? 0 : 1);
const failed = failedTests + checks.filter(({ passed }) => !passed).length;
console.log(`${report?.numPassedTests ?? 0} passed, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ''}`);
process.exitCode = failed > 0 ? 1 : 0;
