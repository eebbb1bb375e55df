/*
 * Asks the host whether agents are available and which folders are linked, then chooses one and
 * has it loaded. The outcome goes to the shared folder signals and status lines. After each answer
 * a listing checks that it is still the newest and that its folder has not ended, and otherwise
 * stops without a word. Preview off, a failed listing, no project and a sign-out each leave their
 * own readiness and message.
 */
import { batch } from '@preact/signals';
import type { AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { rememberWorkspace, resetContext } from './change-folder.ts';
import {
  agentFolder,
  folders,
  foldersChecked,
  modelsOffered,
  projectAction,
  readiness,
  ready,
  root,
} from './folder-state.ts';
import { reload, tellFailedCheck } from './load-folder.ts';
import { composerStatus, rosterStatus, settingsStatus } from './status-lines.ts';

interface Listing {
  /** The folder to choose, if it is listed. */
  preferred?: string;
  /** "Refresh" does not go back to the folder that was saved for this sign-in. */
  refresh?: boolean;
  preserveAgentDraft?: boolean;
  /** The user is not waiting for this check, so it must not take the controls from under their hands. */
  quiet?: boolean;
}

const listings = new Scope();

/** Whether the newest listing has ended, and the load of its folder. */
export const foldersListed = listings.state(() => false);

/** Lists the folders in which agents may work, chooses one and loads it. Never rejects. */
export async function listFolders(listing: Listing = {}): Promise<void> {
  const isNewest = listings.next();
  await list(listing, isNewest);
  // A listing that was overtaken leaves this to the newer one, which may still be under way.
  if (isNewest()) foldersListed.value = true;
}

async function list(listing: Listing, isNewest: () => boolean): Promise<void> {
  // Taken before the first await, so a folder chosen by hand meanwhile makes this listing stale.
  // `choose` may itself end the folder through its reset, which is why `isLatest` is not asked
  // after a successful choice.
  const isSameFolder = agentFolder.ask();
  const isLatest = () => isNewest() && isSameFolder();
  try {
    const { available } = await bridge.nativeAgent.available();
    if (!isLatest()) return;
    if (!available) return tellPreviewIsOff();

    const rows = await bridge.nativeAgent.workspaces();
    if (!isLatest()) return;
    // A named folder goes before the present one, and the present one before the saved one. The
    // host is asked for the saved folder only when the first two are empty and this is no refresh.
    const wanted = listing.preferred || root.value || (listing.refresh ? null : await savedFolder());
    if (!isLatest()) return;
    // A folder is dropped only when `root_exists` is exactly false; a row without that field
    // counts as existing.
    const linked = rows.filter((row) => row.project_id && row.root_exists !== false);
    // A wanted folder that is not listed gives way to the first linked one. With no rows the
    // choice is undefined, and the root is or becomes empty.
    choose(linked, linked.find((row) => row.root === wanted) ?? linked[0], listing);
  } catch (failure) {
    if (isLatest()) tellFailure(failure);
    return;
  }
  // Outside the try, as `reload` tells of its own failures and answers false instead of throwing.
  if (root.value) await reload({ quiet: listing.quiet });
  else tellNoProject();
}

/** The user has signed out in the sign-in window. */
export function endSignIn(): void {
  const message = 'Sign in to this Tarrowind profile, then choose your project to continue setup.';
  // Comes first because the reset clears the status lines and ends the folder's state; the texts
  // below would otherwise be lost.
  resetContext('', { cancelRuns: true });
  batch(() => {
    folders.value = [];
    foldersChecked.value = true;
    modelsOffered.value = false;
    readiness.value = { state: 'sign-in-required', message };
    projectAction.value = 'sign-in';
    for (const line of [rosterStatus, settingsStatus]) line.say(message, 'warn');
  });
}

async function savedFolder(): Promise<string | null> {
  // A failure to read the saved folder counts as none saved, so the listing goes on with the first
  // linked one.
  const saved = await bridge.nativeAgent.selectedWorkspace().catch(() => null);
  return saved?.root ?? null;
}

function choose(rows: AgentWorkspace[], row: AgentWorkspace | undefined, listing: Listing): void {
  // Must be read before `folders` is replaced below, or the old project id would be gone and a
  // changed link would pass unnoticed.
  const before = folders.value.find((folder) => folder.root === root.value);
  if (row?.root !== before?.root || row?.project_id !== before?.project_id) {
    resetContext(row?.root ?? '', { preserveAgentDraft: listing.preserveAgentDraft ?? false });
  }
  batch(() => {
    folders.value = rows;
    foldersChecked.value = true;
    modelsOffered.value = true;
  });
  // Runs after the reset because it saves whatever `root` holds by then. That is the first linked
  // folder when the preferred one is not listed.
  if (listing.preferred) rememberWorkspace();
}

function tellFailure(failure: unknown): void {
  batch(() => {
    foldersChecked.value = true;
    // Writes the general outage first. For a missing sign-in the lines below then replace the
    // readiness, while other failures leave `ready` and the lists as they were.
    tellFailedCheck(failure, 'Vextal Agent isn’t available right now.');
    if (TarrowindCopy.hostCode(failure) !== 'NATIVE_SIGN_IN_REQUIRED') return;
    ready.value = false;
    readiness.value = { state: 'sign-in-required', message: TarrowindCopy.error(failure) };
    projectAction.value = 'sign-in';
  });
}

function tellPreviewIsOff(): void {
  const message =
    'Enable Vextal Agent preview above and restart Tarrowind to finish setup. Your draft can stay here while you review the steps.';
  batch(() => {
    ready.value = false;
    readiness.value = { state: 'unavailable', message };
    projectAction.value = null;
    foldersChecked.value = true;
    rosterStatus.say(message);
  });
}

function tellNoProject(): void {
  batch(() => {
    readiness.value = {
      state: 'project-required',
      message: 'Create or link a project folder to finish setting up your agent.',
    };
    projectAction.value = null;
    composerStatus.say('Add a project in Tarrowind to start a task.');
    for (const line of [rosterStatus, settingsStatus]) {
      line.say('Create or link a project folder to set up Vextal Agent.');
    }
  });
}
