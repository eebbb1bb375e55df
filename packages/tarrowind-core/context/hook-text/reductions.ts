import {
  hasBundle,
  type RequiredCoreReceipt,
  type ResolveBundle,
  type ResolvePayload,
} from '@tarrowind/shared/app-records/resolve-payload.ts';
import { idsOf, requiredCoreIds } from '../bundle/bundle-items.ts';
import { fits, type Selection } from './budget.ts';
import { mandatoryContextWithin, pinsWithin } from './mandatory-context.ts';

// No reduction changes the payload it is given; what it leaves as it was, it shares with that payload.

const CAPPED_LOCALLY = 'This model-visible phase was capped locally; omitted required content was not delivered.';

/** Only what must be delivered: the required core with its receipt, the pinned directives and the feature map. */
export function stripToMandatory(payload: ResolvePayload): ResolvePayload {
  return {
    ...payload,
    active_component: null,
    active_repo: null,
    bundle: { ...payload.bundle, ...emptyOptionalLanes(), pinned: payload.bundle.pinned ?? [] },
    token_budget: { ...payload.token_budget, truncated: true },
  };
}

/** Takes the required items out and has the receipt say so. */
export function markRequiredCoreUndelivered(payload: ResolvePayload): ResolvePayload {
  const { required_core: items, required_core_status: oldReceipt } = payload.bundle;
  if (!oldReceipt && !items?.length) return payload;
  const expected = requiredCoreIds(payload);
  const receipt: RequiredCoreReceipt = {
    complete: false,
    expected_ids: expected,
    delivered_ids: [],
    missing_ids: [...expected],
    errors: [...(oldReceipt?.errors ?? []), CAPPED_LOCALLY],
  };
  return {
    ...payload,
    bundle: { ...payload.bundle, required_core: [], required_core_status: receipt },
    token_budget: { ...payload.token_budget, truncated: true },
  };
}

/**
 * The mandatory content with a receipt of what it really holds. The core goes whole or not at all; beside a whole one go
 * the pins for which there is room.
 */
export function mandatoryOnlyCandidate(payload: ResolvePayload, budget: number): Selection {
  const stripped = stripToMandatory(payload);
  const { required_core = [] } = stripped.bundle;
  const receipt = recountedReceipt(stripped);
  const bundle = { ...stripped.bundle, required_core, ...(receipt && { required_core_status: receipt }) };
  if (receipt?.complete !== false) bundle.pinned = pinsWithin({ ...stripped, bundle }, budget);
  const candidate = { ...stripped, bundle };
  return fits(mandatoryContextWithin(candidate, budget), budget)
    ? { payload: candidate, visibleDocumentIds: new Set([...idsOf(bundle.pinned), ...idsOf(required_core)]) }
    : { payload: markRequiredCoreUndelivered(stripped), visibleDocumentIds: new Set() };
}

/** The fast phase made from the reply of a service that only answers in one shot: its required core and pins. */
export function legacyFastPayload(reply: ResolvePayload): ResolvePayload {
  // Left as it is, a reply without a bundle fails as a phase instead of passing for an empty context.
  if (!hasBundle(reply)) return reply;
  const { required_core, required_core_status, pinned } = reply.bundle;
  return {
    ...reply,
    bundle: {
      ...emptyOptionalLanes(),
      required_core: required_core ?? [],
      ...(required_core_status !== undefined && { required_core_status }),
      pinned: pinned ?? [],
    },
  };
}

/** An item counts as delivered when it is here and the service vouched for it. Pins alone need no receipt. */
function recountedReceipt(payload: ResolvePayload): RequiredCoreReceipt | undefined {
  const { required_core, required_core_status: old } = payload.bundle;
  if (!old && !required_core?.length) return undefined;
  const vouchedFor = new Set(old?.delivered_ids);
  const delivered = new Set(idsOf(required_core).filter((id) => old?.complete || vouchedFor.has(id)));
  const expected = requiredCoreIds(payload);
  const missing = expected.filter((id) => !delivered.has(id));
  return {
    complete: missing.length === 0 && old?.complete === true,
    expected_ids: expected,
    delivered_ids: expected.filter((id) => delivered.has(id)),
    missing_ids: missing,
    errors: [...new Set([...(old?.errors ?? []), ...(missing.length > 0 ? [CAPPED_LOCALLY] : [])])],
  };
}

type MandatoryLane = 'required_core' | 'required_core_status' | 'pinned' | 'feature_context';

/** Every other lane: one that is missing here would always stay, and could leave no room for the rest. */
function emptyOptionalLanes(): Required<Omit<ResolveBundle, MandatoryLane>> {
  return {
    primary_skill: null,
    supporting_skills: [],
    memory: [],
    goals: [],
    schemas: [],
    decisions: [],
    open_threads: [],
    session_working: [],
    pack_context: [],
    brand_guidelines: null,
    claim_guardrails: null,
    architecture: null,
    concurrent_work: [],
    collision_warnings: [],
    deploy_in_progress: [],
    deploy_waiters: [],
    queued_deploy: null,
    recent_file_edits: [],
    edit_conflicts: [],
    work_in_flight: [],
  };
}
