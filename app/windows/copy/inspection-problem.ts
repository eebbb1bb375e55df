import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';

/** What keeps an agent that is there from being looked into or changed, if a person can act on it. */
export function inspectionProblem({ detected, sentence }: IntegrationInspection): string | undefined {
  return detected && sentence !== UNEXPLAINED ? sentence : undefined;
}
