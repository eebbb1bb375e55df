/** What this window knows of the stored views, and which of its changes the store has not confirmed. */
import { type Signal, signal } from '@preact/signals';
import type { LocalViewState, SavedView } from '@tarrowind/shared/agent/views/drafts.ts';
import { root } from '../../models/folder/folder-state.ts';
import { openedAgent, selectedId, signIn } from '../workspace/workspace-state.ts';
import { stateSignature } from './view-record.ts';

/** The view of one agent in one folder, for one user. It outlives a change of folder. */
export interface KeptView {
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

/** By scope key. */
export const keptViews = signIn.state(() => new Map<string, KeptView>());

/** By `unreadKey`: changes that cannot be sent yet, because the stored view has not been read. */
export const unreadEdits = signIn.state(() => new Map<string, LocalViewState>());

/** The opened agent's; null until its stored view has been read. */
export const openedView = openedAgent.state<KeptView | null>(() => null);

/** The signature of the opened agent's view before anything was changed or read. */
export const blankSignature = openedAgent.state(() => '');

/** The line under the composer. */
export const draftStatus = openedAgent.state(() => '');

export function unreadKey(): string {
  return `${selectedId.value} ${root.value}`;
}

/** Takes what was read for the truth, in place of all that was kept of that view. */
export function keepAsRead({ scopeKey, revision }: SavedView, loaded: LocalViewState): KeptView {
  const acknowledged = stateSignature(loaded);
  const view = { scopeKey, revision, acknowledged, latest: loaded, writes: [], inConflict: signal(false) };
  keptViews.value.set(scopeKey, view);
  return view;
}

export function isUnsaved(view: KeptView): boolean {
  return view.writes.length > 0 || view.inConflict.value || stateSignature(view.latest) !== view.acknowledged;
}

export function isAllSaved(): boolean {
  return unreadEdits.value.size === 0 && ![...keptViews.value.values()].some(isUnsaved);
}
