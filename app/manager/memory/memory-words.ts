/** Names, numbers and the sentences about what went wrong. */
import type { RestoreReport, TakeoverResult } from '@tarrowind/shared/app-records/memory-takeover.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { isOwnSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { formatCount } from '../../windows/copy/format-count.ts';

/** @example memoryDirLabel('/home/u/.claude/projects/-home-u-app/memory') // '-home-u-app' */
export function memoryDirLabel(memoryDir: string): string {
  // Splits on both separators and drops empty parts, so Windows paths and trailing slashes give
  // the same label.
  const parts = memoryDir.split(/[/\\]/).filter(Boolean);
  // A closing "memory" is skipped in favour of the folder above it. A path with no such part, such
  // as "/memory" or "", comes back whole.
  return parts.at(parts.at(-1) === 'memory' ? -2 : -1) ?? memoryDir;
}

/**
 * Rounds to one decimal of k or M: 12,345 gives "12.3k". NaN, infinite, zero and negative input
 * give "0".
 */
export function formatTokens(value: number): string {
  const count = Number.isFinite(value) && value > 0 ? Math.round(value) : 0;
  if (count < 1000) return String(count);
  const thousands = Math.round(count / 100) / 10;
  // The unit is chosen after rounding, so 999,950, which rounds to 1000 thousands, reads "1M" and
  // not "1000k".
  return thousands < 1000 ? `${thousands}k` : `${Math.round(count / 100_000) / 10}M`;
}

export const SIGN_IN = 'Sign in to move memory into Vextal.';
/**
 * Has no full stop, because takeoverStopMessage may carry the sentence on after a dash.
 */
const NOTHING_MOVED = 'Nothing was moved and native auto-memory is unchanged';

/** Empty when the takeover did all that it promised. */
export function takeoverProblem(result: TakeoverResult): string {
  const { status, disabled, refusedDir, reason } = result;
  // The order of these checks matters: a takeover that ended with native memory off is a success
  // whatever else the result holds, and "done" below therefore means that the toggle failed.
  if (status === 'nothing-to-do' || disabled) return '';
  if (status === 'done') return 'Memory is in Vextal but the native toggle could not be turned off — try again.';
  if (refusedDir) return takeoverStopMessage(result, refusedDir);
  return `${causeOf(reason)} ${NOTHING_MOVED}.`;
}

/**
 * A missing reason becomes UNEXPLAINED through the default. Text that isOwnSentence does not
 * recognise is replaced by a general sentence, so a raw system error is not shown.
 */
function causeOf(reason: TakeoverResult['reason'] = UNEXPLAINED): string {
  if (reason === 'not signed in') return SIGN_IN;
  return isOwnSentence(reason)
    ? reason
    : 'Tarrowind couldn’t import this memory. Try again, or contact support from Help.';
}

function takeoverStopMessage({ status, reason, completed, state }: TakeoverResult, refusedDir: string): string {
  const withoutBackup = status === 'backup-failed';
  const cause = withoutBackup
    ? 'Tarrowind couldn’t save a backup. Check free space and folder access, then retry.'
    : causeOf(reason);
  const stop = `Memory import stopped before ${memoryDirLabel(refusedDir)}: ${cause}`;
  // With no project completed it can still say that nothing moved. After one or more, the message
  // must tell which part is done and whether native memory is still on.
  if (completed.length === 0) {
    const end = withoutBackup ? ' — no file is touched until a verified local copy exists.' : '.';
    return `${stop} ${NOTHING_MOVED}${end}`;
  }
  const earlier = completed.length === 1 ? '1 earlier project is' : `${completed.length} earlier projects are`;
  // What remains of an earlier takeover is imported with the agent's memory off already.
  const left = state.managed ? 'stays off' : 'was left ON';
  return `${stop} ${earlier} already in Vextal and backed up locally (archived files can be put back anytime with Restore below). Native auto-memory ${left} — fix the cause and try the import again to finish.`;
}

/** Why a folder is still listed after its restore. Empty when everything came back. */
export function keptFilesLine({ kept }: RestoreReport): string {
  if (kept.length === 0) return '';
  return `${formatCount(kept.length, 'file')} stayed in the archive: a file that Claude Code has written since is never replaced.`;
}
