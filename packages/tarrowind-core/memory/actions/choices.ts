/** What the user decides about the sync. Each is stored here and takes effect in the next pass. */
import type { SyncKind } from '@tarrowind/shared/app-records/memory-sync.ts';
import type { PreviewHost } from '@tarrowind/shared/memory-agents.ts';
import { type SyncWorkspace, updateMemorySyncState } from '../store/state-file.ts';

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

/** Lets the source's text replace the one that was edited on the service, or what the user archived come back. */
export function storeResume(workspace: SyncWorkspace, kind: SyncKind | undefined, key: string): Promise<void> {
  return updateMemorySyncState(workspace, (state) => {
    const { resume, docs } = state;
    const record = docs[kind ?? 'memory'][key];
    state.archivedNotes = state.archivedNotes.filter(({ document_id }) => document_id !== record?.document_id);
    // By now the user may have restored the note on the service, and edited it there.
    if (kind !== 'plan' && record?.archived_by_user) delete record.archived_by_user;
    else if (!resume.includes(key)) resume.push(key);
    delete record?.conflict;
  });
}

/** Null hands the decision back to the check whether Git tracks the file. */
export function storeAgentsMdConsent(workspace: SyncWorkspace, consent: boolean | null): Promise<void> {
  return updateMemorySyncState(workspace, (state) => {
    state.delivery = { agentsMd: consent, prompt: 'answered' };
  });
}
