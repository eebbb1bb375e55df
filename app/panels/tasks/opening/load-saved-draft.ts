/*
 * Replaces the text in the window with the stored draft once the user agrees, then restores the
 * task selected with it. Each wait is followed by a check that the agent, or the view, is still
 * the one it began with. A read that fails changes nothing but the status line.
 */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { askToConfirm } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import { findPreference, ready, root } from '../../models/folder/folder-state.ts';
import { draftStatus, keepAsRead, openedView } from '../drafts/kept-views.ts';
import { dropDelayedSave } from '../drafts/save-view.ts';
import { applyView } from '../drafts/shown-view.ts';
import { loadedViewState } from '../drafts/view-record.ts';
import { focusOn } from '../workspace/task-screen.ts';
import { openedAgent, selectedAgent, unchangedView } from '../workspace/workspace-state.ts';
import { restoreSelectedTask } from './open-agent.ts';

/** Ends a conflict in favour of the stored draft. */
export async function loadSavedDraft(): Promise<void> {
  const [agent, isOpen] = [selectedAgent.value, openedAgent.ask()];
  if (!ready.value || !agent) return;
  const confirmed = await askToConfirm({
    title: 'Replace this window’s unsaved draft with the latest saved draft?',
    detail: 'Copy any text you want to keep before continuing.',
    confirmLabel: 'Load saved draft',
  });
  if (!confirmed || !isOpen()) return;

  // Taken after the question, so that it covers the read alone: a change made while the draft is
  // on its way wins over it.
  const isUnchanged = unchangedView.next();
  const place = { cwd: root.value, agentId: agent.id };
  const saved = await bridge.nativeAgent.getLocalView(place).catch(() => null);
  if (!isUnchanged()) return;
  if (!saved || saved.scopeKey !== openedView.value?.scopeKey) {
    draftStatus.value = 'Saved draft unavailable · your text is unchanged';
    return;
  }
  const loaded = loadedViewState(saved.state, agent, findPreference);
  // A save still waiting would write the text that is being replaced.
  dropDelayedSave();
  batch(() => {
    applyView(saved.state ?? loaded);
    openedView.value = keepAsRead(place, saved, loaded);
    draftStatus.value = 'Saved draft loaded';
  });
  focusOn('composer');
  await restoreSelectedTask();
}
