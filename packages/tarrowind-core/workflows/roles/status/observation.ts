/*
 * Observes the agents behind a set of grants, lets the caller make a status from that, and
 * observes them again before giving it out. The caller's agent lookups are answered from the first
 * observation, so all its roles are judged by the same facts.
 */
import { sameRecord } from '../../../agent/records/digests.ts';
import type { AgentObservation } from '../../../agent/service/agents/workflow-agents.ts';
import type { StatusObserver } from '../../../devices/device-service/workflow-session.ts';
import { setupRefusal } from '../../refusals.ts';
import { agentOf } from '../../role-approval.ts';
import type { RoleGrant } from '../grants/grant.ts';
import type { Surroundings } from '../grants/validity.ts';
import type { RoleParts } from '../parts.ts';
import type { RoleSession } from '../sessions.ts';

/** One look at all that a folder's roles depend on, shared by their statuses. */
export interface Observation extends Surroundings, Pick<StatusObserver, 'credentialAvailable'> {
  session: RoleSession;
  agents: AgentObservation[];
}

/** Refuses a status that was made across a change. */
export function observe<Status>(
  { agent }: RoleParts,
  session: RoleSession,
  grants: readonly RoleGrant[],
  make: (observation: Observation) => Promise<Status>,
): Promise<Status> {
  // Roles that share an agent need it observed only once.
  const ids = [...new Set(grants.map(({ approval }) => agentOf(approval).id))];
  const observeAgents = () => agent.workflowAgents.observeWorkflowAgents(session.cwd, ids);
  return session.observeStatus(async (observer) => {
    const byId = await observeAgents();
    const agents = [...byId.values()].filter((observed) => observed !== undefined);
    const status = await make({ ...observer, session, agents, agent: async (id) => byId.get(id) });
    // The maps are compared as lists of pairs, so an agent that appears, vanishes or changes while
    // the status is made refuses it.
    setupRefusal.need(sameRecord([...(await observeAgents())], [...byId]));
    return status;
  });
}
