/** The way between the signals of the task screen and the record that is saved of them. */
import { batch } from '@preact/signals';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import { ready } from '../../models/folder/folder-state.ts';
import { selectedRun } from '../runs/task-run.ts';
import {
  continueFromRunId,
  draft,
  selectedCli,
  selectedFeatureId,
  selectedId,
  selectedModel,
  selectedRunId,
  taskModel,
  taskModelChoice,
} from '../workspace/workspace-state.ts';

export function viewState(): LocalViewState {
  const continued = continueFromRunId.value;
  // The store refuses a model that is no longer saved. Until the folder is ready, that cannot be told.
  const model = (taskModel.value || !ready.value) && selectedModel.value;
  return {
    selectedAgentId: selectedId.value,
    selectedRunId: selectedRun.value?.confirmed.value === false ? null : selectedRunId.value,
    draft: draft.value,
    draftMode: continued ? 'continue' : 'new',
    ...(continued && { continueFromRunId: continued }),
    ...(model && { model }),
    ...(selectedCli.value && { cli: selectedCli.value }),
    ...(selectedFeatureId.value && { featureId: selectedFeatureId.value }),
  };
}

export function applyView(view: LocalViewState): void {
  batch(() => {
    selectedRunId.value = view.selectedRunId ?? null;
    draft.value = view.draft;
    continueFromRunId.value = view.continueFromRunId ?? null;
    taskModelChoice.value = view.model ?? null;
    selectedCli.value = view.cli ?? null;
    selectedFeatureId.value = view.featureId ?? '';
  });
}
