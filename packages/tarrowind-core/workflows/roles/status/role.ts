import type { WorkflowActivity } from '@tarrowind/shared/contracts/workflows/roles/activity.ts';
import { readHandoff } from '../../handoff/record.ts';
import { mergeRunNotices } from '../../results/run-progress.ts';
import { hasCapability } from '../../role-approval.ts';
import { credentialKey, isAhead, isInForce, type RoleGrant } from '../grants/grant.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';
import { FAILED_PHASES, LIVE_PHASES, readActivity } from './activity-log.ts';
import { type Attention, roleFailureReason } from './attention.ts';
import { history } from './conversations.ts';
import type { Observation } from './observation.ts';
import { historicalFailureIsTerminal } from './past-failures.ts';

export interface RoleStatus {
  grant: RoleGrant;
  /** A role that needs it is offered no stage. */
  attention: Attention | undefined;
  activity: WorkflowActivity[];
}

export async function roleStatus(parts: RoleParts, observation: Observation, grant: RoleGrant): Promise<RoleStatus> {
  const { session } = observation;
  const unusable = await parts.validity.valid(session, grant, observation).then(() => undefined, roleFailureReason);
  // Read before the activity: a role is held only once the end of its stage has been noted.
  const held = parts.attention.held(grant);
  const activity = unusable ? [] : await shownActivity(parts, session, grant);
  const reason = async () => {
    if (unusable) return unusable;
    if (!(await observation.credentialAvailable(credentialKey(grant)))) return 'credential_missing';
    if (parts.attention.isUnmonitored(grant)) return 'monitoring_unavailable';
    return (await needsReview(parts, session, grant, activity)) ? 'task_needs_review' : undefined;
  };
  const found = !held && isInForce(grant) ? await reason() : undefined;
  return { grant, activity, attention: held ?? (found && { reason: found }) };
}

/** These come before every other reason, and are judged last, since time passes while a status is made. */
export function withStanding(status: RoleStatus): RoleStatus {
  const { enabled, credentialExpiresAt: since } = status.grant;
  if (!enabled) return { ...status, attention: { reason: 'approval_incomplete' } };
  return isAhead(since) ? status : { ...status, attention: { reason: 'credential_expired', since } };
}

/** The role's last stages. One at which no host is at work any more was cut off. */
export async function readStages(
  { hosts }: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
): Promise<WorkflowActivity[]> {
  // A handoff may begin or end during the read.
  const activeBefore = hosts.hostOf(grant)?.activeHandoffId;
  const stored = await readActivity(session, grant);
  const active = [activeBefore, hosts.hostOf(grant)?.activeHandoffId];
  const isCutOff = ({ phase, handoffId }: WorkflowActivity) =>
    LIVE_PHASES.includes(phase) && !active.includes(handoffId);
  return stored.map((record) => (isCutOff(record) ? { ...record, phase: 'interrupted' } : record));
}

async function shownActivity(parts: RoleParts, session: RoleSession, grant: RoleGrant): Promise<WorkflowActivity[]> {
  const { approval, enabled } = grant;
  const readStatus = (runId: string) => parts.agent.handlers['agent.status']({ runId, cwd: session.cwd });

  const show = async (record: WorkflowActivity): Promise<WorkflowActivity> => {
    if (LIVE_PHASES.includes(record.phase)) return mergeRunNotices(record, readStatus);
    const hasConversation =
      enabled &&
      hasCapability(approval, 'agent_chat') &&
      record.phase !== 'waiting_capacity' &&
      (await history(session, grant, { handoffId: record.handoffId }).catch(() => undefined));
    return {
      ...record,
      ...(hasConversation && { conversation: { approvalId: approval.id, name: approval.persona.name } }),
    };
  };
  return Promise.all((await readStages(parts, session, grant)).map(show));
}

/** A Retry answers for what had failed until then, and the role is offered stages again. */
export async function needsReview(
  parts: RoleParts,
  session: RoleSession,
  grant: RoleGrant,
  activity: WorkflowActivity[],
): Promise<boolean> {
  const whose = { crypto: session.crypto, projectId: grant.approval.projectId };
  for (const record of activity.filter(({ phase }) => FAILED_PHASES.includes(phase))) {
    const isAnswered = (await readHandoff(whose, record.handoffId))?.retried;
    if (!isAnswered && !(await historicalFailureIsTerminal(parts, session, grant, record))) return true;
  }
  return false;
}
