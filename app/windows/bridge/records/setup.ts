import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';

export type SetupStep = 'welcome' | 'agents' | 'projects' | 'review' | 'complete';

/** How far one signed-in identity has come in the first-run setup. */
export interface SetupProgress {
  version: 1;
  step: SetupStep;
  /** The agents that the user chose to set up later. */
  deferredHosts: IntegrationHostId[];
  projectDeferred: boolean;
  linkedRoot: string | null;
}

export type SetupAction =
  | { action: 'restart' | 'start' | 'agents-done' | 'back-projects' | 'defer-project' | 'complete' }
  | { action: 'project-linked'; root: string }
  | { action: 'defer-host' | 'include-host'; host: IntegrationHostId };
