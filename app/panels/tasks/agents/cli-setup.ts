/** The form's ways of getting a coding CLI ready. */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { action } from '../../../windows/kit/action.ts';
import { agentFolder, ready, root } from '../../models/folder/folder-state.ts';
import { refreshRoster, rosterSettled } from '../workspace/refresh-roster.ts';
import { cliRuntimes } from '../workspace/workspace-state.ts';
import { editor, editorCatalog, editorErrors } from './editor-state.ts';

const MAX_MESSAGE_LENGTH = 600;

/** What came of the last sign-in to each CLI. It stands in place of the CLI's own status. */
export const cliSetupNotices = agentFolder.state<Partial<Record<CodingCliId, string>>>(() => ({}));

/**
 * The notice is blanked first, because it would otherwise hide the CLI's own status while the new
 * check runs. The reading for this one CLI comes before the roster refresh, so that the refresh
 * can pick up its result.
 */
export const checkCliAgain = setupAction(async (provider, isCurrent) => {
  setNotice(provider, '');
  // Or an older answer could land on the newer one.
  await rosterSettled();
  // A failed reading is swallowed here, so the catalog and roster steps below still run.
  if (ready.value) await bridge.nativeAgent.localRuntimes(root.value, provider).catch(() => {});
  if (!isCurrent()) return;
  // The form may have moved to another CLI during the waits above. Its model list is loaded again
  // only if it still shows this one.
  if (editor.value?.provider === provider) void editorCatalog.load(provider);
  await refreshRoster();
});

export const signInToCli = setupAction(async (provider, isCurrent) => {
  // Taken before the window opens, since the readiness asked for after the wait may differ.
  const wasReady = isReady(provider);
  const { opened } = await bridge.nativeAgent.signInLocalRuntime({ cwd: root.value, provider });
  if (!isCurrent()) return;
  // A CLI that was not ready and now is has its notice blanked. One that was ready before and
  // whose window opened still gets the "Finish sign-in" notice, because being ready proves nothing
  // about the new sign-in.
  if (isReady(provider) && !(opened && wasReady)) setNotice(provider, '');
  else if (opened) setNotice(provider, 'Finish sign-in in the opened window, then Check again.');
  else setNotice(provider, 'Sign-in was cancelled. Your agent choices are still here.');
}, 'Couldn’t open CLI sign-in. Check the CLI location and try again.');

export const chooseCliLocation = setupAction(async (provider, isCurrent) => {
  const choice = await bridge.chooseTaskCliLocation(provider);
  if (!isCurrent() || choice.canceled) return;
  if (choice.saved) await refreshRoster();
  else editorErrors.say(choice.message.slice(0, MAX_MESSAGE_LENGTH));
}, 'Couldn’t choose this CLI. Try again.');

export const installCli = setupAction(
  (provider) => bridge.openAgentInstall(provider, 'cli'),
  'Couldn’t open CLI installation instructions.',
);

/** For after a reading of the runtimes. */
export function dropNoticesOfReadyClis(): void {
  for (const { provider, state } of cliRuntimes.value) if (state === 'ready') setNotice(provider, '');
}

function setupAction(work: (provider: CodingCliId, isCurrent: () => boolean) => Promise<unknown>, fallback?: string) {
  // The currency check is taken before the work starts, so it covers each wait inside. A failure
  // that arrives once isCurrent() is false is dropped; otherwise it is thrown on to action, which
  // holds the error place and the fallback text.
  async function inFolder(provider: CodingCliId): Promise<void> {
    const isCurrent = agentFolder.ask();
    await work(provider, isCurrent).catch((failure) => {
      if (isCurrent()) throw failure;
    });
  }
  return action(inFolder, editorErrors, fallback);
}

function isReady(provider: CodingCliId): boolean {
  return cliRuntimes.value.some((cli) => cli.provider === provider && cli.state === 'ready');
}

function setNotice(provider: CodingCliId, notice: string): void {
  // Spreading the old record keeps the notices of the other CLIs.
  cliSetupNotices.value = { ...cliSetupNotices.value, [provider]: notice };
}
