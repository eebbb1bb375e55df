/** How far an assignment has come, in words. */
import type { ActivityView } from '@tarrowind/core/devices/requests/roles.ts';
import { nativeGuardNotice, nativeStopCause } from '../../../../windows/copy/tasks.ts';
import type { IconName } from '../../../../windows/look/art/icon-paths.ts';
import type { Tone } from '../../../../windows/look/tone.ts';
import { localDateTime, localTime } from '../../panel/local-time.ts';

interface Headline {
  title: string;
  icon: IconName;
  tone: Tone;
}

const waiting = (title: string): Headline => ({ title, icon: 'clock', tone: 'muted' });
const running = (title: string): Headline => ({ title, icon: 'sync', tone: 'accent' });
const troubled = (title: string): Headline => ({ title, icon: 'warn', tone: 'warn' });

/**
 * Typed as a full record, so a phase added to the type must get a headline here before this
 * compiles.
 */
const PHASES: Record<ActivityView['phase'], Headline> = {
  claiming: running('Claiming assignment'),
  waiting_capacity: waiting('Waiting for agent capacity'),
  waiting_permission: waiting('Waiting for automatic handoff setup'),
  authorizing: running('Checking access'),
  executing: running('Agent is working'),
  checking: running('Running checks'),
  reporting: running('Sending result'),
  completed: { title: 'Result delivered', icon: 'check', tone: 'ok' },
  delivery_pending: troubled('Result delivery unconfirmed'),
  needs_attention: troubled('Needs review'),
  interrupted: troubled('Previous task stopped — review its outcome'),
};

export function headlineOf({ phase, stopCause }: ActivityView): Headline {
  // The phase alone would read as a success. A stop cause means that what was delivered is a
  // failed result, so this comes before the table.
  if (stopCause && phase === 'completed') return troubled('Failed result delivered — the task stopped early');
  // A phase that the table lacks at run time reads as 'Needs review' instead of giving callers
  // undefined to take apart.
  return PHASES[phase] ?? PHASES.needs_attention;
}

/**
 * Collects the sentences in reading order, where '', undefined or false stands for one that does
 * not apply. Each loses one final full stop before repeats are removed and the rest joined, so
 * 'A.', 'A.' and 'B' give 'A. B'.
 */
export function detailOf(entry: ActivityView): string {
  const { phase, checks, guardCheckedAt, leaseExpiresAt } = entry;
  // Once the result is delivered or the task interrupted, the end of the lease is no longer told,
  // even if the entry still has one.
  const leaseMatters = phase !== 'completed' && phase !== 'interrupted';
  const parts = [
    attentionText(entry.attentionReason),
    nativeStopCause(entry.stopCause),
    ...(entry.notices ?? []).map((notice) => `${nativeGuardNotice(notice)} (${localDateTime(notice.at)})`),
    `Updated ${localDateTime(entry.updatedAt)}`,
    checks && `${checks.passed} passed · ${checks.failed} failed · ${checks.notRun} not run · ${checks.total} required`,
    guardCheckedAt ? `Access checked ${localTime(guardCheckedAt)}` : 'Access not yet confirmed',
    leaseExpiresAt && leaseMatters && `Lease last confirmed until ${localTime(leaseExpiresAt)}`,
    phase === 'delivery_pending' && 'Retry resends the saved result; it does not repeat the task',
    `Assignment ${entry.handoffId}`,
  ];
  // The reason for attention is often the stop cause itself, which is said once.
  return [...new Set(parts.flatMap((part) => (part ? part.replace(/\.$/, '') : [])))].join('. ');
}

/**
 * Gives the sentence for an attention reason, or '' without one, which `detailOf` then drops.
 */
function attentionText(reason: ActivityView['attentionReason']): string {
  // There is no default case, so under strict null checks a reason added to the type fails to
  // compile until it has its text.
  switch (reason) {
    case 'permission_wait_expired':
      return 'The time allowed for automatic handoff setup expired. Review this original assignment; checking status does not restart it.';
    case 'lease_lost':
      return 'This computer lost its claim on the assignment before the work was delivered. Nothing was delivered. Review the assignment before starting it again.';
    case 'stopped':
      return 'This computer stopped the task before it finished: the role was stopped or disabled, or its access here ended. It does not restart by itself.';
    case 'usage_unconfirmed':
    case 'context_changed':
    case 'endpoint_unavailable':
    case 'guard_limit':
      // Worded by the function that also words the stop cause. Repeats are found by comparing
      // whole texts, so separate wording here would say the same thing twice.
      return nativeStopCause({ reason });
    case undefined:
      return '';
  }
}
