/** What the user decides about the sync. Each is stored here and takes effect in the next pass. */
import type { ItemPick, PreviewHost, SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';

export async function storeItemPicks(workspace: SyncWorkspace, itemKeys: string[], pick: ItemPick): Promise<void> {
  const usable = itemKeys.length >= 1 && itemKeys.length <= 100 && itemKeys.every((key) => key && key.length <= 512);
  if (!usable) throw new Failure(UNEXPLAINED, 'Invalid item key.');
  await updateMemorySyncState(workspace, ({ items }) => {
    for (const key of itemKeys) {
      if (pick) items[key] = pick;
      else delete items[key];
    }
  });
}

export function storeHostInclusion(
  workspace: SyncWorkspace,
  host: PreviewHost,
  included: boolean,
  includeGlobal?: boolean,
): Promise<void> {
  return updateMemorySyncState(workspace, ({ hosts }) => {
    hosts[host] = { ...hosts[host], included, ...(includeGlobal !== undefined && { includeGlobal }) };
  });
}

export function storeSyncedKinds(
  workspace: SyncWorkspace,
  kinds: { plans?: boolean; skills?: boolean },
): Promise<void> {
  return updateMemorySyncState(workspace, (state) => {
    state.plansEnabled = kinds.plans ?? state.plansEnabled;
    state.skillsEnabled = kinds.skills ?? state.skillsEnabled;
  });
}

/** Lets the source's text replace the one that was edited on the service. */
export function storeResume(workspace: SyncWorkspace, kind: SyncKind | undefined, key: string): Promise<void> {
  return updateMemorySyncState(workspace, ({ resume, docs }) => {
    if (!resume.includes(key)) resume.push(key);
    delete docs[kind ?? 'memory'][key]?.conflict;
  });
}

/** Null hands the decision back to the check whether Git tracks the file. */
export function storeAgentsMdConsent(workspace: SyncWorkspace, consent: boolean | null): Promise<void> {
  return updateMemorySyncState(workspace, (state) => {
    state.delivery = { agentsMd: consent, prompt: 'answered' };
  });
}
