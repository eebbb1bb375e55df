/*
 * Merges the workflow statuses of several folders into one that is validated again. Lists are
 * joined and reduced to one entry per id, and entries that differ under one id end the merge with
 * a refusal. A single status is returned as it is, without these steps.
 */
import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { sameRecord } from '../../agent/records/digests.ts';
import { remoteRefusal } from './remote-refusal.ts';

/**
 * The order decides: the first state that some folder has wins, so ready and needs_attention give
 * needs_attention. With none of them the result is disabled.
 */
const STATES_BY_URGENCY = ['working', 'needs_attention', 'ready'] as const;
const MAX_ACTIVITY = 10;

/** The statuses of several folders as one. */
export function mergeWorkflowStatuses(statuses: WorkflowStatus[]): WorkflowStatus {
  const [only] = statuses;
  if (only && statuses.length === 1) return only;
  // Newest first, so the search by handoffId below keeps the latest entry of each handoff.
  const activity = statuses
    .flatMap((status) => status.activity)
    .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt));
  return WorkflowStatus.parse({
    enabled: statuses.some(({ enabled }) => enabled),
    state: STATES_BY_URGENCY.find((state) => statuses.some((status) => status.state === state)) ?? 'disabled',
    roles: onePerId(
      statuses.flatMap(({ roles = [] }) => roles),
      ({ id }) => id,
    ),
    configurations: onePerId(statuses.flatMap(configurationsOf), ({ approvalId }) => approvalId),
    selectionAgents: onePerId(
      statuses.flatMap(({ selectionAgents = [] }) => selectionAgents),
      ({ id }) => id,
    ),
    activity: activity
      .filter((entry) => activity.find(({ handoffId }) => handoffId === entry.handoffId) === entry)
      .slice(0, MAX_ACTIVITY),
  });
}

export function configurationsOf({ configurations, configuration }: WorkflowStatus) {
  return configurations ?? (configuration ? [configuration] : []);
}

function onePerId<Entry>(entries: Entry[], idOf: (entry: Entry) => string): Entry[] {
  // The map keeps the last entry of an id; since all must equal it, the choice loses nothing.
  const byId = new Map(entries.map((entry) => [idOf(entry), entry]));
  if (!entries.every((entry) => sameRecord(entry, byId.get(idOf(entry)))))
    throw remoteRefusal('Workflow monitoring changed. Refresh its current roles.');
  return [...byId.values()];
}
