/** Runs the benchmarks in `suites/`, or those named, and prints each figure beside its reference. */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { Figure } from './figure.ts';

const suites = readdirSync(join(import.meta.dirname, 'suites'))
  .filter((file) => file.endsWith('.ts'))
  .map((file) => basename(file, '.ts'));
const asked = process.argv.length > 2 ? process.argv.slice(2) : suites;

const unknown = asked.find((name) => !suites.includes(name));
if (unknown) {
  console.error(`There is no benchmark "${unknown}". Choose from: ${suites.join(', ')}.`);
  process.exit(1);
}

if (asked.length === 1) {
  await runSuite(asked[0]!);
} else {
  // A process for each suite, so that none inherits another's heap, environment or warm code.
  for (const name of asked) {
    if (spawnSync(process.execPath, [import.meta.filename, name], { stdio: 'inherit' }).status !== 0)
      process.exitCode = 1;
  }
}

async function runSuite(name: string): Promise<void> {
  console.log(`\n${name}`);
  const { measure }: { measure(): Promise<Figure[]> } = await import(`./suites/${name}.ts`);
  const rows = (await measure()).map(columnsOf);
  const widthOf = (column: number) => Math.max(...rows.map((row) => row[column]!.length));
  for (const row of rows) {
    const cells = row.map((cell, column) =>
      column % 2 ? cell.padStart(widthOf(column)) : cell.padEnd(widthOf(column)),
    );
    console.log(`  ${cells.join('  ')}`.trimEnd());
  }
}

function columnsOf({ name, unit, value, reference, aim }: Figure): string[] {
  return [
    name,
    `${rounded(value)} ${unit}`,
    `| ${reference.name}`,
    `${rounded(reference.value)} ${unit}`,
    '|',
    reference.value === 0 ? '' : `${(value / reference.value).toFixed(2)}×`,
    aim ? `${aim.met ? 'met' : 'MISSED'}: ${aim.text}` : '',
  ];
}

function rounded(value: number): string {
  return Number.isInteger(value) || Math.abs(value) >= 100 ? value.toFixed(0) : value.toPrecision(3);
}
