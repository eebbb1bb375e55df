/**
 * `npm run test:crashes`: the long transactions' tests with every pair of deaths, of which `npm test` takes a sample.
 * It runs for hours. Arguments go to Vitest; name test files to run only those.
 */
import { spawnSync } from 'node:child_process';
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
const tallyFile = join(root, 'build', 'crash-tally.jsonl');
const args = process.argv.slice(2);
const samples = (file: string) => /samplePairs|proveCrashSafe/.test(readFileSync(join(root, file), 'utf8'));
const tests = globSync('{app,packages}/**/*.test.ts', { cwd: root, exclude: ['**/node_modules'] }).filter(samples);

mkdirSync(join(root, 'build'), { recursive: true });
writeFileSync(tallyFile, '');
const { status } = spawnSync('vitest', ['run', ...(args.some((arg) => !arg.startsWith('-')) ? [] : tests), ...args], {
  cwd: root,
  env: { ...process.env, CRASH_ALL_PAIRS: '1', CRASH_TALLY: tallyFile },
  stdio: 'inherit',
  shell: process.platform === 'win32',
});

const tallies = readFileSync(tallyFile, 'utf8').split('\n').filter(Boolean);
const sum = (what: string) => tallies.reduce((total, line) => total + JSON.parse(line)[what], 0);
console.log(
  `The transactions survived ${sum('deaths')} deaths, ${sum('pairs')} pairs and ${sum('signals')} real kills`,
);
process.exitCode = status ?? 1;
