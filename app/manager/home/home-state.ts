/** Home holds no data of its own: all of this follows from what the other sections have loaded. */
import { computed } from '@preact/signals';
import { action } from '../../windows/kit/action.ts';
import { showView } from '../frame/navigation.ts';
import { send } from '../frame/page-events.ts';
import {
  appUpdateSnapshot,
  integrationInventoryState,
  latestIntegrationStatuses,
  memoryState,
  pageErrors,
  projectCatalog,
} from '../frame/page-state.ts';
import { sections } from '../frame/sections.tsx';
import type { HomeFacts } from './home-texts.ts';
import { dashboardProjectSummary } from './project-summary.ts';

export const projectSummary = computed(() => dashboardProjectSummary(projectCatalog.value));

/** Until the first answer, a missing catalog is not a failure to tell of. */
export const awaitsProjects = computed(() => projectCatalog.value === undefined);

export const homeFacts = computed<HomeFacts>(() => ({
  summary: projectSummary.value,
  statuses: latestIntegrationStatuses.value,
  inventory: integrationInventoryState.value,
  memory: memoryState.value,
  update: appUpdateSnapshot.value,
}));

export const refresh = action(() => Promise.allSettled(sections.map((section) => section.refresh?.())), pageErrors);

export function addProject(): void {
  showView('projects');
  send('vextal:link-folder', null);
}
