/*
 * Saves the model that the form describes. It needs a connection that is approved or paid with
 * credits, then a form that `readForm` accepts; the first obstacle ends the work with a message.
 */
import { bridge } from '../../../manager/frame/bridge.ts';
import { send } from '../../../manager/frame/page-events.ts';
import { creditFunded } from '../../task-answer/credit.ts';
import { referenceTo, root } from '../folder/folder-state.ts';
import { settingsStatus } from '../folder/status-lines.ts';
import { whyRefused } from '../folder/why-refused.ts';
import { formAction, reloadSameFolder } from '../form/form-action.ts';
import { approvedConnection } from '../form/form-draft.ts';
import { closeForm, draft, fold, modelErrors, whileSameForm, wrongField } from '../form/form-state.ts';
import { CHECK_THE_MODEL, readForm } from './read-form.ts';

export const saveModel = formAction({
  wanted: whileSameForm,
  async onFailure(failure, isCurrent) {
    const told = await whyRefused(failure, CHECK_THE_MODEL);
    // Asked again because finding the reason took time, and the form may have changed.
    if (!isCurrent()) return;
    fold({ limitsOpen: true });
    modelErrors.say(told);
  },
  async work(isCurrent) {
    modelErrors.clear();
    const shown = draft.value.connection;
    // The agreement to pay with credits is asked for by the shell, when the save reaches it.
    const connection = creditFunded(shown) ? shown : approvedConnection(draft.value);
    if (!connection) {
      fold({ detailsOpen: true });
      return modelErrors.say('Review and approve this connection first.');
    }
    const read = readForm(draft.value, connection);
    if ('problem' in read) {
      // Opened before the wrong field is named, as a folded field can't take the focus.
      fold({ limitsOpen: true });
      wrongField.value = read.field ?? null;
      return modelErrors.say(read.problem);
    }

    // Held on to, so that the event names the folder saved to even if another is chosen meanwhile.
    const cwd = root.value;
    await bridge.nativeAgent.savePreference({ cwd, preference: read.preference });
    // The model is saved by now; only closing the form and announcing it are skipped.
    if (!isCurrent() || !(await reloadSameFolder())) return;
    closeForm();
    settingsStatus.say('Model saved. It’s ready to use in Vextal Agent.', 'ok');
    send('vextal:model-saved', { cwd, model: referenceTo(read.preference) });
  },
});
