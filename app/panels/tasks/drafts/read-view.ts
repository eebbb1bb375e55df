/** Brings stored views into the window, without losing what was typed here. */
import { batch } from '@preact/signals';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { findPreference, root } from '../../models/folder/folder-state.ts';
import {
  openedAgent,
  selectedAgent,
  selectedId,
  signIn,
  unchangedView,
  viewHydrating,
} from '../workspace/workspace-state.ts';
import {
  draftStatus,
  isUnsaved,
  type KeptView,
  keepAsRead,
  keptViews,
  openedView,
  placeKey,
  unreadEdits,
  type ViewPlace,
} from './kept-views.ts';
import { CONFLICT_TEXT, persistView, sendUnsaved } from './save-view.ts';
import { applyView } from './shown-view.ts';
import { loadedViewState } from './view-record.ts';

/** For the store, where the window could show what it last had. */
const PATIENCE_MS = 2_000;

const reading = openedAgent.state<Promise<void> | null>(() => null);

/** Does nothing once the window has the view, so it is also the way to try again. Never rejects. */
export async function readView(): Promise<void> {
  const agent = selectedAgent.value;
  if (!agent || openedView.value) return;
  const place = { cwd: root.value, agentId: agent.id };
  const kept = keptViews.value.get(placeKey(place));
  // The store has only something older, and in an outage it does not answer.
  if (kept && isUnsaved(kept)) show(kept);
  else reading.value ??= read(agent, place);
  await reading.value;
}

/** For whenever the host has answered, and before closing. Never rejects. */
export async function saveUnsaved(): Promise<void> {
  sendUnsaved();
  await Promise.all([...unreadEdits.value.values()].map(({ place }) => readForEdit(place)));
}

/** What was typed before a read that failed can be saved after the next, though another agent is opened by now. */
async function readForEdit(place: ViewPlace): Promise<void> {
  const isSameUser = signIn.ask();
  const isOpened = () => place.cwd === root.value && place.agentId === selectedId.value;
  if (isOpened()) return readView();
  const saved = await bridge.nativeAgent.getLocalView(place).catch(() => null);
  // It may have been opened meanwhile, and perhaps left again.
  if (!saved || !isSameUser() || isOpened() || !unreadEdits.value.has(placeKey(place))) return;
  keepAsRead(place, saved, saved.state ?? { draft: '', draftMode: 'new' });
  sendUnsaved();
}

async function read(agent: LocalAgentDefinition, place: ViewPlace): Promise<void> {
  const isOpen = openedAgent.ask();
  const kept = keptViews.value.get(placeKey(place));
  const stored = bridge.nativeAgent.getLocalView(place);
  const inTime = await (kept ? within(PATIENCE_MS, stored) : stored).catch(() => null);
  if (!isOpen()) return;
  const saved = inTime ?? (kept && { ...kept, state: kept.latest });
  batch(() => {
    reading.value = null;
    viewHydrating.value = false;
    if (saved) take(saved, agent, place);
    else draftStatus.value = 'Saved draft unavailable · your current draft is unchanged';
  });
  if (saved && !inTime) takeLate(stored, agent, place).catch(() => {});
}

/** A store that was only slow may have something newer, which yields to whatever the user has changed meanwhile. */
async function takeLate(stored: Promise<SavedView>, agent: LocalAgentDefinition, place: ViewPlace): Promise<void> {
  const [isOpen, isUnchanged] = [openedAgent.ask(), unchangedView.ask()];
  const saved = await stored;
  const view = openedView.value;
  if (!isOpen() || !isUnchanged() || !view || isUnsaved(view)) return;
  if (saved.revision >= view.revision) batch(() => take(saved, agent, place));
}

function take(saved: SavedView, agent: LocalAgentDefinition, place: ViewPlace): void {
  const loaded = loadedViewState(saved.state, agent, findPreference);
  const view = keepAsRead(place, saved, loaded);
  if (view.latest === loaded) {
    if (saved.state) applyView(saved.state);
    openedView.value = view;
    draftStatus.value = '';
  } else show(view);
}

/** Shows what was changed here, and sends it. */
function show(view: KeptView): void {
  batch(() => {
    viewHydrating.value = false;
    applyView(view.latest);
    openedView.value = view;
    draftStatus.value = view.inConflict.value ? CONFLICT_TEXT : '';
  });
  persistView();
}
