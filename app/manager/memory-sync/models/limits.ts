/** The edition's limits: how much of each is used, and which notes fit under the cap. */
import type { OverCapEntry } from '@tarrowind/shared/app-records/agent-files.ts';
import type { FerylSyncReport, FerylView, MemorySyncQuota } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { Tone } from '../../../windows/look/tone.ts';
import { INCLUDE, LEAVE_OUT, type PickAction } from './picks.ts';
import { ferylHostsLine, ferylPlural, joinParts } from './words.ts';

/**
 * Ends the three gate lines below in which saves are still possible. The line for used-up saves
 * has its own ending, which also names export.
 */
const STILL_WORKING = 'Pull, search and delivery keep working.';

export function ferylQuotaModel(quota: MemorySyncQuota, mode: FerylView['mode']) {
  // Null means that there is no figure, shown as a dash as in "Skills —". A true 0 is still
  // written against its limit, like "Notes 0 / 50".
  const usage = (label: string, of: keyof MemorySyncQuota['limits']) =>
    quota[of] === null ? `${label} —` : `${label} ${quota[of]} / ${quota.limits[of]}`;
  return {
    line: joinParts(
      usage('Saves this month', 'writes'),
      usage('Notes', 'files'),
      usage('Plans', 'plans'),
      usage('Skills', 'skills'),
    ),
    dailyLine: quota.dailyCap ? `Today: ${quota.dailyUsed} of ${quota.dailyCap} automatic saves` : null,
    ...gateOf(quota, mode),
  };
}

/**
 * Goes from the strictest gate to the mildest, and the first that applies wins. With used-up saves
 * and autoGate "none" together, only the used-up line is told. The numbers in the texts are fixed
 * words and don't follow quota.limits, so a change of the limits has to be made here too.
 */
function gateOf(quota: MemorySyncQuota, mode: FerylView['mode']): { gateLine: string | null; tone: Tone } {
  if (quota.writesExhausted) {
    const gateLine =
      'All 1,000 saves this month are used, so uploads stop until the reset. Pull, search, export and delivery keep working.';
    return { gateLine, tone: 'danger' };
  }
  if (quota.autoGate === 'none') {
    return { gateLine: `Past 950 saves this month: all automatic uploads are paused. ${STILL_WORKING}`, tone: 'warn' };
  }
  if (quota.autoGate === 'new_only') {
    const gateLine = `Past 800 saves this month: automatic updates to existing notes are paused; new notes still upload. ${STILL_WORKING}`;
    return { gateLine, tone: 'warn' };
  }
  const gateLine = `At 800 saves, automatic updates to existing notes pause; at 950, all automatic uploads pause. ${STILL_WORKING}`;
  // A paid plan loses only this advance notice. The gates above are told in either mode.
  return { gateLine: mode === 'paid' ? null : gateLine, tone: 'muted' };
}

export function ferylOverCapModel({ overCap }: FerylSyncReport) {
  // Without overflow there is no card at all, whatever was picked.
  if (!overCap?.overflow.length) return null;
  const { cap, picked, fits, overflow } = overCap;
  // The report's flag or the count is enough. With a cap of 2 and 3 picked, the card says "Over
  // cap: 3 picked, 2 fit" even if the flag is false.
  const overPicked = overCap.overPicked || picked > cap;
  return {
    overPicked,
    headline: overPicked
      ? `Over cap: ${picked} picked, ${cap} fit`
      : `${ferylPlural(fits.length, 'note')} fit; ${overflow.length} more found — pick what matters`,
    hint: overPicked
      ? `You included more notes than Feryl keeps. ${cap} of your picks sync; leave some out to choose which.`
      : `Feryl keeps ${cap} notes. Include a note to sync it in place of an automatic one, or leave out notes you don't need; the rest stay on disk and are listed here.`,
    fits: fits.map((entry) => capRow(entry, LEAVE_OUT)),
    overflow: overflow.map((entry) => capRow(entry, INCLUDE)),
  };
}

export type CapRow = ReturnType<typeof capRow>;

/**
 * The action works on the entry's item keys, so an entry without any gets a row but no button.
 */
function capRow(entry: OverCapEntry, action: PickAction) {
  return {
    key: entry.key,
    title: entry.title,
    itemKeys: entry.item_keys,
    hostsLine: ferylHostsLine(entry.vextal_hosts),
    pickedLabel: entry.picked ? 'Included by you' : null,
    action: entry.item_keys.length > 0 ? action : null,
  };
}
