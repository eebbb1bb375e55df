/** What the composer and the toolbar show and do. */
import { batch, computed, effect, untracked } from '@preact/signals';
import type { CliSelection } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import type { PageEvents } from '../../../manager/frame/page-events.ts';
import { findEndpoint, preferences, readiness, ready } from '../../models/folder/folder-state.ts';
import { viewChanged } from '../drafts/save-view.ts';
import { isAtWork } from '../runs/run-facts.ts';
import { runs, selectedRun, type TaskRunEntry } from '../runs/task-run.ts';
import { catalogLoader } from '../workspace/cli-catalog.ts';
import { pickOf } from '../workspace/picked-model.ts';
import { isLive } from '../workspace/run-states.ts';
import { focusOn, isTaskScreenShown, taskListOpen } from '../workspace/task-screen.ts';
import {
  capacity,
  continueFromRunId,
  conversationModel,
  draft,
  offeredModel,
  picked,
  selectedAgent,
  selectedFeatureId,
  selectedId,
  selectedRunId,
  taskId,
  taskModel,
  unsentId,
  viewHydrating,
} from '../workspace/workspace-state.ts';
import { type ComposerFacts, composerRule } from './why-not.ts';

export const taskCatalog = catalogLoader();

/**
 * Every signal is read in here and composerRule gets plain values, so a change to a signal that
 * was read makes the status be worked out anew.
 */
export const composer = computed(() => {
  const own = [...runs.value.values()].filter((run) => run.agentId === selectedId.value);
  const run = selectedRun.value;
  return composerRule({
    notReady: ready.value ? null : notReadyText(),
    agent: selectedAgent.value,
    model: modelFact(),
    hydrating: viewHydrating.value,
    submitting: own.some(({ doing }) => doing.value.has('start') || doing.value.has('resume')),
    liveHere: own.filter(isAtWork).length,
    capacity: capacity.value,
    selected: run && {
      id: run.id,
      state: run.state.value,
      startRefused: run.notes.value.startRefused === true,
      canContinue: canContinue(run),
    },
    continueFromRunId: continueFromRunId.value,
  });
});

/** While a folder that was ready is checked again, its last message still says that it is. */
export function notReadyText(): string {
  const { state, message } = readiness.value;
  // A ready state turns the left side to false, and an empty message falls through as well, so the
  // result always has text.
  return (state !== 'ready' && message) || 'Checking this project…';
}

export function canContinue({ state, said }: TaskRunEntry): boolean {
  // With no status or no local task yet, the comparison with true yields false: continuing is
  // refused until a record grants it.
  return !isLive(state.value) && said.value?.localTask?.canContinue === true;
}

/** Loads the CLI's models once its agent's task screen is in sight: listing them starts the CLI. */
export function followTaskCli(): void {
  // Narrowed to the provider, so that a replaced agent object with the same provider does not run
  // the effect below again.
  const provider = computed(() => (isTaskScreenShown() ? selectedAgent.value?.execution?.provider : undefined));
  effect(() => {
    const wanted = provider.value;
    // Without untracked, signals that load reads before its first await would become dependencies
    // of this effect and could start another load.
    if (wanted) void untracked(() => taskCatalog.load(wanted));
  });
}

export function typeTask(text: string): void {
  draft.value = text;
  composerChanged('after-a-pause');
}

export function chooseModel(model: SavedModelRef): void {
  batch(() => {
    picked.value = pickOf(selectedAgent.value, { model });
    offeredModel.value = null;
  });
  composerChanged('after-a-pause');
}

/** A conversation goes on with its own. */
export function offerSavedModel({ model }: PageEvents['vextal:model-saved']): void {
  if (continueFromRunId.value === null) offeredModel.value = model;
}

export function chooseCli(selection: CliSelection): void {
  picked.value = pickOf(selectedAgent.value, { cli: selection });
  composerChanged('after-a-pause');
}

export function chooseFeature(id: string): void {
  selectedFeatureId.value = id;
  composerChanged();
}

/** The typed text stays. The conversation goes on with its own model and feature. */
export function continueTask(run: TaskRunEntry): void {
  const record = run.said.value?.localTask;
  // The outline steps in while the record has not been read or names no model.
  const model = record?.model ?? run.outline.model;
  batch(() => {
    continueFromRunId.value = run.id;
    // A record without a feature clears the field, so a feature chosen for another task is not
    // carried into this conversation.
    selectedFeatureId.value = record?.featureId ?? '';
    conversationModel.value = model ? { endpointId: model.endpointId, model: model.model } : null;
  });
  composerChanged();
  focusOn('composer');
}

/** The typed text stays. */
export function newTask(): void {
  batch(() => {
    // Whoever does not retry an unconfirmed start wants another task.
    if (selectedRun.value?.state.value === 'uncertain') renewTaskId();
    selectedRunId.value = null;
    continueFromRunId.value = null;
    taskListOpen.value = false;
  });
  // Not composerChanged, which would renew the task id in every case; here only an uncertain run
  // calls for that.
  viewChanged();
  focusOn('composer');
}

function composerChanged(when?: 'after-a-pause'): void {
  renewTaskId();
  viewChanged(when);
}

/** What stands in the composer now is not what was sent. */
function renewTaskId(): void {
  // Ten keystrokes call this ten times but make one id, since ??= keeps what is there until
  // unsentId is null again. The id thus belongs to the unsent task, not to a single edit.
  unsentId.value ??= crypto.randomUUID();
  taskId.value = unsentId.value;
}

function modelFact(): ComposerFacts['model'] {
  if (preferences.value.length === 0) return 'none-saved';
  const chosen = taskModel.value;
  if (!chosen) return 'none-chosen';
  // An unknown connection or an unlisted model leaves this undefined and counts as usable below.
  // Only a model listed with tools 'unsupported' is held back.
  const listed = findEndpoint(chosen.endpointId)?.models.find(({ id }) => id === chosen.model.model);
  return listed?.tools === 'unsupported' ? 'without-tools' : 'usable';
}
