/** What this window knows of the stored views, and which of its changes the store has not confirmed. */
import { type Signal, signal } from '@preact/signals';
import type { LocalViewState, SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { openedAgent, signIn } from '../workspace/workspace-state.ts';
import { mergeUnread, stateSignature } from './view-record.ts';

/** Whose view it is: an agent may work in several folders. */
export interface ViewPlace {
  readonly cwd: string;
  readonly agentId: string;
}

/** The view of one agent in one folder, for one user. It outlives a change of folder. */
export interface KeptView {
  readonly place: ViewPlace;
  readonly scopeKey: string;
  /** The revision that the store is taken to hold. */
  revision: number;
  /** The signature of what the store holds. */
  acknowledged: string;
  latest: LocalViewState;
  /** The signatures of the writes that are queued or under way, oldest first. */
  readonly writes: string[];
  /** A newer draft is stored. Nothing is written until the user has loaded it. */
  readonly inConflict: Signal<boolean>;
}

/** By `placeKey`. */
export const keptViews = signIn.state(() => new Map<string, KeptView>());

/** By `placeKey`: changes that cannot be sent yet, because the stored view has not been read. */
export const unreadEdits = signIn.state(() => new Map<string, { place: ViewPlace; state: LocalViewState }>());

/** The opened agent's; null until its stored view has been read. */
export const openedView = openedAgent.state<KeptView | null>(() => null);

/** The signature of the opened agent's view before anything was changed or read. */
export const blankSignature = openedAgent.state(() => '');

/** The line under the composer. */
export const draftStatus = openedAgent.state(() => '');

export function placeKey({ cwd, agentId }: ViewPlace): string {
  return `${agentId} ${cwd}`;
}

/** Takes what was read for the truth, in place of all that was kept of that view but the changes before the read. */
export function keepAsRead(place: ViewPlace, { scopeKey, revision }: SavedView, loaded: LocalViewState): KeptView {
  const key = placeKey(place);
  const edit = unreadEdits.value.get(key);
  unreadEdits.value.delete(key);
  const { view: latest, clashes } = edit ? mergeUnread(edit.state, loaded) : { view: loaded, clashes: false };
  const acknowledged = stateSignature(loaded);
  const view = { place, scopeKey, revision, acknowledged, latest, writes: [], inConflict: signal(clashes) };
  keptViews.value.set(key, view);
  return view;
}

export function isUnsaved(view: KeptView): boolean {
  return view.writes.length > 0 || view.inConflict.value || stateSignature(view.latest) !== view.acknowledged;
}

export function isAllSaved(): boolean {
  return unreadEdits.value.size === 0 && ![...keptViews.value.values()].some(isUnsaved);
}
