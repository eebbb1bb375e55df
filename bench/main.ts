/** Runs the benchmarks in `suites/`, or those named, and prints each figure beside its reference. */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { NODE_FLAGS } from '../app/node-flags.ts';
import type { Figure } from './figure.ts';
import { tableOf } from './report.ts';

const suites = readdirSync(join(import.meta.dirname, 'suites'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => basename(file, '.ts'));
const asked = process.argv.length > 2 ? process.argv.slice(2) : suites;

const unknown = asked.find((name) => !suites.includes(name));
if (unknown) {
  console.error(`There is no benchmark "${unknown}". Choose from: ${suites.join(', ')}.`);
  process.exit(1);
}

if (asked.length === 1 && NODE_FLAGS.every((flag) => process.execArgv.includes(flag))) {
  await runSuite(asked[0]!);
} else {
  // A process for each suite, so that none inherits another's heap, environment or warm code. It runs as the app does:
  // in a larger nursery, collecting garbage takes longer at a time.
  for (const name of asked) {
    const args = [...NODE_FLAGS, import.meta.filename, name];
    if (spawnSync(process.execPath, args, { stdio: 'inherit' }).status !== 0) process.exitCode = 1;
  }
}

async function runSuite(name: string): Promise<void> {
  console.log(`\n${name}`);
  const home = mkdtempSync(join(tmpdir(), 'tw-bench-'));
  process.env.HOME = home;
  try {
    const { measure }: { measure(): Promise<Figure[]> } = await import(`./suites/${name}.ts`);
    for (const line of tableOf(await measure())) console.log(`  ${line}`);
  } finally {
    rmSync(home, { recursive: true, maxRetries: 5 });
  }
}
