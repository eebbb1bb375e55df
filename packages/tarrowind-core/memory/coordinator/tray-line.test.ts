/*
 * Checks the tray's line for reports that differ from a default one only in the fields given, read
 * so many seconds after their pass.
 */
import type { FerylSyncReport } from '@tarrowind/shared/app-records/memory-sync.ts';
import { hostRow, PASS_AT, quotaOf, reportOf, suggestionOf } from '@tarrowind/shared/testing/memory-sync-reports.ts';
import { expect, test } from 'vitest';
import { memorySyncTrayLine } from './tray-line.ts';

/**
 * An open question counts as one thing that needs attention: with two suggestions it makes 3.
 */
const asked = { ...reportOf().delivery, prompt: 'pending' as const };
const troubled = [hostRow('codex', { status: 'needs_attention' })];

// The unit is chosen before the age is rounded: 3580 seconds are under an hour and so give 60m,
// not 1h, and 5400 are 1.5 hours, which round to 2h.
test.each<[Partial<FerylSyncReport>, number, string | null]>([
  [{}, 89, 'synced just now'],
  [{}, 3580, 'synced 60m ago'],
  [{}, 5400, 'synced 2h ago'],
  [{}, 86_400, 'synced 1d ago'],
  [{ at: 'once' }, 0, 'synced'],
  [{ mode: 'paid' }, 0, null],
  [{ quota: quotaOf({ writesExhausted: true }), delivery: asked }, 0, 'paused: write limit'],
  [{ quota: quotaOf({ autoGate: 'none' }), blocked: 'lease_held' }, 0, 'synced just now · paused: automatic uploads'],
  [{ blocked: 'lease_held', hosts: troubled }, 0, 'synced just now · another device is syncing · 1 needs attention'],
  [{ suggestions: [suggestionOf('a'), suggestionOf('b')], delivery: asked }, 0, 'synced just now · 3 need attention'],
  [{ blocked: 'state_damaged' }, 0, 'synced just now · 1 needs attention'],
])('the tray’s line, case %#', (changes, seconds, line) => {
  const now = Date.parse(PASS_AT) + seconds * 1000;
  expect(memorySyncTrayLine(reportOf(changes), now)).toBe(line && `Vextal Feryl · ${line}`);
});
