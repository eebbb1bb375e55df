/** Brings the opened agent's stored view into the window, without losing what was typed here. */
import { batch } from '@preact/signals';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { findPreference, root } from '../../models/folder/folder-state.ts';
import { openedAgent, selectedAgent, viewHydrating } from '../workspace/workspace-state.ts';
import { draftStatus, isUnsaved, keepAsRead, keptViews, openedView, unreadEdits, unreadKey } from './kept-views.ts';
import { CONFLICT_TEXT, persistView } from './save-view.ts';
import { applyView } from './shown-view.ts';
import { loadedViewState, mergeUnread } from './view-record.ts';

const reading = openedAgent.state<Promise<void> | null>(() => null);

/** Does nothing once the view has been read, so it is also the way to try again. Never rejects. */
export async function readView(): Promise<void> {
  const agent = selectedAgent.value;
  if (!agent || openedView.value) return;
  reading.value ??= read(agent);
  await reading.value;
}

async function read(agent: LocalAgentDefinition): Promise<void> {
  const isOpen = openedAgent.ask();
  const saved = await bridge.nativeAgent.getLocalView({ cwd: root.value, agentId: agent.id }).catch(() => null);
  if (!isOpen()) return;
  batch(() => {
    reading.value = null;
    viewHydrating.value = false;
    if (saved) take(saved, agent);
    else draftStatus.value = 'Saved draft unavailable · your current draft is unchanged';
  });
}

function take(saved: SavedView, agent: LocalAgentDefinition): void {
  const kept = keptViews.value.get(saved.scopeKey);
  // A write of this window may have overtaken the read.
  const isAhead = kept && (isUnsaved(kept) || kept.revision > saved.revision);
  const view = isAhead ? kept : keepAsRead(saved, loadedViewState(saved.state, agent, findPreference));

  const edit = unreadEdits.value.get(unreadKey());
  unreadEdits.value.delete(unreadKey());
  if (edit) {
    const merged = mergeUnread(edit, view.latest);
    applyView(merged.view);
    if (merged.clashes) view.inConflict.value = true;
  } else if (isAhead) applyView(view.latest);
  else if (saved.state) applyView(saved.state);

  openedView.value = view;
  draftStatus.value = view.inConflict.value ? CONFLICT_TEXT : '';
  if (edit || isAhead) persistView();
}
