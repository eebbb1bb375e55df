/*
 * Saves the agent form and keeps track of which draft is on its way. The draft record itself
 * serves as the token: after each wait that matters to the form, it is compared by identity with
 * the one the form now holds. A successful save closes the form, drops the offered model and
 * refreshes the roster, while a refusal leaves the form open with a message.
 */
import { computed, signal } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { root } from '../../models/folder/folder-state.ts';
import { whyRefused } from '../../models/folder/why-refused.ts';
import { refreshRoster, rosterSettled } from '../workspace/refresh-roster.ts';
import { offeredModel } from '../workspace/workspace-state.ts';
import { type AgentDraft, definitionOf } from './editor-rules.ts';
import { canSaveAgent, chosenModel, closeEditor, editor, editorErrors } from './editor-state.ts';

const beingSaved = signal<AgentDraft | null>(null);

/**
 * Editing the form replaces its record, so this turns false at once and the changed draft can be
 * saved while the earlier call still runs.
 */
export const savingAgent = computed(() => editor.value !== null && beingSaved.value === editor.value);

/** When the form is changed meanwhile, it stays open and the answer is dropped. */
export async function saveAgent(): Promise<void> {
  const draft = editor.value;
  if (!draft || !canSaveAgent.value || savingAgent.value) return;
  // Set before the first wait, so a second call for the same draft returns at the guard above.
  beingSaved.value = draft;
  editorErrors.clear();
  try {
    const agent = definitionOf(draft, chosenModel.value);
    const { saved } = await bridge.nativeAgent.saveLocalAgent({ cwd: root.value, agent });
    if (editor.value !== draft) return;
    if (!saved) return editorErrors.say('Agent setup was cancelled. Your choices are still here.');
    closeEditor();
    // What was said last counts.
    offeredModel.value = null;
    // A reading under way began before the save.
    await rosterSettled();
    await refreshRoster();
  } catch (failure) {
    if (editor.value !== draft) return;
    const told = await whyRefused(failure, 'Couldn’t save this agent. Check its name and model.');
    // Finding the reason is itself a wait, so the draft is compared once more.
    if (editor.value === draft) editorErrors.say(told);
  } finally {
    // A later save may have put its own draft here, and that mark must stay.
    if (beingSaved.value === draft) beingSaved.value = null;
  }
}
