/** Connections that need not be typed in. Each must still be reviewed on this computer. */
import { bridge } from '../../../manager/frame/bridge.ts';
import { endpoints, root } from '../folder/folder-state.ts';
import { settingsStatus } from '../folder/status-lines.ts';
import { formAction, reloadSameFolder } from '../form/form-action.ts';
import { editModel, fillConnection, whileSameForm } from '../form/form-state.ts';

export const getSavedConnections = formAction({
  wanted: whileSameForm,
  onFailure: (failure) => settingsStatus.fail(failure, 'Saved connections aren’t available right now.'),
  async work(isCurrent) {
    await bridge.nativeAgent.sync(root.value);
    // The guard is asked first, so a run that is no longer wanted starts no reload. A reload that
    // answers false ends the run without the success text.
    if (!isCurrent() || !(await reloadSameFolder())) return;
    settingsStatus.say('Saved connections received. Review each new connection before use.', 'ok');
  },
});

export const findLocalServers = formAction({
  wanted: whileSameForm,
  onFailure: (failure) => settingsStatus.fail(failure, 'Couldn’t check for local models. Try again.'),
  async work(isCurrent) {
    const { endpoints: found } = await bridge.nativeAgent.discover(root.value);
    if (!isCurrent()) return;
    if (!found[0]) {
      return settingsStatus.say(
        'No local server is running. Open LM Studio and start its server, or start Ollama, then try again. Use Local model to enter a server address on another computer, or choose Direct API provider.',
      );
    }
    // Matches addresses as exact strings and reads `endpoints` at each call, so the last lookup
    // below also sees the servers just added.
    const listedAt = (address: string) => endpoints.value.find(({ baseUrl }) => baseUrl === address);
    // If A is listed already and A and B are found, only B is added, unapproved. The entry of A
    // keeps its id and its approval.
    const unlisted = found.filter(({ baseUrl }) => !listedAt(baseUrl));
    endpoints.value = [...endpoints.value, ...unlisted.map((server) => ({ ...server, approved: false }))];
    settingsStatus.say(`Found ${found.length} local model servers. Review a connection to use it.`, 'ok');
    editModel();
    // The first server found fills the form. Where its address was listed before, the id of that
    // entry is taken, not the newly discovered one.
    fillConnection((listedAt(found[0].baseUrl) ?? found[0]).id);
  },
});
