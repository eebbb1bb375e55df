/** The only writer of drafts. Writes go one after another, and each names the revision that it replaces. */

import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { forThisComputer } from '../../../windows/copy/this-computer.ts';
import { ready, root } from '../../models/folder/folder-state.ts';
import { openedAgent, selectedId, signIn, unchangedView } from '../workspace/workspace-state.ts';
import {
  blankSignature,
  draftStatus,
  isUnsaved,
  type KeptView,
  keptViews,
  openedView,
  placeKey,
  unreadEdits,
} from './kept-views.ts';
import { viewState } from './shown-view.ts';
import { stateSignature } from './view-record.ts';

export const CONFLICT_TEXT = 'Another window changed this draft · your text is kept here, not overwritten';
const NOT_SAVED = 'Draft kept in this window · not saved';

const TYPING_PAUSE_MS = 350;

let delayedSave: ReturnType<typeof setTimeout> | undefined;
const writes = new SerialQueue();

/** For after every change of the selection or the composer. */
export function viewChanged(when: 'now' | 'after-a-pause' = 'now'): void {
  unchangedView.end();
  persistView(when);
}

/** Saves the opened agent's view, unless the store has it already. */
export function persistView(when: 'now' | 'after-a-pause' = 'now'): void {
  const agentId = selectedId.value;
  if (!agentId) return;
  const state = viewState();
  const signature = stateSignature(state);
  const view = openedView.value;
  if (!view) {
    const place = { cwd: root.value, agentId };
    if (signature === blankSignature.value) unreadEdits.value.delete(placeKey(place));
    else unreadEdits.value.set(placeKey(place), { place, state });
    return;
  }

  dropDelayedSave();
  view.latest = state;
  if (!isUnsaved(view) || view.writes.at(-1) === signature) return;
  if (!ready.value) {
    draftStatus.value = 'Draft kept in this window';
    return;
  }
  if (when === 'now') send(view);
  else delayedSave = setTimeout(persistView, TYPING_PAUSE_MS);
}

/** Sends what an outage may have kept from being saved, whichever agent is opened. */
export function sendUnsaved(): void {
  for (const view of keptViews.value.values()) {
    const isBeingTyped = view === openedView.value && delayedSave !== undefined;
    if (isUnsaved(view) && view.writes.length === 0 && !isBeingTyped) send(view);
  }
}

export function dropDelayedSave(): void {
  clearTimeout(delayedSave);
  delayedSave = undefined;
}

/** Has the folder open with this agent next time. A failure costs the user one click, and is not told. */
export function rememberOpenedAgent(): void {
  const [isOpen, cwd, selectedAgentId] = [openedAgent.ask(), root.value, selectedId.value];
  enqueue(async () => {
    if (!isOpen()) return;
    const { state, revision, scopeKey } = await bridge.nativeAgent.getLocalView({ cwd });
    if (state?.selectedAgentId === selectedAgentId) return;
    await bridge.nativeAgent.saveLocalView({
      cwd,
      state: { selectedAgentId, draft: '', draftMode: 'new' },
      expectedRevision: revision,
      expectedScopeKey: scopeKey,
    });
  });
}

/** Ends when every write that is queued so far has, well or not. */
export function writesSettled(): Promise<void> {
  return writes.settled();
}

function enqueue(work: () => Promise<void>): void {
  writes.run(work).catch(() => {});
}

/** Queues a write of the view as it is now. */
function send(view: KeptView): void {
  const [isSameUser, state] = [signIn.ask(), view.latest];
  const signature = stateSignature(state);

  async function write(): Promise<boolean> {
    if (!isSameUser() || view.inConflict.value) return false;
    try {
      // The revision is read only now: the write before this one has raised it.
      const change = { ...view.place, state, expectedRevision: view.revision, expectedScopeKey: view.scopeKey };
      view.revision = (await bridge.nativeAgent.saveLocalView(change)).revision;
      view.acknowledged = signature;
      return true;
    } catch (failure) {
      view.inConflict.value = /NATIVE_VIEW_CONFLICT|newer draft is already saved/.test(String(failure));
      return false;
    }
  }

  function tell(saved: boolean): void {
    if (view.inConflict.value) draftStatus.value = CONFLICT_TEXT;
    // What was changed since is told with its own write.
    else if (stateSignature(view.latest) !== signature) return;
    else if (!saved) draftStatus.value = NOT_SAVED;
    else if (view.writes.length === 0) draftStatus.value = forThisComputer('Draft saved on this Mac');
  }

  view.writes.push(signature);
  enqueue(async () => {
    const saved = await write();
    view.writes.shift();
    if (openedView.value === view) tell(saved);
  });
}
