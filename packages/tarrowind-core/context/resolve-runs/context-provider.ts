import { fieldsOf, textsOf } from '@tarrowind/shared/json.ts';
import { findWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { assertCheckoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import { apiBaseUrl, readAccountConfig } from '../../engine/account/account-config.ts';
import { sessionModeOf } from '../../engine/account/session-mode.ts';
import type { TokenKeeper } from '../../engine/account/token-keeper.ts';
import { ApiClient } from '../../engine/api/client.ts';
import { collectGitRemotes } from '../workspaces/git-origin.ts';
import { ExpiringCache } from './expiring-cache.ts';
import { InactiveWorkspaceError, ProjectResolutionUnavailableError } from './failures.ts';
import { textOf } from './requests/fields.ts';
import type { ContextOwner, ResolveStartRequest } from './requests/start-request.ts';
import { normaliseWorkspaceSignals, type WorkspaceSignals } from './requests/workspace-signals.ts';

const SHORT_AGE_MS = 30_000;
const LONG_AGE_MS = 5 * 60_000;

export interface ServiceAccess extends ContextOwner {
  api: ApiClient;
}

export interface ResolveContext extends ServiceAccess {
  workspaceSignals: WorkspaceSignals;
  /** Asks the service for the folder's project. Offered when neither the request nor a binding speaks of one. */
  resolveLegacyContext?: () => Promise<ServiceAccess>;
}

export type ContextRequest = Pick<ResolveStartRequest, 'cwd' | 'project_id' | 'workspace_signals'>;

/** Says for whom a folder's context is fetched, and through which client. Fails when signed out, or on a silent drive. */
export type ResolveContextProvider = (request: ContextRequest) => Promise<ResolveContext>;

/** A hook waits for the provider on every prompt, so it remembers what it read from the disk and the service. */
export function createResolveContextProvider(
  tokens: Pick<TokenKeeper, 'accountStatus' | 'getToken'>,
): ResolveContextProvider {
  const configurations = new ExpiringCache<ReturnType<typeof readAccountConfig>>(SHORT_AGE_MS);
  const bindings = new ExpiringCache<ReturnType<typeof findWorkspaceBinding>>(SHORT_AGE_MS);
  const localRemotes = new ExpiringCache<Promise<string[]>>(LONG_AGE_MS);
  const projectMatches = new ExpiringCache<ReturnType<ApiClient['resolveProject']>>(LONG_AGE_MS);
  const clients = new ExpiringCache<ApiClient>(Number.POSITIVE_INFINITY);
  const getAccessToken = async (rejected?: string) => (await tokens.getToken(rejected)).access_token;

  /** That a folder's drive does not answer is not remembered: the first prompt after it is back must not fail for it. */
  function readOnce<Found>(
    known: ExpiringCache<Promise<Found>>,
    cwd: string,
    read: (folder: string) => Promise<Found>,
  ): Promise<Found> {
    return known.get(cwd, async () => {
      try {
        return await read(cwd);
      } catch (failure) {
        known.forget(cwd);
        throw failure;
      }
    });
  }

  async function findBinding(folder: string) {
    await assertCheckoutAnswers(folder);
    return findWorkspaceBinding(folder);
  }

  /** That there is none is not remembered: the first prompt after a sign-in must not be refused for it. */
  async function configuration() {
    const config = await configurations.get('', readAccountConfig);
    if (!config) configurations.forget('');
    return config;
  }

  /** In private mode it asks once for what the service then forgets, and reports nothing. */
  async function clientOf(baseUrl: string, accountId: string): Promise<ApiClient> {
    const mode = await sessionModeOf(accountId);
    const key = JSON.stringify([baseUrl, accountId, mode]);
    return clients.get(key, () => new ApiClient({ baseUrl, accountId, getAccessToken, ...mode }));
  }

  async function signalsOf({ cwd, workspace_signals }: ContextRequest): Promise<WorkspaceSignals> {
    const given = fieldsOf(workspace_signals);
    if (textsOf(given.git_remotes).length > 0) return normaliseWorkspaceSignals(given, cwd);
    // The drive of a folder inside may be silent. What is linked to a project needs no remotes.
    const git_remotes = await readOnce(localRemotes, cwd, collectGitRemotes).catch(() => []);
    return normaliseWorkspaceSignals({ ...given, git_remotes }, cwd);
  }

  async function matchProject(baseUrl: string, askedAs: string, cwd: string, signals: WorkspaceSignals) {
    const key = [askedAs, cwd, JSON.stringify(signals.git_remotes)].join('\0');
    const match = await projectMatches
      .get(key, async () => (await clientOf(baseUrl, askedAs)).resolveProject(signals))
      .catch(() => Promise.reject(new ProjectResolutionUnavailableError()));
    const projectId = textOf(fieldsOf(match).project_id);
    if (!projectId) throw new InactiveWorkspaceError();
    const accountId = textOf(match.account_id) || askedAs;
    return { accountId, projectId, api: await clientOf(baseUrl, accountId) };
  }

  return async (request) => {
    const { cwd, project_id } = request;
    const [config, found, status, workspaceSignals] = await Promise.all([
      configuration(),
      readOnce(bindings, cwd, findBinding),
      tokens.accountStatus(),
      signalsOf(request),
    ]);
    if (!config) throw new Error('not signed in — Vextal configuration is unavailable');
    if (!status.ready) throw new Error('not signed in');

    const baseUrl = apiBaseUrl(config);
    const accountId = found?.binding.account_id ?? status.accountId;
    const projectId = project_id === undefined ? found?.binding.project_id || null : project_id;
    // Without them, the folder would seem to be another project's.
    if (!projectId && workspaceSignals.git_remotes.length === 0) await readOnce(localRemotes, cwd, collectGitRemotes);
    const context = { accountId, projectId, api: await clientOf(baseUrl, accountId), workspaceSignals };
    if (found || project_id !== undefined) return context;
    return { ...context, resolveLegacyContext: () => matchProject(baseUrl, accountId, cwd, workspaceSignals) };
  };
}
