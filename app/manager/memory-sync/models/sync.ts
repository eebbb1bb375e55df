/** Whether memory sync serves this account, and how its last pass went. */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { rowOf } from '../../../windows/copy/row-of.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { ferylRelativeTime, joinParts } from './words.ts';

/**
 * Serves as both the subtitle and the notice text in paid mode.
 */
const FERYL_PAID_COPY = 'Your agents’ memories keep syncing. Vextal now selects the information each task needs.';
const FERYL_SUBTITLE =
  'Your agents keep their own memory on. Vextal syncs it, versions it, and gives every agent the same notes.';
const UNREACHABLE = "Couldn't reach Vextal to check this account.";

export const SYNC_FAILED = 'Some memories couldn’t sync. Try Sync now again.';

/**
 * Keyed by the reason a report gives for being blocked. ferylSyncModel looks the text up here, and
 * runFerylAction borrows status_unavailable for its banner when a report comes back with an
 * unknown mode.
 */
export const FERYL_BLOCKED_COPY = {
  status_unavailable:
    "Couldn't reach Vextal, so nothing was uploaded and delivery was left alone. Tarrowind retries on its own.",
  not_feryl: '',
  // This also holds once the mode has ended: the next pass may be minutes away.
  private_mode: 'Nothing was uploaded in private or read-only mode. Syncing goes on once it is off.',
  state_damaged:
    'The file that holds your sync choices was damaged, so nothing was uploaded. Check what is included and left out below, then press Sync now.',
  suppressions_unavailable: "Couldn't load what you forgot, so nothing was uploaded — forgotten items stay forgotten.",
  pull_failed: "Couldn't download your notes, so nothing was uploaded.",
  lease_held: 'Another device is syncing this project right now. This run read and delivered only.',
  lease_lost: 'Another device took over during the sync; the rest of the uploads were skipped.',
  upload_gap: 'Automatic uploads run at most every 10 minutes. Sync now uploads straight away.',
};

/**
 * The two flags also steer loading: loadFeryl leaves an open screen that is not visible, and reads
 * the lists only when showSync holds.
 */
export interface ModeModel {
  /** The screen and its item in the sidebar. */
  visible: boolean;
  /** "Sync now", the note form and the cards: all that uploads or changes anything. */
  showSync: boolean;
  headline: string;
  subtitle: string;
  notice: { title: string; text: string; retry: boolean } | null;
}

/**
 * Each case starts from the usual screen and overrides what differs, so a field added to it
 * reaches all modes.
 */
export function ferylModeModel(view: FerylView | null): ModeModel {
  const usual = { visible: true, showSync: true, headline: 'Vextal Feryl', subtitle: FERYL_SUBTITLE, notice: null };
  switch (view?.mode) {
    case 'feryl':
      return usual;
    case 'paid': {
      const notice = { title: 'Memory sync on your paid plan', text: FERYL_PAID_COPY, retry: false };
      return { ...usual, headline: 'Memory sync', subtitle: FERYL_PAID_COPY, notice };
    }
    // The mode could not be learned. The screen stays visible to explain that, but offers nothing
    // that uploads.
    case 'unknown': {
      // The very first pass has no report yet, which is no sign of an outage.
      if (view.running) return { ...usual, showSync: false };
      const text = `${UNREACHABLE} Nothing is uploaded and your agents' files are left as they are until it answers. Tarrowind retries on its own.`;
      return { ...usual, showSync: false, subtitle: UNREACHABLE, notice: { title: 'Vextal Feryl', text, retry: true } };
    }
    // Takes a null view as well, so the screen and its sidebar item stay hidden until the first
    // view has loaded, and for any mode not named above.
    default:
      return { ...usual, visible: false, showSync: false, subtitle: '' };
  }
}

/** @param localRunning a "Sync now" of this window is under way */
export function ferylSyncModel(view: FerylView, now: number, localRunning = false) {
  const report = view.lastReport;
  // The view learns of a pass only when it is read again, so a "Sync now" just pressed here has to
  // be counted separately.
  const running = view.running || localRunning;
  const lastLine = report
    ? `Last sync ${ferylRelativeTime(report.at, now)}${report.dryRun ? ' (preview only)' : ''}`
    : 'Not synced yet';
  // A reason without a text of its own still tells the user that the pass was cut short.
  const blockedLine = report?.blocked ? (rowOf(FERYL_BLOCKED_COPY, report.blocked) ?? 'Sync stopped early.') : null;
  // Duplicates are removed after wording, not before: ten different failures that share one
  // sentence show it once. Without a report the Set is built from undefined and the list is empty.
  const errors = [...new Set(report?.errors.map((error) => TarrowindCopy.error(error, { fallback: SYNC_FAILED })))];
  // Uses the same test as ferylModeModel, so that summary and notice agree: an unknown mode during
  // a pass is not yet an outage.
  const unreachable = view.mode === 'unknown' && !view.running;
  // The outage replaces the last sync only in the summary; lastLine keeps it. The summary is "ok"
  // only when nothing runs, nothing is blocked and no error is listed. A delivery error has its
  // own field and does not change the tone.
  return {
    running,
    buttonLabel: running ? 'Syncing…' : 'Sync now',
    lastLine,
    summary: {
      text: unreachable ? UNREACHABLE : lastLine,
      tone: running || unreachable || blockedLine || errors.length > 0 ? ('warn' as const) : ('ok' as const),
    },
    blockedLine,
    writesLine:
      report &&
      joinParts(
        `${report.writes.written} saved`,
        `${report.writes.noop} unchanged`,
        report.writes.failed > 0 && `${report.writes.failed} failed`,
      ),
    errors,
    deliveryError: report?.delivery.error
      ? TarrowindCopy.error(report.delivery.error, { fallback: memoryFailures.notShared })
      : null,
  };
}

export type SyncModel = ReturnType<typeof ferylSyncModel>;
