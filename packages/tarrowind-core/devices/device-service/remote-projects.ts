/** The folders whose agents the user's paired devices may drive. */
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import type { RemoteAccess } from '../requests/table.ts';
import { type DeviceSession, notCompleted } from './device-session.ts';
import { withoutGone } from './remembered-roots.ts';

/** Both the store key, and the section in which the list changes and peers' requests are answered. */
export const REMOTE_PROJECTS = 'remote-projects';
const MAX_PROJECTS = 32;

export interface RemoteProject {
  id: string;
  /** New at every write, so that what was reviewed under an earlier one no longer counts. */
  revision: string;
  cwd: string;
  projectId: string;
  loginAccountId: string;
  name: string;
  /** The folder's base name. */
  folder: string;
}

export async function readRemoteProjects({ store }: DeviceSession): Promise<RemoteProject[]> {
  return (await store.read<RemoteProject[]>(REMOTE_PROJECTS)) ?? [];
}

export async function remoteAccess(session: DeviceSession): Promise<RemoteAccess> {
  const { projectId, loginAccountId } = session.identity;
  const projects = await readRemoteProjects(session);
  return accessOf(
    projects.find(
      (project) =>
        project.cwd === session.cwd && project.projectId === projectId && project.loginAccountId === loginAccountId,
    ),
  );
}

export function setRemoteAccess(session: DeviceSession, enabled: boolean): Promise<RemoteAccess> {
  const { cwd, store } = session;
  const { projectId, loginAccountId, context } = session.identity;
  return store.exclusive(REMOTE_PROJECTS, async () => {
    const all = await readRemoteProjects(session);
    const others = all.filter((project) => project.cwd !== cwd);
    if (!enabled) {
      await store.write(REMOTE_PROJECTS, others);
      return accessOf(undefined);
    }
    const kept = others.length < MAX_PROJECTS ? others : await withoutGone(others, (project) => project.cwd);
    notCompleted.need(kept.length < MAX_PROJECTS);
    const id = all.find((project) => project.cwd === cwd)?.id ?? randomUUID();
    const folder = basename(cwd);
    const project = {
      id,
      revision: randomUUID(),
      cwd,
      projectId,
      loginAccountId,
      name: context.projectName || folder,
      folder,
    };
    await store.write(REMOTE_PROJECTS, [...kept, project]);
    return accessOf(project);
  });
}

function accessOf(found: RemoteProject | undefined): RemoteAccess {
  if (!found) return { enabled: false, project: null };
  const { cwd, loginAccountId, ...project } = found;
  return { enabled: true, project };
}
