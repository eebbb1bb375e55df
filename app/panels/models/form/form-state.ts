/** The model form: what stands in it, and which answers to its requests are still wanted. */
import { batch, effect, untracked } from '@preact/signals';
import type { ListedEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { creditFunded } from '../../task-answer/credit.ts';
import { agentFolder, findEndpoint, folderLoads, ready, root, timesLoaded } from '../folder/folder-state.ts';
import { statusPlace } from '../folder/status-lines.ts';
import {
  approvedConnection,
  type ConnectionEntries,
  draftOf,
  type FormDraft,
  isEdited,
  type ModelEntries,
  withConnection,
  withConnectionEdit,
  withModelEdit,
  withPreset,
} from './form-draft.ts';
import type { PresetKey } from './presets.ts';

const connectionEdits = new Scope();
const formEdits = new Scope();

/** A new record at every opening, so that opening it again is noticed too. Null while the form is closed. */
export const formOpening = agentFolder.state<object | null>(() => null);
export const draft = agentFolder.state<FormDraft>(draftOf);

export const connectionStatus = statusPlace();
export const modelErrors = errorPlace();

/** The connection in the form was approved a moment ago. */
export const justApproved = connectionEdits.state(() => false);

/** The field that kept the model from being saved, until anything is edited. */
export const wrongField = formEdits.state<{ name: keyof ModelEntries; hint: string } | null>(() => null);

/** The function given holds while the form shows the same connection, unedited, from the same load. */
export function whileSameConnection(): () => boolean {
  const asked = [folderLoads.ask(), connectionEdits.ask()];
  return () => asked.every((isCurrent) => isCurrent());
}

/** The function given holds until anything at all changes in the form. */
export function whileSameForm(): () => boolean {
  const asked = [folderLoads.ask(), formEdits.ask()];
  return () => asked.every((isCurrent) => isCurrent());
}

/** After each load, the form shows its connection as it is listed now. What was typed stays. */
export function followFolder(): void {
  effect(() => {
    if (timesLoaded.value === 0) return;
    untracked(() => {
      const { connection } = draft.value;
      if (!formOpening.value || !connection) return;
      if (isEdited(draft.value)) show({ ...draft.value, connection: findEndpoint(connection.id) });
      else fillConnection(connection.id);
    });
  });
}

/** Opens the form for a saved model, or for a new one. */
export function editModel({ saved, preset }: { saved?: ModelPreference; preset?: PresetKey } = {}): void {
  if (!ready.value) return;
  const opened = draftOf(saved, saved && findEndpoint(saved.endpointId));
  batch(() => {
    formOpening.value = {};
    modelErrors.clear();
    show(preset ? withPreset(opened, preset) : opened);
  });
}

export function closeForm(): void {
  endEdits();
  formOpening.value = null;
}

/** An id that is not listed stands for "New connection…". */
export function fillConnection(id: string): void {
  show(withConnection(draft.value, findEndpoint(id)));
}

export function applyPreset(preset: PresetKey | 'custom'): void {
  const next = withPreset(draft.value, preset);
  if (preset === 'custom') {
    formEdits.end();
    draft.value = next;
  } else show(next);
}

export function editConnection(edit: Partial<ConnectionEntries>): void {
  endEdits();
  const before = draft.value;
  draft.value = withConnectionEdit(before, edit);
  if (before.connection && !(isEdited(before) && isEdited(draft.value))) tellConnection(draft.value);
}

export function editModelEntries(edit: Partial<ModelEntries>): void {
  formEdits.end();
  draft.value = withModelEdit(draft.value, edit);
}

export function fold(sections: Partial<Pick<FormDraft, 'detailsOpen' | 'limitsOpen'>>): void {
  draft.value = { ...draft.value, ...sections };
}

function endEdits(): void {
  connectionEdits.end();
  formEdits.end();
}

function show(next: FormDraft): void {
  endEdits();
  draft.value = next;
  tellConnection(next);
}

export const REVIEW_FIRST = 'Review this connection on this computer before using it.';

function tellConnection(shown: FormDraft): void {
  const { connection } = shown;
  if (!connection) connectionStatus.say('Review this connection before adding its model.', 'muted');
  else if (creditFunded(connection)) connectionStatus.clear();
  else if (!approvedConnection(shown)) connectionStatus.say(REVIEW_FIRST);
  else if (connection.auth === 'none') connectionStatus.say('No API key needed.', 'muted');
  else void tellKeyStatus(connection);
}

export const NO_KEY = 'Set your API key securely to connect.';

async function tellKeyStatus({ id: endpointId }: ListedEndpoint): Promise<void> {
  const isCurrent = whileSameConnection();
  connectionStatus.say('Checking the connection…', 'muted');
  try {
    const { configured } = await bridge.nativeAgent.keyStatus({ cwd: root.value, endpointId });
    if (!isCurrent()) return;
    if (configured) connectionStatus.say('API key saved securely on this computer.', 'ok');
    else connectionStatus.say(NO_KEY);
  } catch (failure) {
    if (isCurrent()) connectionStatus.fail(failure, 'Couldn’t check this connection. Try again.');
  }
}
