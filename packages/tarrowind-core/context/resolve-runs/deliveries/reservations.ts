/*
 * Guards the showing of a run's hot, full and failed phases with short-lived reservations. A
 * caller goes from reserve, which hands out a token and the phase's content, to commit or release,
 * which need that token; report is the path for callers without one. The state lives on the run
 * itself: delivery_reservations holds what is being shown now, and delivery_claims what has been
 * settled, which nothing here undoes. A new claim also queues a delivery report, which is
 * persisted with the run before a flush is requested.
 */
import type {
  PhaseName,
  ReservationResult,
  ResolvePhaseResult,
} from '@tarrowind/shared/control-socket/resolve-replies.ts';
import { isFilled } from '@tarrowind/shared/json.ts';
import { countOf, type Fields, isOneOf } from '../requests/fields.ts';
import { isSameToken, newReservationToken } from '../requests/tokens.ts';
import type { ResolveRun } from '../run.ts';
import type { RunStorage } from '../storage/run-storage.ts';
import {
  cleanDocumentIds,
  type DeliveryOutcome,
  type DeliveryReservation,
  MAX_ID_LENGTH,
  OUTCOMES,
  OWNERS,
  PHASES,
  readDeliveryDetail,
} from './records.ts';
import type { DeliveryReports } from './reports.ts';
import { type DeliveryView, deliveryView } from './view.ts';

/**
 * Also the upper bound of the wait that a busy reply suggests.
 */
const RESERVATION_LIFETIME_MS = 20_000;

/** The outcomes by which a phase reaches the model. Any phase can also end as "failed", which shows nothing. */
const SHOWING_OUTCOMES: Record<PhaseName, DeliveryOutcome[]> = {
  hot: ['inline_hot'],
  full: ['inline_full', 'background_full'],
  failed: [],
};

/** The fast and the full phase are never reserved at the same time: what the full one holds depends on the other. */
const RIVAL_PHASE: Partial<Record<PhaseName, PhaseName>> = { hot: 'full', full: 'hot' };

/**
 * Both members must match for a repeated request to count as the same caller.
 */
type Claimant = Pick<DeliveryReservation, 'owner' | 'request_id'>;

/**
 * Lets each phase reach the model at most once: a caller reserves it, shows it, and commits what it did.
 * Each method takes the run that the request is authorised for, if any, and the request's unchecked members.
 */
export class Reservations {
  readonly #storage: RunStorage;
  readonly #reports: DeliveryReports;

  constructor(storage: RunStorage, reports: DeliveryReports) {
    this.#storage = storage;
    this.#reports = reports;
  }

  /**
   * Repeating a request is harmless: the same claimant gets its existing token back, with the
   * expiry unchanged, while any other caller is told to wait.
   */
  async reserve(run: ResolveRun | undefined, request: Fields): Promise<ReservationResult> {
    const { phase } = request;
    const claimant = readClaimant(request);
    if (!run || !claimant || !isOneOf(PHASES, phase)) return notReserved('unavailable');
    if (pruneDeliveryReservations(run)) this.#storage.persistSoon(run);
    // A "degraded:" claim comes from a commit with the outcome "failed". It closes the phase to
    // further reservations just as a real delivery does.
    if (isDelivered(run, phase) || run.delivery_claims.has(`degraded:${phase}`)) return notReserved('delivered');

    const held = reservationInTheWay(run, phase);
    if (!held) return this.#makeReservation(run, phase, claimant);
    // What is held may be the rival phase, so the phase is compared too: a caller holding "hot"
    // gets busy when it asks for "full".
    const isOwn = held.phase === phase && held.owner === claimant.owner && held.request_id === claimant.request_id;
    return isOwn ? reserved(held, viewFixedBy(run, held)) : busy(held);
  }

  async commit(run: ResolveRun | undefined, request: Fields): Promise<boolean> {
    const reservation = run && provenReservation(run, request);
    if (!run || !reservation) return false;
    const { phase } = reservation;
    const { outcome } = request;
    // Rebuilt with the flag stored at reservation time, so the commit is checked against what the
    // caller was given and not against claims made since.
    const viewed = viewFixedBy(run, reservation).phase;
    const shown = isOneOf(SHOWING_OUTCOMES[phase], outcome);
    // Incomplete or capped content can only be committed as "failed". The failed phase has no
    // showing outcomes, so "failed" is its only valid one as well.
    if (!viewed || !(shown || outcome === 'failed') || (shown && isDegraded(viewed))) return false;
    // The caller must name exactly the documents of the view, or none at all if it showed nothing.
    const expectedIds = shown ? cleanDocumentIds(viewed.visible_document_ids) : [];
    if (!isSameSet(cleanDocumentIds(request.visible_document_ids), expectedIds)) return false;

    // Deleted only after the checks above, so a commit refused by them leaves the reservation in
    // place and can be corrected and sent again.
    run.delivery_reservations.delete(phase);
    // For example, "full" with "inline_full" gives "phase:full", "full" with "failed" gives
    // "degraded:full", and "failed" with "failed" gives "phase:failed".
    const claim = shown || phase === 'failed' ? `phase:${phase}` : `degraded:${phase}`;
    if (run.delivery_claims.has(claim)) return false;
    const { required_core_complete, output_capped } = viewed;
    // The two flags come after the spread, so the run's own values replace whatever the request
    // says about them.
    await this.#enqueueDeliveryReport(run, claim, outcome, { ...request, required_core_complete, output_capped });
    return true;
  }

  /**
   * Leaves no claim behind, so the phase can be reserved again at once.
   */
  async release(run: ResolveRun | undefined, request: Fields): Promise<boolean> {
    const reservation = run && provenReservation(run, request);
    if (!run || !reservation) return false;
    run.delivery_reservations.delete(reservation.phase);
    await this.#storage.queuePersist(run);
    return true;
  }

  /** Records a delivery, or the lack of one, for which the caller held no reservation. */
  async report(run: ResolveRun | undefined, request: Fields): Promise<boolean> {
    // A missing phase becomes null, which is valid here: such a report concerns the outcome alone.
    const { phase = null, outcome } = request;
    if (!run || !isOneOf(OUTCOMES, outcome) || !isOneOf([...PHASES, null], phase)) return false;
    // Without this, a reservation that has run out would still block the report below.
    pruneDeliveryReservations(run);
    // With a phase, the first report settles it whatever the outcome; without one, each outcome is
    // recorded once per run.
    const claim = phase ? `phase:${phase}` : `outcome:${outcome}`;
    if (run.delivery_claims.has(claim)) return false;
    // Here a reservation for the same phase blocks as well as one for its rival, since its holder
    // is expected to commit.
    if (phase && (isDelivered(run, phase) || reservationInTheWay(run, phase))) return false;
    await this.#enqueueDeliveryReport(run, claim, outcome, request);
    return true;
  }

  async #makeReservation(run: ResolveRun, phase: PhaseName, claimant: Claimant): Promise<ReservationResult> {
    const view = deliveryView(run, phase);
    // The failed phase is exempt from the payload check because its view has a null payload by
    // design.
    if (!view.phase || (phase !== 'failed' && !view.payload)) return notReserved('unavailable');
    const reservation = {
      phase,
      ...claimant,
      token: newReservationToken(),
      expires_at: Date.now() + RESERVATION_LIFETIME_MS,
      suppress_committed_hot: phase === 'full' && run.delivery_claims.has('phase:hot'),
    };
    // Taken before the write, so that a second caller finds it meanwhile.
    run.delivery_reservations.set(phase, reservation);
    if (await this.#storage.queuePersist(run)) return reserved(reservation, view);
    // The write was awaited, so the entry may have been released or replaced meanwhile. Comparing
    // the object itself keeps this from deleting somebody else's reservation.
    if (run.delivery_reservations.get(phase) === reservation) run.delivery_reservations.delete(phase);
    return notReserved('unavailable');
  }

  /**
   * The claim and the report are both added before the first await, so a concurrent call already
   * finds the claim and cannot queue a second report under the same id.
   */
  async #enqueueDeliveryReport(
    run: ResolveRun,
    claim: string,
    outcome: DeliveryOutcome,
    request: Fields,
  ): Promise<void> {
    const { phase, output_bytes, hook_latency_ms } = request;
    run.delivery_claims.add(claim);
    run.pending_delivery_reports.push({
      id: claim,
      outcome,
      latency_ms: countOf(hook_latency_ms),
      visible_document_ids: cleanDocumentIds(request.visible_document_ids),
      detail: readDeliveryDetail({
        ...request,
        canary_cohort: request.canary_cohort || undefined,
        fallback_path: request.fallback_path || undefined,
        hot_output_bytes: phase === 'hot' && output_bytes,
        full_output_bytes: phase === 'full' && output_bytes,
        client_elapsed_ms: hook_latency_ms,
      }),
      attempts: 0,
      next_attempt_at: 0,
    });
    await this.#storage.queuePersist(run);
    this.#reports.queueDeliveryFlush(run);
  }
}

export function readClaimant({ owner, request_id }: Fields): Claimant | undefined {
  const isSound = isOneOf(OWNERS, owner) && isFilled(request_id) && request_id.length <= MAX_ID_LENGTH;
  return isSound ? { owner, request_id } : undefined;
}

export function notReserved(status: 'delivered' | 'busy' | 'unavailable'): ReservationResult {
  return { status, reservation_token: null, expires_at: null, retry_after_ms: 0, phase: null, result: null };
}

function busy({ expires_at }: DeliveryReservation): ReservationResult {
  // With 7,500 ms left the caller is told 7,500. A reservation that ran out since the prune gives
  // 1, so a busy reply never suggests a wait of zero.
  const retry_after_ms = Math.max(1, Math.min(RESERVATION_LIFETIME_MS, expires_at - Date.now()));
  return { ...notReserved('busy'), retry_after_ms };
}

function reserved({ token, expires_at }: DeliveryReservation, { phase, payload }: DeliveryView): ReservationResult {
  return { status: 'reserved', reservation_token: token, expires_at, retry_after_ms: 0, phase, result: payload };
}

/** Removes the reservations that have run out, and tells whether there were any. */
function pruneDeliveryReservations({ delivery_reservations: reservations }: ResolveRun): boolean {
  // A reservation whose expiry equals the current time has already run out.
  const expired = [...reservations.values()].filter(({ expires_at }) => expires_at <= Date.now());
  for (const { phase } of expired) reservations.delete(phase);
  return expired.length > 0;
}

/** After the full phase, the fast one has nothing to add. */
function isDelivered({ delivery_claims: claims }: ResolveRun, phase: PhaseName): boolean {
  return claims.has(`phase:${phase}`) || (phase === 'hot' && claims.has('phase:full'));
}

function reservationInTheWay({ delivery_reservations: held }: ResolveRun, phase: PhaseName) {
  // For "hot" this looks up "full" first and then "hot". "failed" has no rival, so only its own
  // reservation can stand in its way.
  return held.get(RIVAL_PHASE[phase] ?? phase) ?? held.get(phase);
}

/**
 * Expiry is not checked here: a late token still works until a reserve or report call prunes its
 * entry.
 */
function provenReservation(run: ResolveRun, { phase, reservation_token }: Fields): DeliveryReservation | undefined {
  const reservation = isOneOf(PHASES, phase) ? run.delivery_reservations.get(phase) : undefined;
  return reservation && isSameToken(reservation.token, reservation_token) ? reservation : undefined;
}

function viewFixedBy(run: ResolveRun, { phase, suppress_committed_hot }: DeliveryReservation): DeliveryView {
  // Passing the flag overrides deliveryView's default, which would read the claims as they are
  // now.
  return deliveryView(run, phase, suppress_committed_hot);
}

/** Whether a phase may not be shown: an agent must not take it for all that is required. */
export function isDegraded({ required_core_complete, output_capped }: ResolvePhaseResult): boolean {
  // Strict comparisons, so a flag that is missing or null does not count as degraded.
  return required_core_complete === false || output_capped === true;
}

function isSameSet(a: string[], b: string[]): boolean {
  // Order and duplicates do not matter: ["a", "b", "a"] and ["b", "a"] are the same set.
  return new Set(a).symmetricDifference(new Set(b)).size === 0;
}
