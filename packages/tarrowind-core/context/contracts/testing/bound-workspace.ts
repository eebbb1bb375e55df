/*
 * Gives tests a workspace that `readWorkspaceContract` accepts once it has a contract, because the
 * binding file and the returned record hold the same ids. Each call makes another folder for the
 * same project, so two calls give two roots of one group.
 */
import type { WorkspaceRecord } from '@tarrowind/shared/app-records/workspaces.ts';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';

/** A new folder with the given files, bound to the first demo project, and its resolved record. */
export function boundWorkspace(files: FolderContents): WorkspaceRecord {
  const root = temporaryFolder();
  const ids = { account_id: demo.accountId, project_id: demo.projects[0].id };
  // The given files come last, so a test can replace the binding.
  writeFiles(root, { '.vextal/config.json': JSON.stringify(ids), ...files });
  return {
    ...ids,
    root,
    host: 'tarrowind',
    explicitly_bound: true,
    binding_root: root,
    project_name: null,
    reason: 'config',
    hazard: 'none',
    last_seen_at: new Date().toISOString(),
    last_resolved_at: null,
  };
}
