/*
 * Condenses measured waits into one line of parts joined by dots. The record is unchecked, so each
 * figure is tested by itself and a bad one is dropped without losing the others. Lists are cut and
 * filtered before the part builders see them, and a builder without durations adds nothing.
 */
import { isAmount, isCount } from '@tarrowind/shared/agent/budget-view.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { formatCount } from '../../windows/copy/format-count.ts';
import { seconds } from './amounts.ts';

const KEPT_DURATIONS = 64;
const DAY_MS = 86_400_000;
const MAX_CHECKS = 1_000_000;

/** Where a task waited for the service, in one line. Null when nothing was measured. */
export function summarizeTaskTiming(timing: unknown): string | null {
  if (!isRecord(timing)) return null;
  const parts = [
    ...(isDuration(timing.contextMs) ? [`context preparation ${seconds(timing.contextMs)}`] : []),
    ...reportParts(durations(timing.reportMs)),
    ...checkParts(durations(timing.checkMs), tally(timing.checks), tally(timing.checksShared)),
  ];
  return parts.length > 0 ? ['Measured on this computer', ...parts].join(' · ') : null;
}

function reportParts(reports: number[]): string[] {
  if (reports.length === 0) return [];
  if (reports.length > 3) return [`${reports.length} usage reports`, ...extremes(reports)];
  return [`usage ${reports.length === 1 ? 'report' : 'reports'} ${reports.map(seconds).join(', ')}`];
}

function checkParts(checks: number[], counted: number, shared: number): string[] {
  if (checks.length === 0) return [];
  // The count may be lower than the number of measured checks; the larger is shown.
  return [
    formatCount(Math.max(counted, checks.length), 'identity check'),
    ...extremes(checks),
    ...(shared > 0 ? [`${shared} reused an answer`] : []),
  ];
}

function extremes(times: number[]): string[] {
  // Callers return early on an empty list, for which Math.max would give -Infinity.
  return [`slowest ${seconds(Math.max(...times))}`, `latest ${seconds(times.at(-1) ?? 0)}`];
}

function durations(list: unknown): number[] {
  // The cut comes before the filter, so invalid entries also take up places among the last 64.
  return Array.isArray(list) ? list.slice(-KEPT_DURATIONS).filter(isDuration) : [];
}

function isDuration(value: unknown): value is number {
  return isAmount(value) && value <= DAY_MS;
}

function tally(value: unknown): number {
  // A count above the maximum becomes 0; it is not lowered to the maximum.
  return isCount(value) && value <= MAX_CHECKS ? value : 0;
}
