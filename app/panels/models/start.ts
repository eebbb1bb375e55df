/*
 * Connects the model settings to the shell and to events from the rest of the window. Most
 * handlers list the folders again or open something; none keeps state here.
 */
import { bridge } from '../../manager/frame/bridge.ts';
import { showView } from '../../manager/frame/navigation.ts';
import { on } from '../../manager/frame/page-events.ts';
import { endSignIn, listFolders } from './folder/list-folders.ts';
import { openTask } from './folder/open-task.ts';
import { rosterStatus } from './folder/status-lines.ts';
import { editModel, followFolder } from './form/form-state.ts';

/** Has the model settings listen to the shell and to the rest of the window. */
export function startModelSettings(): void {
  followFolder();
  bridge.onNativeSessionInvalidated(endSignIn);
  on('vextal:agents-opened', () => listFolders({ quiet: true }));
  on('vextal:open-native-task', openTask);
  on('vextal:project-linked', ({ root }) => listFolders({ preferred: root, preserveAgentDraft: true }));
  on('vextal:project-link-error', ({ message }) => {
    rosterStatus.say(message, 'danger');
  });
  on('vextal:open-model-settings', (request) => {
    showView('nativeModels');
    // Without a source only the view is shown. `local` starts the form from LM Studio, any other
    // source from OpenAI.
    if (request?.source) editModel({ preset: request.source === 'local' ? 'lmstudio' : 'openai' });
  });
}
