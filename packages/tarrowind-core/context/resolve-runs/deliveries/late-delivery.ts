import type { LateReservationResult } from '@tarrowind/shared/control-socket/resolve-replies.ts';
import type { EarlierRuns } from '../earlier-runs.ts';
import type { Fields } from '../requests/fields.ts';
import { isInScope } from '../requests/lookup-key.ts';
import { makeRun, type ResolveRun, type StoredRun } from '../run.ts';
import { notReserved, type Reservations, readClaimant } from './reservations.ts';

const LATE_WINDOW_MS = 10 * 60_000;

/** Reserves for the current turn the newest full phase that an earlier turn of its session got too late to show. */
export async function reserveLateDelivery(
  current: ResolveRun | undefined,
  request: Fields,
  earlier: EarlierRuns,
  reservations: Reservations,
): Promise<LateReservationResult> {
  const nothing = { ...notReserved('unavailable'), source: null };
  const claimant = readClaimant(request);
  const scope = current?.lookup;
  if (!current || !scope || !claimant) return nothing;

  const offersFullPhase = ({ full, full_payload, lookup, identity }: StoredRun) =>
    Boolean(full && full_payload) &&
    isInScope(lookup, scope) &&
    identity.host === current.identity.host &&
    identity.session_id === current.identity.session_id;
  // A prompt is never stored, so the text of a run from the disk cannot name it.
  const activateStoredLateRun = (stored: StoredRun) =>
    stored.created_at && offersFullPhase(stored)
      ? makeRun(stored, { task: 'previous prompt' }, current.context)
      : undefined;

  const newestFirst = (await earlier.inScope(scope, LATE_WINDOW_MS))
    .filter(({ resolve_id }) => resolve_id !== current.identity.resolve_id)
    .filter(({ created_at }) => created_at <= current.created_at)
    .sort((a, b) => b.created_at - a.created_at);
  for (const { resolve_id } of newestFirst) {
    const run = await earlier.find(resolve_id, activateStoredLateRun);
    if (!run || !offersFullPhase(run)) continue;
    const answer = await reservations.reserve(run, { ...claimant, phase: 'full' });
    if (answer.status !== 'delivered') return { ...answer, source: run.identity };
  }
  return nothing;
}
