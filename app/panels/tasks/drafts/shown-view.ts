/** The way between the signals of the task screen and the record that is saved of them. */
import { batch } from '@preact/signals';
import type { LocalViewState } from '@tarrowind/shared/agent/views/drafts.ts';
import { findPreference, ready } from '../../models/folder/folder-state.ts';
import { runs, selectedRun } from '../runs/task-run.ts';
import {
  continueFromRunId,
  conversationModel,
  draft,
  picked,
  selectedAgent,
  selectedFeatureId,
  selectedId,
  selectedRunId,
  taskId,
} from '../workspace/workspace-state.ts';
import { withChoices } from './view-record.ts';

export function viewState(): LocalViewState {
  const continued = continueFromRunId.value;
  const view: LocalViewState = {
    selectedAgentId: selectedId.value,
    selectedRunId: selectedRun.value?.confirmed.value === false ? null : selectedRunId.value,
    draft: draft.value,
    draftMode: continued ? 'continue' : 'new',
    ...(continued && { continueFromRunId: continued }),
    ...(selectedFeatureId.value && { featureId: selectedFeatureId.value }),
    ...(draft.value && taskId.value && { taskId: taskId.value }),
  };
  const choices = continued ? { ...picked.value, model: conversationModel.value ?? undefined } : picked.value;
  // Until the folder is ready, nothing is known of its saved models.
  return withChoices(view, choices, selectedAgent.value, (model) => !ready.value || findPreference(model));
}

export function applyView({ continueFromRunId: continued, runtime, model, cli, ...view }: LocalViewState): void {
  batch(() => {
    // A text that was sent comes back with its task, which no view names before that is confirmed.
    selectedRunId.value = view.selectedRunId ?? runs.value.get(view.taskId ?? '')?.id ?? null;
    draft.value = view.draft;
    taskId.value = view.taskId ?? null;
    continueFromRunId.value = continued ?? null;
    conversationModel.value = (continued && model) || null;
    picked.value = { runtime, cli, model: continued ? undefined : model };
    selectedFeatureId.value = view.featureId ?? '';
  });
}
