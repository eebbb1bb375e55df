import { type IntegrationInspection, toldBy } from '@tarrowind/shared/app-records/integrations.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { error } from './failures/error.ts';

/** What keeps an agent that is there from being looked into or changed, if a person can act on it. */
export function inspectionProblem(agent: IntegrationInspection): string | undefined {
  if (!agent.detected) return undefined;
  const text = error(toldBy(agent), { hostId: agent.hostId, fallback: UNEXPLAINED });
  return text === UNEXPLAINED ? undefined : text;
}
