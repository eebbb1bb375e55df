/** Judges figures and words them. */
import type { Delay, Figure, Ratio } from './figure.ts';
import { median } from './measuring/samples.ts';

/** A line for each figure, in columns: names to the left, numbers to the right. */
export function tableOf(figures: Figure[]): string[] {
  // Only a delay has `runsMs`, so its presence tells the two kinds apart.
  const rows = figures.map((figure) => ('runsMs' in figure ? delayRow(figure) : ratioRow(figure)));
  const widthOf = (column: number) => Math.max(...rows.map((row) => row[column]!.length));
  // Columns 1 and 3 hold the numbers and are padded on the left, so that their units line up.
  const padded = (cell: string, column: number) =>
    column % 2 ? cell.padStart(widthOf(column)) : cell.padEnd(widthOf(column));
  return rows.map((row) => row.map(padded).join('  ').trimEnd());
}

function ratioRow(figure: Ratio): string[] {
  const { value, reference, aim } = figure;
  // Multiplies instead of dividing, so a reference of 0 can be judged: 0 meets it and 1 does not.
  // NaN fails every comparison and is therefore missed.
  return [...measured(figure), aim ? verdict(value <= aim.times * reference.value, timesInWords(aim.times)) : ''];
}

function delayRow({ name, runsMs, reference, aim }: Delay): string[] {
  // The median lets two slow runs of five pass; the spread still shows them.
  const value = median(runsMs);
  const spread = `(five runs: ${rounded(Math.min(...runsMs))} to ${rounded(Math.max(...runsMs))})`;
  return [
    ...measured({ name, unit: 'ms', value, reference }),
    aim ? `${verdict(value <= aim.ms, `at most ${aim.ms} ms`)} ${spread}` : spread,
  ];
}

function measured({ name, unit, value, reference }: Ratio): string[] {
  return [
    name,
    `${rounded(value)} ${unit}`,
    `| ${reference.name}`,
    `${rounded(reference.value)} ${unit}`,
    '|',
    reference.value === 0 ? '' : `${(value / reference.value).toFixed(2)}×`,
  ];
}

function verdict(met: boolean, aim: string): string {
  return `${met ? 'met' : 'MISSED'}: ${aim}`;
}

function timesInWords(times: number): string {
  if (times === 0) return 'none';
  return times === 1 ? 'no more' : `at most ${times} times`;
}

/**
 * Whole numbers and those from 100 up get no decimals, others three digits: 8 gives 8, 123.4 gives
 * 123, 3.14159 gives 3.14.
 */
function rounded(value: number): string {
  return Number.isInteger(value) || Math.abs(value) >= 100 ? value.toFixed(0) : value.toPrecision(3);
}
