/** The record that is saved of an agent's composer and selection. */
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';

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
  ]);
}

/** A stored view as opening the agent shows it, so that a view that nobody has touched equals what is stored. */
export function loadedViewState(
  stored: LocalViewState | null,
  agent: LocalAgentDefinition,
  isSaved: (model: SavedModelRef) => unknown,
): LocalViewState {
  const { model: chosen, ...rest }: LocalViewState = stored ?? { draft: '', draftMode: 'new' };
  const model = agent.defaultModel && (chosen ?? agent.defaultModel);
  return { ...rest, selectedAgentId: agent.id, ...(model && isSaved(model) ? { model } : {}) };
}

/** A view that was changed before the stored one could be read, laid over that one. It clashes if both have a text. */
export function mergeUnread(edit: LocalViewState, stored: LocalViewState): { view: LocalViewState; clashes: boolean } {
  return {
    view: { ...edit, draft: edit.draft || stored.draft },
    clashes: edit.draft !== '' && stored.draft !== '' && edit.draft !== stored.draft,
  };
}
