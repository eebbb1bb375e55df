/** What each control of the screen does. */
import type { ItemPick, MemorySyncSuggestion, SuggestionAction } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { askToConfirm } from '../../windows/look/overlays/ask-to-confirm.tsx';
import { bridge } from '../frame/bridge.ts';
import type { NoteAction } from './models/notes.ts';
import { SYNC_FAILED } from './models/sync.ts';
import { runFerylAction } from './run-action.ts';
import { ferylStore } from './sync-state.ts';

/**
 * The longest slice of item keys that setItemPicks puts in one request. A list of 101 keys
 * therefore goes out as 100 and then 1.
 */
const MOST_KEYS_A_REQUEST = 100;

const { busy, localRunning, actionError, previews, previewHost, previewError, view } = ferylStore;

export const ferylHandlers = {
  retry: () => runFerylAction(() => bridge.feryl.refresh()),

  // localRunning covers the whole action, including the second read of the view after an empty
  // answer.
  async syncNow() {
    localRunning.value = true;
    await runFerylAction(async () => {
      const report = await bridge.feryl.syncNow();
      // A pass that came to nothing answers null instead of throwing. The reason is then read from
      // the view, and SYNC_FAILED stands in when the view has none.
      if (!report) actionError.show((await bridge.feryl.view()).failure, { fallback: SYNC_FAILED });
      return report;
    });
    localRunning.value = false;
  },

  async preview(host: PreviewHost) {
    // Must be set before the load, because loadOpenPreview takes its host from here and returns at
    // once on null.
    previewHost.value = host;
    busy.value = true;
    await loadOpenPreview();
    busy.value = false;
  },

  closePreview() {
    // The loaded preview stays in previews, so opening the same host again shows it while a new
    // one loads.
    previewHost.value = null;
    previewError.clear();
  },

  setHostIncluded(host: PreviewHost, included: boolean, includeGlobal: boolean | undefined) {
    // includeGlobal is left out when undefined, while false is still sent as a real choice.
    const request = { host, included, ...(includeGlobal !== undefined && { includeGlobal }) };
    return runFerylAction(() => bridge.feryl.setHostIncluded(request), loadOpenPreview);
  },

  setItemPick: (itemKey: string, pick: ItemPick) =>
    runFerylAction(() => bridge.feryl.setItemPick({ itemKey, pick }), loadOpenPreview),

  /** All sources of a note together, so that one pass follows. */
  setItemPicks: (itemKeys: string[], pick: ItemPick) =>
    runFerylAction(async () => {
      // The end is tested after the request, so an empty list still makes one call and yields a
      // report. Requests go one after another, and only the last report is returned. If one fails,
      // the later slices are not sent, but the earlier ones have been.
      for (let from = 0; ; from += MOST_KEYS_A_REQUEST) {
        const to = from + MOST_KEYS_A_REQUEST;
        const report = await bridge.feryl.setItemPick({ itemKeys: itemKeys.slice(from, to), pick });
        if (to >= itemKeys.length) return report;
      }
    }),

  importCursor: () => runFerylAction(() => bridge.feryl.importCursorExport()),

  answerSuggestion: (suggestion: MemorySyncSuggestion, action: SuggestionAction) =>
    runFerylAction(async () => (await bridge.feryl.resolveSuggestion({ action, suggestion })).report),

  async changeNote(key: string, { label, reason, deleteDocument, confirm }: NoteAction) {
    // Declining returns before the action starts, so nothing is sent.
    if (confirm && !(await askToConfirm({ ...confirm, confirmLabel: label, dangerous: true }))) return;
    await runFerylAction(async () => {
      // An action without a reason is the way back: it resumes the note instead of forgetting it.
      if (!reason) return bridge.feryl.resume({ key });
      const result = await bridge.feryl.forget({
        kind: 'memory',
        key,
        reason,
        ...(deleteDocument && { deleteDocument }),
      });
      return result.report;
    });
  },

  // The answer is no sync report, so null is handed on in its place.
  removeSuppression: (id: string) => runFerylAction(() => bridge.feryl.removeSuppression(id).then(() => null)),

  setKinds: (kinds: { plans: boolean } | { skills: boolean }) => runFerylAction(() => bridge.feryl.setKinds(kinds)),

  setAgentsMd: (enabled: boolean) => runFerylAction(() => bridge.feryl.setAgentsMdDelivery(enabled)),

  /** Changes nothing, so it need not wait for an action that is under way. */
  openSkillsWeb: () => bridge.feryl.openWeb('skills').catch(actionError.show),
};

/** After a failure the earlier preview stays. */
async function loadOpenPreview(): Promise<void> {
  const host = previewHost.value;
  if (!host) return;
  previewError.clear();
  const shownRoot = view.value?.ferylRoot;
  try {
    // If the checkout changed meanwhile, this answer is dropped and the load starts over with
    // whichever host is open by then, or ends if none is.
    const preview = await bridge.feryl.previewHost(host);
    // It waits for passes, and by now another checkout may show.
    if (view.value?.ferylRoot !== shownRoot) return loadOpenPreview();
    // The record is copied, so the previews of other hosts are kept.
    previews.value = { ...previews.value, [host]: preview };
  } catch (failure) {
    previewError.show(failure);
  }
}
