/*
 * Derives from a document's untyped metadata which task saved it, how that task ended and whether
 * the document was accepted. `describeTaskOrigin` first tries the full origin through
 * `readTaskOrigin`, then a bare run id under `custom`, and otherwise returns undefined. Both ways
 * share the acceptance fields and the version, but only a full origin can be verified or held.
 */
import { isRecord, textOrNull } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';

export const TASK_ORIGIN_KEY = 'task_origin';
export const TASK_ORIGIN_SOURCE = 'tarrowind_task';
export const TASK_ORIGIN_STATES = ['pending', 'completed', 'failed', 'stopped'] as const;
export const TASK_HOLD_KEY = 'task_hold';

type Metadata = Record<string, unknown> | null | undefined;

/** The local agent task that saved a document, as its metadata stores it. */
export interface TaskOrigin {
  source: typeof TASK_ORIGIN_SOURCE;
  run_id: string;
  operation_id: string;
  state: (typeof TASK_ORIGIN_STATES)[number];
  recorded_at: string;
  settled_at?: string;
}

export interface TaskOriginSummary {
  runId: string;
  /**
   * Not proof by itself: it is also "completed" when only a bare run id is known, so read it
   * together with `verified`.
   */
  state: TaskOrigin['state'];
  /** The task is known to have completed. */
  verified: boolean;
  accepted: boolean;
  acceptedAt: string | null;
  acceptedBy: string | null;
  /**
   * True only for a full origin whose document carries the hold mark and is still "proposed".
   */
  held: boolean;
  version: number | null;
  /** One sentence for people. */
  summary: string;
}

export function isTaskHeld(metadata: Metadata): boolean {
  // Only the boolean counts; a stored "true" or 1 is no hold.
  return metadata?.[TASK_HOLD_KEY] === true;
}

export function readTaskOrigin(metadata: Metadata): TaskOrigin | undefined {
  const stored = metadata?.[TASK_ORIGIN_KEY];
  if (!isRecord(stored)) return undefined;
  const { source, run_id, operation_id, recorded_at, settled_at } = stored;
  // Looking the state up in the list both checks it and narrows its type.
  const state = TASK_ORIGIN_STATES.find((known) => known === stored.state);
  if (source !== TASK_ORIGIN_SOURCE || !isUuid(run_id) || !state) return undefined;
  // The operation id must not be empty, whereas `recorded_at` may be.
  if (typeof operation_id !== 'string' || !operation_id || typeof recorded_at !== 'string') return undefined;
  // A `settled_at` of the wrong type is dropped, not a reason to refuse the origin. Unknown keys
  // are left behind.
  return { source, run_id, operation_id, state, recorded_at, ...(typeof settled_at === 'string' && { settled_at }) };
}

/** Which task saved a document and how that task ended; undefined when no task did. */
export function describeTaskOrigin(metadata: Metadata, versionNumber?: number | null): TaskOriginSummary | undefined {
  // A version that is missing or not a safe integer becomes null and is left out of the sentence.
  const version = Number.isSafeInteger(versionNumber) ? Number(versionNumber) : null;
  const suffix = version === null ? '' : `, version ${version}`;
  const acceptedAt = textOrNull(metadata?.accepted_at);
  const acceptance = {
    accepted: acceptedAt !== null,
    acceptedAt,
    acceptedBy: textOrNull(metadata?.accepted_by_user_sub),
  };

  // A malformed origin counts as none, so the bare run id below still gets its chance.
  const origin = readTaskOrigin(metadata);
  if (origin) {
    return {
      runId: origin.run_id,
      state: origin.state,
      verified: origin.state === 'completed',
      ...acceptance,
      held: isTaskHeld(metadata) && metadata?.status === 'proposed',
      version,
      summary: summarize(origin, suffix, acceptance.accepted),
    };
  }

  const runId = isRecord(metadata?.custom) ? metadata.custom.native_run_id : undefined;
  if (!isUuid(runId)) return undefined;
  const summary = `Saved by task ${runId}${suffix}; the task outcome was not recorded by Vextal`;
  // The type demands a state, so "completed" is filled in and `verified: false` takes the claim
  // back.
  return { runId, state: 'completed', verified: false, ...acceptance, held: false, version, summary };
}

/**
 * For a completed task, acceptance replaces the word "completed"; for any other it is added at the
 * end. A pending task at version 2 gives "From task …, which has not completed, version 2;
 * accepted by a person".
 */
function summarize({ state, run_id }: TaskOrigin, suffix: string, accepted: boolean): string {
  if (state === 'completed') return `Saved from ${accepted ? 'accepted' : 'completed'} task ${run_id}${suffix}`;
  const outcome =
    state === 'pending'
      ? `From task ${run_id}, which has not completed`
      : `From a task that did not complete (${state}, task ${run_id})`;
  return `${outcome}${suffix}${accepted ? '; accepted by a person' : ''}`;
}
