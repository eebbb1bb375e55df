/*
 * Draws the foldable settings that decide what a task runs with: agent, model or CLI options,
 * project and feature. Everything is read from the shared workspace signals, and choices go back
 * through the composer's choose functions or the onChooseAgent callback, so little is held here
 * beyond whether the panel is open. The presence of execution on the selected agent decides
 * between the CLI choosers and the saved-model chooser, and the summary and route texts branch on
 * it too. ModelSetup is a separate banner that leads to the model form.
 */
import { useSignal } from '@preact/signals';
import { useLayoutEffect } from 'preact/hooks';
import { showView } from '../../../manager/frame/navigation.ts';
import { Icon } from '../../../windows/look/art/Icon.tsx';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Chooser } from '../../../windows/look/controls/Chooser.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { Disclosure } from '../../../windows/look/layout/Disclosure.tsx';
import { endpoints, findEndpoint, preferences, ready, referenceTo } from '../../models/folder/folder-state.ts';
import { ProjectChooser } from '../../models/folder/ProjectChooser.tsx';
import { editModel } from '../../models/form/form-state.ts';
import { routeNote, savedModelKey, savedModelLabel } from '../../models/saved-models/texts.ts';
import { CliChoosers } from '../workspace/choosers.tsx';
import { modelEntries } from '../workspace/cli-models.ts';
import { cliLabel, cliName, dotted, runtimeLabel } from '../workspace/runtime-labels.ts';
import { compact } from '../workspace/task-screen.ts';
import {
  agents,
  continueFromRunId,
  features,
  selectedAgent,
  selectedFeatureId,
  selectedId,
  selectedRunId,
  taskCli,
  taskModel,
  viewHydrating,
} from '../workspace/workspace-state.ts';
import { chooseCli, chooseFeature, chooseModel, taskCatalog } from './composer-state.ts';
import './runtime-settings.css';

/** Open for a new task in a roomy window, folded otherwise; until one of these changes, it is the user's. */
export function RuntimeSettings({ onChooseAgent }: { onChooseAgent(id: string): void }) {
  // No selected run means that a new task is being written.
  const isNew = selectedRunId.value === null;
  const open = useSignal(false);
  // A layout effect runs before the browser paints, so a panel that should be open is not first
  // seen folded. With no run selected and compact false it opens; with a run selected it folds.
  useLayoutEffect(() => {
    // selectedId is listed although the effect does not read it: choosing another agent thereby
    // sets the panel back to its default. Between such changes the details element's toggle event
    // writes the user's own choice into the signal.
    open.value = isNew && !compact.value;
  }, [selectedId.value, isNew, compact.value]);

  // An agent without execution runs on a saved model. While no agent is selected this is false as
  // well, so the model chooser is shown.
  const isCli = selectedAgent.value?.execution !== undefined;
  return (
    <details class="runtime-settings" open={open.value} onToggle={(event) => (open.value = event.currentTarget.open)}>
      <summary>
        <Icon name="settings" size={16} />
        <span class="truncate">{runtimeSummary()}</span>{' '}
        <span class="runtime-action">{open.value ? 'Hide settings' : 'Change'}</span>
      </summary>
      <div class="runtime-body">
        <div class="runtime-choosers">
          <AgentChooser onChange={onChooseAgent} />
          {isCli ? (
            <CliChoosers
              labels={{ model: 'Model', effort: 'Effort' }}
              catalog={taskCatalog.catalog.value}
              selection={taskCli.value}
              busy={viewHydrating.value}
              onChange={chooseCli}
            />
          ) : (
            <ModelChooser />
          )}
        </div>
        {isCli && <p class="caption">{taskCatalog.catalog.value.note}</p>}
        <Disclosure title="Project and feature">
          <div class="runtime-project">
            <ProjectChooser />
            <FeatureChooser />
          </div>
          <p class="caption">{routeText()}</p>
        </Disclosure>
      </div>
    </details>
  );
}

/** Stands only while a model agent's folder has no saved model. */
export function ModelSetup() {
  // An unready folder shows nothing, as its empty model list would say little about what is saved.
  // With no agent selected the banner can still appear, since only an agent with execution rules
  // it out.
  if (!ready.value || preferences.value.length > 0 || selectedAgent.value?.execution) return null;
  function setUp() {
    showView('nativeModels');
    editModel();
  }
  const button = (
    <Button kind="primary" size="small" onClick={setUp}>
      Set up a model
    </Button>
  );
  return (
    <Banner tone="accent" title="Choose a model to get started" actions={button}>
      Connect a provider or a model running on one of your computers.
    </Banner>
  );
}

function AgentChooser({ onChange }: { onChange(id: string): void }) {
  // An agent that is not paused passes false as the last part, and dotted is left to deal with it.
  const entries = agents.value.map((agent) => ({
    value: agent.id,
    label: dotted(agent.name, runtimeLabel(agent, endpoints.value), agent.paused && 'Paused'),
  }));
  return (
    <Chooser
      label="Run with"
      name="Saved agent and runtime"
      entries={entries}
      value={selectedId.value ?? ''}
      disabled={!ready.value || entries.length === 0}
      busy={viewHydrating.value}
      onChange={onChange}
    />
  );
}

/**
 * The chooser deals in string keys, so each saved model is turned into a key for its entry and
 * found again by that key when chosen.
 */
function ModelChooser() {
  const chosen = taskModel.value;
  const entries = preferences.value.map((saved) => ({
    value: savedModelKey(saved),
    label: savedModelLabel(saved, findEndpoint(saved.endpointId)),
  }));
  // A key that matches no saved model is ignored, so the current choice stays.
  function choose(key: string) {
    const saved = preferences.value.find((each) => savedModelKey(each) === key);
    if (saved) chooseModel(referenceTo(saved));
  }
  // The prompt entry exists only while no model is chosen, so a choice cannot be undone through
  // it. A continued conversation locks the chooser.
  return (
    <Chooser
      label="Model"
      entries={chosen ? entries : [{ value: '', label: 'Choose a model for this task…' }, ...entries]}
      value={chosen ? savedModelKey(chosen) : ''}
      disabled={!ready.value || !selectedId.value || entries.length === 0 || continueFromRunId.value !== null}
      busy={viewHydrating.value}
      onChange={choose}
    />
  );
}

function FeatureChooser() {
  const chosen = selectedFeatureId.value;
  const entries = [
    { value: '', label: 'Project work · no feature' },
    ...(features.value ?? []).map(({ id, title }) => ({ value: id, label: title })),
  ];
  // The chosen feature can be absent from the list, for instance while the list is not loaded. It
  // then gets an entry of its own, so that the chooser can show its value: a list holding only "a"
  // with "c" chosen gives three entries, "c" last.
  if (!entries.some(({ value }) => value === chosen)) {
    entries.push({ value: chosen, label: 'Saved feature · availability checked at start' });
  }
  return (
    <div class="feature-chooser">
      <Chooser
        label="Feature (optional)"
        entries={entries}
        value={chosen}
        disabled={!ready.value || viewHydrating.value || continueFromRunId.value !== null}
        onChange={chooseFeature}
      />
      <p class="caption">{featureNote()}</p>
    </div>
  );
}

function featureNote(): string {
  // Undefined and null differ here: undefined gives the general hint, null the "unavailable" text.
  // An empty list is truthy, so it counts as available.
  if (features.value === undefined) return "Choose a feature to track this task's usage with its project work.";
  return features.value
    ? 'Recent active/shipped features in this project. Usage is pinned when the task starts.'
    : 'Feature list unavailable. You can still start project work without a feature.';
}

/**
 * Gives the text of the folded panel, so the choice can be read without opening it. With no agent
 * it is a general title, with a model agent the name and model, and with a CLI agent the CLI,
 * model and effort.
 */
function runtimeSummary(): string {
  const agent = selectedAgent.value;
  if (!agent) return 'Runtime and project';
  if (!agent.execution) {
    const saved = taskModel.value;
    return dotted(agent.name, saved ? savedModelLabel(saved, findEndpoint(saved.endpointId)) : 'No model chosen');
  }
  const { model, effort } = taskCli.value;
  // The label comes from the same catalog that the choosers get. If no entry carries the selected
  // model, the text falls back to "Provider default model".
  const entry = modelEntries(taskCatalog.catalog.value, taskCli.value).find(({ value }) => value === model);
  return dotted(`${cliName(agent.execution.provider)} CLI`, entry?.label ?? 'Provider default model', effort);
}

/**
 * A CLI agent is handled first, so a task model that is still set does not affect its text. With
 * neither a CLI nor a model the caption is empty.
 */
function routeText(): string {
  const provider = selectedAgent.value?.execution?.provider;
  if (provider) return dotted(cliLabel({ provider, ...taskCli.value }), 'uses the provider’s plan and limits');
  const saved = taskModel.value;
  return saved ? routeNote(saved, findEndpoint(saved.endpointId)) : '';
}
