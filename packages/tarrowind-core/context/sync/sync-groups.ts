import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { readAccountConfig } from '../../engine/account/account-config.ts';
import type { SyncGroup } from '../workspaces/registry.ts';

/** What the sync needs of the workspace registry. */
export interface SyncedWorkspaces {
  list(): WorkspaceRecord[];
  syncGroups(): SyncGroup[];
}

/** The accounts and projects that the user works in, and the signed-in account even without a workspace. */
export async function syncGroups(workspaces: SyncedWorkspaces): Promise<SyncGroup[]> {
  const config = await readAccountConfig();
  const groups = workspaces.syncGroups();
  if (!config || accountsOf(groups).includes(config.account_id)) return groups;
  return [...groups, { account_id: config.account_id, project_id: config.project_id }];
}

/** Each once, in the order first seen. */
export function accountsOf(groups: SyncGroup[]): string[] {
  return [...new Set(groups.map((group) => group.account_id))];
}

export function groupKey({ account_id, project_id }: SyncGroup): string {
  return `${account_id}:${project_id ?? ''}`;
}
