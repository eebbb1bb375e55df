import { stat } from 'node:fs/promises';
import type { WorkspaceResolution } from '@tarrowind/shared/app-records/workspaces.ts';
import { findWorkspaceBinding, workspaceBindingPath } from '@tarrowind/shared/workspace/binding.ts';
import { openApiContext } from '../../engine/account/api-context.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import {
  accountMismatchAllowed,
  accountMismatchPolicy,
  askForFolderProject,
  type QuestionOutcome,
} from './project-resolution.ts';
import { findLocalBinding, type LocalBinding } from './topology.ts';

/** All that the disk and the service said about a root at one time. */
export interface WorkspaceLookup {
  root: string;
  /** On the clock of `performance.now`, to tell whether a link or unlink has overtaken it. */
  startedAt: number;
  binding: LocalBinding | undefined;
  bindingTime: number | null;
  resolution: WorkspaceResolution;
  outcome: QuestionOutcome;
  api: ApiClient;
}

/** Null when nobody is signed in. */
export async function lookUpWorkspace(root: string): Promise<WorkspaceLookup | null> {
  const startedAt = performance.now();
  const [context, binding] = await Promise.all([openApiContext({ cwd: root }), findLocalBinding(root)]);
  if (!context) return null;
  const bindingTime = binding ? await modifiedAt(binding.root) : null;
  const { api, config } = context;
  const { resolution: project, outcome } = await askForFolderProject(api, root, config.project_id);
  const hazard = accountMismatchPolicy(project, accountMismatchAllowed());
  const resolution = { ...project, hazard, resolved_at: new Date().toISOString(), cached: false };
  return { root, startedAt, binding, bindingTime, resolution, outcome, api };
}

/** When the binding file that applies to a root was last written; null without one. */
export async function bindingMtime(root: string): Promise<number | null> {
  const found = await findWorkspaceBinding(root);
  return found ? modifiedAt(found.workspaceRoot) : null;
}

async function modifiedAt(bindingRoot: string): Promise<number | null> {
  const status = await stat(workspaceBindingPath(bindingRoot)).catch(() => undefined);
  return status?.mtimeMs ?? null;
}
