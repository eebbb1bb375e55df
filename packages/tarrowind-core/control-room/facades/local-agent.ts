/*
 * Passes the shell's requests on to the local agent and the paired devices, either of which may be
 * absent, and finds the identity that belongs to a folder. An absent agent counts as idle in the
 * activity and as unavailable in the readiness; requests that need it throw instead. Signing out
 * raises a session counter here and tells both services, if present, to drop their sessions.
 */
import type { AgentReadiness, AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import type { AccountProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { CliProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { CliLoginPlan } from '../../agent/cli/locator/locator.ts';
import type { AgentActivity } from '../../agent/service/run/live-runs.ts';
import type { LocalAgentServices } from '../../agent/service/services.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import type { SocketHandlers } from '../../engine/control-socket/server.ts';
import type { FolderIdentity } from '../../engine/identity/folder-identity.ts';
import type { EngineServices } from '../lifecycle.ts';
import type { ProjectsFacade } from './projects/catalog.ts';
import { resolveWorkspaceDirectory } from './projects/folders.ts';

/** With the preview off, nobody asks. */
const identities = () => import('../../engine/identity/native-identity.ts');

/** The local agent and the paired devices as the shell reaches them, and the identities that both work under. */
export class LocalAgentFacade {
  readonly #tokens: TokenKeeper;
  readonly #services: EngineServices;
  readonly #projects: ProjectsFacade;
  readonly #ended: AbortSignal;
  /**
   * Goes up by one at a sign-out and never down, so a number noted earlier cannot come back.
   */
  #nativeSessionGeneration = 0;

  constructor(tokens: TokenKeeper, services: EngineServices, projects: ProjectsFacade, ended: AbortSignal) {
    this.#tokens = tokens;
    this.#services = services;
    this.#projects = projects;
    this.#ended = ended;
  }

  /** The user signed out: no identity made so far holds any longer, even if the same user signs in again. */
  endSession(): void {
    this.#nativeSessionGeneration += 1;
    this.#services.agent?.invalidateLocalSession();
    this.#services.devices.paired?.invalidateSession();
  }

  async nativeIdentity(folder: string): Promise<FolderIdentity> {
    const { registry } = this.#services.workspaces;
    const sources = {
      tokens: this.#tokens,
      resolveWorkspace: (path: string) => registry.resolveWorkspace(path),
      // Passed as a function, not a number: an identity made at 0 can still find out that the
      // count has since become 1.
      sessionGeneration: () => this.#nativeSessionGeneration,
      agent: this.#services.agent,
      ended: this.#ended,
    };
    return (await identities()).nativeIdentity(sources, folder);
  }

  async nativeAgentProjectCatalog(): Promise<AccountProjectCatalog> {
    const { nativeAccount, assertSameLogin } = await identities();
    // The login is read before the list and compared after it, because the user may switch
    // accounts while the list loads. Otherwise the projects of one login could be returned with
    // the default account of another.
    const login = await nativeAccount(this.#tokens);
    const catalog = await this.#projects.listAccountProjectCatalog();
    await assertSameLogin(this.#tokens, login);
    return { ...catalog, defaultAccountId: login.account_id };
  }

  async nativeAgentWorkspace(path: string): Promise<AgentWorkspace> {
    // Resolved first, so that the identity and the returned root speak of the same folder.
    const root = await resolveWorkspaceDirectory(path);
    const { projectId, context } = await this.nativeIdentity(root);
    return { root, project_id: projectId, project_name: context.projectName, root_exists: true };
  }

  nativeAgentActivity(): AgentActivity {
    // Zeros stand in for an absent agent, so the caller needs no case of its own for it.
    return this.#services.agent?.activitySummary() ?? { running: 0, waiting: 0 };
  }

  async nativeAgentReadiness(folder: string): Promise<AgentReadiness> {
    const { agent } = this.#services;
    return agent
      ? agent.readiness(folder)
      : { state: 'unavailable', message: 'Enable Vextal Agent preview and restart Tarrowind first.' };
  }

  /**
   * Being async, it turns what `#agent` or `call` throws into a rejection, so the caller has one
   * way of failing to handle.
   */
  async nativeAgentRequest(name: string, body: unknown): Promise<unknown> {
    return call(this.#agent().requests, name, body);
  }

  async captureNativeAgentIntent(folder: string): Promise<string> {
    return this.#agent().createLocalIntent(folder);
  }

  async nativeCliLoginPlan(folder: string, provider: CliProvider, intentId: string): Promise<CliLoginPlan> {
    return this.#agent('Vextal Agent is unavailable.').prepareCliLogin(folder, provider, intentId);
  }

  async nativeDeviceRequest(name: string, body: unknown): Promise<unknown> {
    // Looked up at the time of the request, since the devices may be absent.
    const paired = this.#services.devices.paired;
    if (!paired) throw new Failure(UNEXPLAINED, 'Encrypted devices are unavailable');
    return call(paired.methods, name, body);
  }

  /**
   * The one gate for methods that cannot do without the agent. The caller may give the message for
   * its absence.
   */
  #agent(otherwise = 'Native Agent is unavailable'): LocalAgentServices {
    if (!this.#services.agent) throw new Failure(UNEXPLAINED, otherwise);
    return this.#services.agent;
  }
}

function call(table: SocketHandlers, name: string, body: unknown): unknown {
  // The name arrives as plain text. Without the own-property check, a name such as `toString`
  // would find an inherited function and run it.
  const handler = Object.hasOwn(table, name) ? table[name] : undefined;
  if (!handler) throw new Failure(UNEXPLAINED, `Unknown request ${name}`);
  return handler(body);
}
