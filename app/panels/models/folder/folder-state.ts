/** The project folder in which local agents work, and what is known of it. All agent screens read it here. */
import { computed, signal } from '@preact/signals';
import type { ListedEndpoint, ModelPreference, SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import type { AgentReadiness, AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import { Scope } from '../../../windows/kit/scope.ts';

/** Ends when another folder is chosen, the folder gets another project, or the sign-in ends. */
export const agentFolder = new Scope();

/** Ends with the folder, and whenever it is loaded again. */
export const folderLoads = new Scope();

/** The linked folders that exist. */
export const folders = signal<readonly AgentWorkspace[]>([]);

/** The chosen one of them; empty when there is none. */
export const root = signal('');

/** Whether the first listing has ended, well or not. */
export const foldersChecked = signal(false);

/** Whether there is a signed-in user whose models could be managed. */
export const modelsOffered = signal(false);

/** The folder passed its check, and its connections and saved models are loaded. */
export const ready = agentFolder.state(() => false);
/** How often a load has found the folder ready. */
export const timesLoaded = agentFolder.state(() => 0);

export const readiness = agentFolder.state<AgentReadiness>(() => ({
  state: 'project-required',
  message: 'Choose or link a project, then choose a model for your agent.',
}));

const PASSING_STATES: AgentReadiness['state'][] = ['server-unavailable', 'private-mode'];

/** What the last check found ends without the user's doing here: an outage, or private mode. */
export const troublePasses = computed(() => PASSING_STATES.includes(readiness.value.state));

/** What the user can do about a folder that is not ready. */
export const projectAction = agentFolder.state<'review-link' | 'sign-in' | null>(() => null);

/** In the service's order, then the servers that were found on this computer but are not saved. */
export const endpoints = agentFolder.state<readonly ListedEndpoint[]>(() => []);

export const preferences = agentFolder.state<readonly ModelPreference[]>(() => []);

export function findEndpoint(id: string): ListedEndpoint | undefined {
  return endpoints.value.find((endpoint) => endpoint.id === id);
}

export function findPreference({ endpointId, model }: SavedModelRef): ModelPreference | undefined {
  return preferences.value.find((saved) => saved.endpointId === endpointId && saved.model.model === model);
}

export function referenceTo({ endpointId, model }: ModelPreference): SavedModelRef {
  return { endpointId, model: model.model };
}
