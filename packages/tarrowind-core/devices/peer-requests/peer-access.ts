import { basename } from 'node:path';
import type { FolderIdentity } from '../../engine/identity/folder-identity.ts';
import type { DeviceSession, DeviceSessions } from '../device-service/device-session.ts';
import { approvedPeer } from '../device-service/peers.ts';
import { type RemoteProject, readRemoteProjects } from '../device-service/remote-projects.ts';
import type { DeviceIdentity } from '../sealed/identity.ts';
import { remoteRefusal } from './remote-refusal.ts';

const AUTHORIZATION_CHANGED = 'Project authorization changed.';

/** What one sender may reach. The link, the privacy and the trust can all change while an action waits, so it is asked often. */
export class PeerAccess {
  readonly session: DeviceSession;
  readonly sender: DeviceIdentity;
  readonly #sessions: DeviceSessions;

  constructor(sessions: DeviceSessions, session: DeviceSession, sender: DeviceIdentity) {
    this.#sessions = sessions;
    this.session = session;
    this.sender = sender;
  }

  async checkSender(): Promise<void> {
    await approvedPeer(this.session, this.sender.deviceId, this.sender);
  }

  /** Of the remote projects with this id, or of all: those that can be reached now, and whether one is private. */
  async accessibleProjects(id: string | undefined): Promise<{ projects: RemoteProject[]; anyPrivate: boolean }> {
    const addressed = (await readRemoteProjects(this.session)).filter((project) => project.id === (id ?? project.id));
    const states = await Promise.all(addressed.map((project) => this.#stateOf(project).catch(() => 'changed')));
    return { projects: addressed.filter((_, at) => states[at] === 'open'), anyPrivate: states.includes('private') };
  }

  async check(project: RemoteProject): Promise<void> {
    if ((await this.#stateOf(project)) !== 'open') throw remoteRefusal(AUTHORIZATION_CHANGED);
  }

  /** The sender, the project, and that its remote access is still the one that the request began under. */
  async recheck(project: RemoteProject): Promise<void> {
    await this.checkSender();
    await this.check(project);
    const stored = await readRemoteProjects(this.session);
    if (!stored.some(({ id, revision }) => id === project.id && revision === project.revision))
      throw remoteRefusal('Project access changed.');
  }

  /** A folder without remote access, as a peer sees it that has a workflow role there. */
  async roleProject(root: string): Promise<RemoteProject> {
    const { cwd, identity } = await this.#sessions.project(root);
    const { projectId, loginAccountId, context } = identity;
    const folder = basename(cwd);
    return {
      id: projectId,
      revision: 'workflow-role',
      cwd,
      projectId,
      loginAccountId,
      name: context.projectName || folder,
      folder,
    };
  }

  async #stateOf(project: RemoteProject): Promise<'open' | 'private' | 'changed'> {
    const { cwd, identity } = await this.#sessions.project(project.cwd);
    if (cwd !== project.cwd || !this.#isOf(identity, project)) return 'changed';
    return identity.captureMode === 'private' ? 'private' : 'open';
  }

  #isOf({ accountId, subject, projectId, loginAccountId }: FolderIdentity, project: RemoteProject): boolean {
    const own = this.session.identity;
    return (
      accountId === own.accountId &&
      subject === own.subject &&
      projectId === project.projectId &&
      loginAccountId === project.loginAccountId
    );
  }
}
