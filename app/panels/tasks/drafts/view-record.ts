/** The record that is saved of an agent's composer and selection. */
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import { type PickedModel, pickFor } from '../workspace/picked-model.ts';

/** Two views are the same when this is. */
export function stateSignature(view: LocalViewState): string {
  return JSON.stringify([
    view.featureId ?? null,
    view.selectedAgentId ?? null,
    view.selectedRunId ?? null,
    view.draft,
    view.draftMode === 'continue' ? view.continueFromRunId : null,
    view.model ? [view.model.endpointId, view.model.model] : null,
    view.cli ? [view.cli.model ?? '', view.cli.effort ?? ''] : null,
    view.runtime ?? null,
    view.taskId ?? null,
  ]);
}

/** A stored view as opening the agent shows it, so that a view that nobody has touched equals what is stored. */
export function loadedViewState(
  stored: LocalViewState | null,
  agent: LocalAgentDefinition,
  isSaved: (model: SavedModelRef) => unknown,
): LocalViewState {
  const { runtime, model, cli, ...view }: LocalViewState = stored ?? { draft: '', draftMode: 'new' };
  return withChoices({ ...view, selectedAgentId: agent.id }, { runtime, model, cli }, agent, isSaved);
}

/** Only the choices that still mean something: the store refuses a model that is no longer saved. */
export function withChoices(
  view: LocalViewState,
  choices: PickedModel,
  agent: LocalAgentDefinition | undefined,
  isSaved: (model: SavedModelRef) => unknown,
): LocalViewState {
  const { runtime, cli, model: pickedModel } = pickFor(agent, choices);
  const model = view.draftMode === 'continue' ? choices.model : pickedModel;
  const stored = agent?.defaultModel && model && isSaved(model) ? model : undefined;
  return {
    ...view,
    ...(stored && { model: stored }),
    ...(cli && { cli }),
    ...(runtime && (stored || cli) && { runtime }),
  };
}

/** A view that was changed before the stored one could be read, laid over that one. It clashes if both have a text. */
export function mergeUnread(edit: LocalViewState, stored: LocalViewState): { view: LocalViewState; clashes: boolean } {
  const { draft, taskId } = edit.draft ? edit : stored;
  return {
    view: { ...edit, draft, ...(taskId && { taskId }) },
    clashes: edit.draft !== '' && stored.draft !== '' && edit.draft !== stored.draft,
  };
}
