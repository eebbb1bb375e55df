/** The agent form. Every change replaces its record, so an answer for an earlier record is known to be late. */
import { computed, effect, signal, untracked } from '@preact/signals';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { showView, visit } from '../../../manager/frame/navigation.ts';
import type { PageEvents } from '../../../manager/frame/page-events.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { endpoints, preferences, ready, referenceTo, root } from '../../models/folder/folder-state.ts';
import { catalogLoader } from '../workspace/cli-catalog.ts';
import { modelSource } from '../workspace/runtime-labels.ts';
import { capacity, cliRuntimes } from '../workspace/workspace-state.ts';
import { type AgentDraft, defaultModelOf, draftOf, newDraft } from './editor-rules.ts';

/** Null while the form is closed. */
export const editor = signal<AgentDraft | null>(null);

/** A new record each time that the form is opened, with the control that did it. */
export const editorOpening = signal<{ opener: Element | null }>({ opener: null });

export const editorErrors = errorPlace();

export const editorCatalog = catalogLoader();

export const chosenCli = computed(() => cliRuntimes.value.find(({ provider }) => provider === editor.value?.provider));

/** The saved models of the form's runtime. */
export const modelChoices = computed(() =>
  preferences.value.map(referenceTo).filter((model) => modelSource(model, endpoints.value) === editor.value?.runtime),
);

export const chosenModel = computed(() =>
  editor.value ? defaultModelOf(editor.value, modelChoices.value) : undefined,
);

export const canSaveAgent = computed(
  () =>
    ready.value &&
    (editor.value?.runtime === 'cli' ? chosenCli.value?.state === 'ready' : chosenModel.value !== undefined),
);

/** Opens the form. A new agent can be begun in a folder that is not ready, so that setup stays reachable. */
export function editAgent(agent?: LocalAgentDefinition): void {
  if (agent && !ready.value) return;
  editor.value = agent ? draftOf(agent, endpoints.value) : newDraft(crypto.randomUUID(), cliRuntimes.value);
  editorOpening.value = { opener: document.activeElement };
  editorErrors.clear();
  if (visit.value.view?.key !== 'nativeAgents') showView('nativeAgents');
}

export function changeAgent(change: Partial<AgentDraft>): void {
  if (editor.value) editor.value = { ...editor.value, ...change };
}

export function closeEditor(): void {
  editor.value = null;
}

/** Linking a project midway must not empty the form of a new agent. */
export function resetEditor({ cancelRuns, preserveAgentDraft }: PageEvents['vextal:context-reset']): void {
  editorErrors.clear();
  if (preserveAgentDraft && !cancelRuns && editor.value?.savedName === null) changeAgent({ cli: {}, timeLimit: '' });
  else closeEditor();
}

/** A model that is saved while the form waits for one becomes its default. */
export function takeSavedModel({ cwd, model }: PageEvents['vextal:model-saved']): void {
  const draft = editor.value;
  if (!draft || draft.runtime === 'cli' || cwd !== root.value) return;
  const runtime = modelSource(model, endpoints.value);
  changeAgent({ runtime, models: { ...draft.models, [runtime]: model } });
  editorErrors.clear();
}

/** Lists the chosen CLI's models when the form opens, gets another CLI, or lands in another folder. */
export function followEditorCli(): void {
  const wanted = computed(() => {
    // A folder that is only being checked again still has its capacity.
    const canAsk = ready.value || capacity.value.limit > 0;
    return canAsk && editor.value ? `${editor.value.id} ${editor.value.provider}` : '';
  });
  effect(() => {
    if (wanted.value) untracked(() => editor.value && void editorCatalog.load(editor.value.provider));
  });
}
