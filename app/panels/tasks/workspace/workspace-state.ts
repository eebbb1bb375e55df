/** What the Agents screen and the task screen both stand on: the folder's agents, the opened one and its composer. */
import { computed } from '@preact/signals';
import type {
  CliRuntime,
  CliSelection,
  ListedAgent,
  LocalAgentList,
  ProjectFeature,
} from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { agentFolder, findPreference } from '../../models/folder/folder-state.ts';
import { cliSelection } from './cli-models.ts';
import { type PickedModel, pickFor } from './picked-model.ts';

/** Ends at sign-out. What was started for the user before that must be stopped. */
export const signIn = new Scope();

/** Ends when another agent is opened, and with the folder. */
export const openedAgent = new Scope();

/** Ends at every change of the selection or the composer, so that slower work does not overwrite it. */
export const unchangedView = new Scope();

export const agents = agentFolder.state<readonly ListedAgent[]>(() => []);

/** The computer's task slots. There are none until the roster has been read. */
export const capacity = agentFolder.state<LocalAgentList['deviceConcurrency']>(() => ({ active: 0, limit: 0 }));

export const cliRuntimes = agentFolder.state<readonly CliRuntime[]>(() => []);

/** Undefined until they have been asked for, null when they could not be read. */
export const features = agentFolder.state<readonly ProjectFeature[] | null | undefined>(() => undefined);

export const selectedId = openedAgent.state<string | null>(() => null);

export const selectedAgent = computed(() => findAgent(selectedId.value));

/** The task that the conversation shows; null for a new one. */
export const selectedRunId = openedAgent.state<string | null>(() => null);

/** The composer's text. */
export const draft = openedAgent.state(() => '');

/** The id that a task of that text gets. It is stored with the draft, which is none once there is such a task. */
export const taskId = openedAgent.state<string | null>(() => null);

/** That id while nothing can have been sent under it. */
export const unsentId = openedAgent.state<string | null>(() => null);

/** The task that the composer continues; null while it starts a new one. */
export const continueFromRunId = openedAgent.state<string | null>(() => null);

/** The model of that task's conversation, which goes on with it. */
export const conversationModel = openedAgent.state<SavedModelRef | null>(() => null);

/** Empty for none. */
export const selectedFeatureId = agentFolder.state(() => '');

/** Read `taskCli` and `selectedModel`: the agent may run on something else by now. */
export const picked = openedAgent.state<PickedModel>(() => ({}));

/** A model that was saved a moment ago, and is meant for the next task. */
export const offeredModel = openedAgent.state<SavedModelRef | null>(() => null);

/** The opened agent's saved view is being read. */
export const viewHydrating = openedAgent.state(() => false);

/** The model and effort of a CLI agent's next task. */
export const taskCli = computed<CliSelection>(() => {
  const agent = selectedAgent.value;
  const { model, effort } = pickFor(agent, picked.value).cli ?? agent?.execution ?? {};
  return cliSelection(model, effort);
});

/** The model that a model agent's next task asks for, whether or not it is still among the saved ones. */
export const selectedModel = computed(() => {
  const agent = selectedAgent.value;
  const chosen = continueFromRunId.value
    ? conversationModel.value
    : (offeredModel.value ?? pickFor(agent, picked.value).model);
  return agent?.defaultModel && (chosen ?? agent.defaultModel);
});

/** The saved model of a model agent's next task. */
export const taskModel = computed(() => selectedModel.value && findPreference(selectedModel.value));

export function findAgent(id: string | null): ListedAgent | undefined {
  return agents.value.find((agent) => agent.id === id);
}
