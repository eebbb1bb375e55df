/*
 * Compares the full title and detail text of four assignments. A table row gives the title, the
 * facts laid over a basic entry, and the detail up to its closing assignment part. Expected times
 * pass through the panel's own formatters, so the local time zone does not matter.
 */
import type { ActivityView } from '@tarrowind/core/devices/requests/roles.ts';
import { expect, test } from 'vitest';
import { localDateTime, localTime } from '../../panel/local-time.ts';
import { entryOf, inMinutes } from '../../testing/role-records.ts';
import { detailOf, headlineOf } from './activity-texts.ts';

const noon = localDateTime(inMinutes(0));
/**
 * Checked a minute ago, leased for nine more. The lease is expected in the text of the pending
 * delivery, but not in those of the completed and interrupted tasks.
 */
const leased = { guardCheckedAt: inMinutes(-1), leaseExpiresAt: inMinutes(9) };
const checked = `Access checked ${localTime(inMinutes(-1))}`;

// In the third row the attention reason and the stop cause are the same, and their sentence is
// expected once.
test.each<[title: string, Partial<ActivityView>, detail: string]>([
  [
    'Result delivery unconfirmed',
    { phase: 'delivery_pending', ...leased, checks: { total: 6, passed: 3, failed: 2, notRun: 1 } },
    `Updated ${noon}. 3 passed · 2 failed · 1 not run · 6 required. ${checked}. Lease last confirmed until ${localTime(inMinutes(9))}. Retry resends the saved result; it does not repeat the task`,
  ],
  [
    'Failed result delivered — the task stopped early',
    {
      phase: 'completed',
      ...leased,
      stopCause: { reason: 'guard_limit', limit: 'cost' },
      notices: [{ kind: 'limit_reached', limit: 'cost', at: inMinutes(0) }],
    },
    `The task reached its cost limit and stopped. Review the saved work before raising a limit or starting again. Limit reached: cost. The task stopped (${noon}). Updated ${noon}. ${checked}`,
  ],
  [
    'Needs review',
    { phase: 'needs_attention', attentionReason: 'context_changed', stopCause: { reason: 'context_changed' } },
    `The project’s context changed while the task was running, so it stopped before its next step. Review what it finished, then start a new task. Updated ${noon}. Access not yet confirmed`,
  ],
  ['Previous task stopped — review its outcome', { phase: 'interrupted', ...leased }, `Updated ${noon}. ${checked}`],
])('%s', (title, facts, detail) => {
  const entry = entryOf('one', facts);
  expect([headlineOf(entry).title, detailOf(entry)]).toEqual([title, `${detail}. Assignment one`]);
});
