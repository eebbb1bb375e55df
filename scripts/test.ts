/** Types, lint and every test, closed by one line that counts them. Arguments go to Vitest. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { packRuntime } from './pack-runtime.ts';

interface Report {
  numPassedTests: number;
  numFailedTests: number;
  numPendingTests: number;
}

const root = join(import.meta.dirname, '..');
const reportFile = join(root, 'build', 'test-report.json');

async function passes(program: string, ...args: string[]): Promise<boolean> {
  const child = spawn(program, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' });
  const [exitCode] = await once(child, 'close');
  return exitCode === 0;
}

await Promise.all([packRuntime(), rm(reportFile, { force: true })]);
const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${reportFile}`];
const [testsPass, ...checks] = await Promise.all([
  passes('vitest', 'run', ...reporters, ...process.argv.slice(2)),
  passes('tsc', '--noEmit'),
  passes('biome', 'check', '--error-on-warnings'),
]);

const report = (await readJsonFile(reportFile)) as Report | undefined;
const skipped = report?.numPendingTests ?? 0;
// A file that does not load, or a stray error, fails the run without failing a test.
const failedTests = Math.max(report?.numFailedTests ?? 0, testsPass ? 0 : 1);
const failed = failedTests + checks.filter((passed) => !passed).length;
console.log(`${report?.numPassedTests ?? 0} passed, ${failed} failed${skipped > 0 ? `, ${skipped} skipped` : ''}`);
process.exitCode = failed > 0 ? 1 : 0;
