/** What a peer asks before it has chosen anything: which projects it can reach, and how its workflow roles are doing. */
import { WorkflowStatus } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import type { RemoteProject } from '../device-service/remote-projects.ts';
import type { WorkflowRoles } from '../device-service/workflow-roles.ts';
import type { PeerAccess } from './peer-access.ts';
import { mergeWorkflowStatuses } from './workflow-statuses.ts';

export interface OverviewSources {
  roles: WorkflowRoles | undefined;
  roots(): Promise<readonly string[]>;
}

/** The projects with remote access, and then those where the sender only has a workflow role. */
export async function projectCatalogue(sources: OverviewSources, access: PeerAccess) {
  const { anyPrivate } = await access.accessibleProjects(undefined);
  const withRoles = await foldersWithRoles(sources, access, () => true);
  await access.checkSender();
  const all = [...(await access.accessibleProjects(undefined)).projects, ...withRoles.map(({ project }) => project)];
  const projects = all
    .filter((project) => all.find(({ projectId }) => projectId === project.projectId) === project)
    .map(({ cwd, loginAccountId, ...project }) => project);
  return { projects, ...(anyPrivate && { privateMode: true }) };
}

/** Undefined when the sender may see none. `named` is a remote project's id, or the project's own where it has only a role. */
export async function workflowStatus(
  sources: OverviewSources,
  access: PeerAccess,
  named: string | undefined,
): Promise<WorkflowStatus | undefined> {
  if (!sources.roles) return undefined;
  const [project] = named ? (await access.accessibleProjects(named)).projects : [];
  const own = project ? [WorkflowStatus.parse(await sources.roles.status(project.cwd))] : [];
  const wanted = project?.projectId ?? named;
  const others = await foldersWithRoles(
    sources,
    access,
    ({ projectId, cwd }) => projectId === (wanted ?? projectId) && cwd !== project?.cwd,
  );
  await (project ? access.recheck(project) : access.checkSender());

  const statuses = [...own, ...others.map(({ status }) => status)];
  if (statuses.length === 0) return undefined;
  // Controls need remote access: a role alone only lets its peer watch.
  return {
    ...mergeWorkflowStatuses(statuses),
    ...(project && { roleControls: true, roleSetup: true, humanChat: true }),
  };
}

/** Read twice, since the first folder's role may be gone by the time that the last one has answered. */
async function foldersWithRoles(
  { roles, roots }: OverviewSources,
  access: PeerAccess,
  isWanted: (project: RemoteProject) => boolean,
) {
  if (!roles) return [];
  const readAll = async (projects: RemoteProject[]) => {
    const found = [];
    for (const project of projects) {
      const read = between(() => access.check(project))(async () =>
        WorkflowStatus.parse(await roles.pairedStatus(project.cwd, access.sender)),
      );
      const status = await read.catch(() => undefined);
      if (status) found.push({ project, status });
    }
    return found;
  };
  const projects = [];
  for (const root of await roots()) {
    const project = await access.roleProject(root).catch(() => undefined);
    if (project && isWanted(project)) projects.push(project);
  }
  return readAll((await readAll(projects)).map(({ project }) => project));
}
