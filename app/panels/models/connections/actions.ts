/** What can be done with the connection in the form. Approval and key are asked for in dialogs of the shell. */
import type { ListedEndpoint } from '@tarrowind/shared/agent/views/models.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import type { Action } from '../../../windows/kit/action.ts';
import { endpoints, root } from '../folder/folder-state.ts';
import { whyRefused } from '../folder/why-refused.ts';
import { formAction, reloadSameFolder } from '../form/form-action.ts';
import { approvedConnection, withCheckedConnection } from '../form/form-draft.ts';
import {
  connectionStatus,
  draft,
  fillConnection,
  fold,
  justApproved,
  modelErrors,
  NO_KEY,
  REVIEW_FIRST,
  whileSameConnection,
  whileSameForm,
} from '../form/form-state.ts';
import { checkStatus } from './check-texts.ts';
import { CHECK_NAME_AND_ADDRESS, readConnection } from './read-connection.ts';

/**
 * The outcome counts while the form is the same, not the connection, since a new connection has no
 * approved record to compare with yet.
 */
export const reviewConnection = formAction({
  wanted: whileSameForm,
  async onFailure(failure, isCurrent) {
    // Finding the reason is asynchronous too, so whether the form is still current is asked after
    // it, not before.
    const told = await whyRefused(failure, CHECK_NAME_AND_ADDRESS);
    if (isCurrent()) connectionStatus.say(told, 'danger');
  },
  async work(isCurrent) {
    // A known connection keeps its id, so reviewing it again updates that entry. A new one gets a
    // random id, chosen here because the approval call needs it.
    const read = readConnection(draft.value, draft.value.connection?.id ?? crypto.randomUUID());
    if ('problem' in read) return connectionStatus.say(forThisComputer(read.problem), 'danger');
    const { approved } = await bridge.nativeAgent.approve({ cwd: root.value, endpoint: read.endpoint });
    // A declined approval ends without a message. The folder is loaded again before the form is
    // filled, because fillConnection gets just the id and needs the approved entry to be listed.
    if (!approved || !isCurrent() || !(await reloadSameFolder())) return;
    fillConnection(read.endpoint.id);
    // Set after the fill, as this moves the focus to the next button, which must be enabled by
    // then.
    justApproved.value = true;
    // It may still say that this has to be done first.
    modelErrors.clear();
    connectionStatus.say('Connection approved on this computer.', 'ok');
  },
});

/**
 * The key is typed in the shell's dialog and doesn't pass through this code. Filling the form
 * again afterwards picks up the connection as it is now listed.
 */
export const setKey = onConnection('Your API key wasn’t saved. Try again.', async ({ id }, isCurrent) => {
  await bridge.nativeAgent.setupKey({ cwd: root.value, endpointId: id });
  if (isCurrent()) fillConnection(id);
});

export const checkConnection = onConnection(
  'Couldn’t check this connection. Try again.',
  async (connection, isCurrent) => {
    const about = { cwd: root.value, endpointId: connection.id };
    // A connection without authentication skips the question about the key. For the others a
    // missing key ends the check here, before the server is contacted.
    const hasKey = connection.auth === 'none' || (await bridge.nativeAgent.keyStatus(about)).configured;
    if (!isCurrent()) return;
    if (!hasKey) return connectionStatus.say(NO_KEY, 'danger');
    const health = await bridge.nativeAgent.probe(about);
    if (!isCurrent()) return;
    // A check that failed says nothing about which models exist.
    if (health.healthy) {
      // Copies are made because a signal reports a change when it gets a new value, not when an
      // object inside it is altered. The list and the draft both receive the checked connection,
      // so they agree on its models.
      const checked = { ...connection, models: health.models };
      endpoints.value = endpoints.value.map((listed) => (listed.id === checked.id ? checked : listed));
      draft.value = withCheckedConnection(draft.value, checked);
    }
    // Gets the connection as it was before the check, not the copy with the new models.
    const { text, tone } = checkStatus(health, connection);
    connectionStatus.say(text, tone);
  },
);

export const shareConnection = onConnection('Couldn’t share this connection. Try again.', async ({ id }, isCurrent) => {
  // Sends the folder and the endpoint id alone; the key isn't among the arguments.
  await bridge.nativeAgent.publish({ cwd: root.value, endpointId: id });
  if (isCurrent()) connectionStatus.say('Connection settings shared. The API key stays on this computer.', 'ok');
});

/**
 * Wraps work that needs an approved connection. It is a function declaration, so the constants
 * above can call it before its place in the file.
 */
function onConnection(
  fallback: string,
  work: (connection: ListedEndpoint, isCurrent: () => boolean) => Promise<void>,
): Action {
  return formAction({
    wanted: whileSameConnection,
    onFailure: (failure) => connectionStatus.fail(failure, fallback),
    async work(isCurrent) {
      // Looked up when the action runs, not when it is defined, so it sees the present draft.
      // Without an approved connection the work is skipped, the details unfold and the user is
      // told to review first.
      const connection = approvedConnection(draft.value);
      if (connection) return work(connection, isCurrent);
      fold({ detailsOpen: true });
      connectionStatus.say(REVIEW_FIRST, 'danger');
    },
  });
}
