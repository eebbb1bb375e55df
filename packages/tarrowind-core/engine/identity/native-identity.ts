/** Finds out who works in a folder. */

import { nativeCodeError } from '@tarrowind/shared/agent/errors.ts';
import { memoized } from '@tarrowind/shared/agent/request-memo.ts';
import type { WorkspaceResolution } from '@tarrowind/shared/app-records/workspaces.ts';
import { creditFundingBuiltIn } from '@tarrowind/shared/build-settings.ts';
import {
  type FoundWorkspaceBinding,
  findWorkspaceBinding,
  type WorkspaceBinding,
} from '@tarrowind/shared/workspace/binding.ts';
import { type AccountConfig, apiBaseUrl, readAccountConfig } from '../account/account-config.ts';
import { tokenMatchesConfig } from '../account/token-claims.ts';
import { readTokenFile } from '../account/token-file.ts';
import type { TokenKeeper } from '../account/token-keeper.ts';
import { accessTokenForConfig } from '../account/token-store.ts';
import { ApiClient } from '../api/client.ts';
import { endsSignIn } from '../api/errors.ts';
import type { FolderIdentity } from './folder-identity.ts';
import { creditGateway, identityRequests } from './identity-requests.ts';
import { networkUnavailable } from './reply-reader.ts';
import { checkWithServer, type SuspendsRuns } from './server-check.ts';

export interface IdentitySources {
  tokens: TokenKeeper;
  resolveWorkspace(folder: string): Promise<WorkspaceResolution>;
  /** Grows at every sign-out. */
  sessionGeneration(): number;
  agent: SuspendsRuns | undefined;
  /** Fires when the engine has stopped. */
  ended: AbortSignal;
}

const signInRequired = () => nativeCodeError('NATIVE_SIGN_IN_REQUIRED');

/** The signed-in user's configuration. */
export async function nativeAccount(tokens: TokenKeeper): Promise<AccountConfig> {
  // The configuration file and the token keeper must name the same account. A missing file, or one
  // that names another account, counts as signed out.
  const [config, { accountId }] = await Promise.all([readAccountConfig(), tokens.accountStatus()]);
  if (!config || config.account_id !== accountId) throw signInRequired();
  return config;
}

/** An idle role's one look at its inbox asks for it some thirty times, and would read as many files for each. */
const linkOf = (folder: string) => memoized(`workspace-link:${folder}`, () => findWorkspaceBinding(folder));

/** Fails unless the same user is still signed in to the same account. */
export async function assertSameLogin(tokens: TokenKeeper, login: AccountConfig): Promise<void> {
  // Within one request the account is read once and shared, so a run of checks costs one read of
  // the files.
  const now = await memoized('native-account', () => nativeAccount(tokens));
  if (now.account_id !== login.account_id || now.auth0_sub !== login.auth0_sub) throw signInRequired();
}

/**
 * Settles the sign-in, the link and the project, has the server confirm them, and returns
 * functions that check them again before each use. The values taken here are what the later checks
 * compare with.
 */
export async function nativeIdentity(sources: IdentitySources, folder: string): Promise<FolderIdentity> {
  // Taken before the first wait, so that a sign-out during any of the steps below is noticed.
  const generation = sources.sessionGeneration();
  const [login, link] = await Promise.all([nativeAccount(sources.tokens), linkOf(folder)]);
  const baseUrl = apiBaseUrl(login);
  const resolved = await sources.resolveWorkspace(folder).catch((failure) => {
    throw endsSignIn(failure) ? signInRequired() : failure;
  });
  const { accountId, projectId } = projectOf(resolved, link?.binding);

  // Compares numbers in memory. It catches a sign-out followed by a sign-in of the same user,
  // which `assertSameLogin` alone would let pass.
  const assertSession = () => {
    if (sources.sessionGeneration() !== generation) throw signInRequired();
  };
  const assertSignIn = async () => {
    await assertSameLogin(sources.tokens, login);
    assertSession();
  };
  const assertDeviceSession = async () => {
    // Link and sign-in are read side by side. The link may be the slower one, so the session is
    // checked once more at the end.
    const [linkNow] = await Promise.all([linkOf(folder), assertSignIn()]);
    if (!isSameLink(linkNow, link)) throw nativeCodeError('NATIVE_PROJECT_CONFLICT');
    assertSession();
  };
  // Makes a token source that runs `check` each time a token is wanted. `rejected` is passed on as
  // the token the service has refused.
  const tokenAfter = (check: () => Promise<void>) => async (rejected?: string) => {
    await check();
    // A token that expired while the computer slept can't be renewed until the network is back. That is no sign-out.
    return accessTokenForConfig(login, rejected).catch((failure) => {
      throw endsSignIn(failure) ? signInRequired() : networkUnavailable();
    });
  };

  // This client checks the sign-in only. Requests that depend on the folder's link go through
  // `access` below, whose check covers both.
  const api = new ApiClient({ baseUrl, accountId, getAccessToken: tokenAfter(assertSignIn), ended: sources.ended });
  const claimed = { accountId, loginAccountId: login.account_id, projectId, subject: login.auth0_sub };
  // All that the answer depends on is in the key. The generation keeps an answer from before a
  // sign-out from being used after it, and JSON keeps neighbouring parts from running together.
  const key = JSON.stringify([
    'native-identity',
    folder,
    generation,
    baseUrl,
    login.account_id,
    login.auth0_sub,
    accountId,
    projectId,
  ]);
  const confirmed = await memoized(key, () => checkWithServer(api, claimed, sources.agent));
  // The server's answer took time, in which the link or the sign-in may have changed. Without this
  // an identity could be returned that no longer holds.
  await assertDeviceSession();

  const access = { baseUrl, accountId, checkedToken: tokenAfter(assertDeviceSession) };
  return {
    ...claimed,
    ...confirmed,
    api,
    assertDeviceSession,
    // Answers `false` instead of failing, whatever goes wrong. The sign-in is checked again after
    // the token file is read, since it may have ended meanwhile.
    authorizeLiveStop: async () => {
      try {
        await assertDeviceSession();
        const token = await readTokenFile();
        await assertSignIn();
        return token !== null && tokenMatchesConfig(login, token.access_token);
      } catch {
        return false;
      }
    },
    workflowClient: (getCredential) => ({
      baseUrl,
      accountId,
      // The credential is asked for only once the check has passed.
      getCredential: () => assertDeviceSession().then(getCredential),
    }),
    request: identityRequests(access),
    ...(creditFundingBuiltIn && { creditGateway: creditGateway(access) }),
  };
}

/**
 * Decides the project and its owner from the resolution and the folder's link, and fails rather
 * than choose between two that disagree.
 */
function projectOf(resolved: WorkspaceResolution, binding: WorkspaceBinding | undefined) {
  if (resolved.hazard === 'block') throw nativeCodeError('NATIVE_PROJECT_CONFLICT');
  // Without a link, only the service knows a folder's project.
  if (!resolved.project_id && resolved.server_failure) throw networkUnavailable();
  if (!resolved.project_id) throw nativeCodeError('NATIVE_PROJECT_REQUIRED');
  // A link to project A while the resolution says B is a conflict. So is the same project under
  // another account, but an account that the resolution leaves out is not.
  if (binding?.project_id) {
    const isOtherAccount = resolved.account_id && resolved.account_id !== binding.account_id;
    if (binding.project_id !== resolved.project_id || isOtherAccount) throw nativeCodeError('NATIVE_PROJECT_CONFLICT');
  }
  // The link's own account fills in only when the resolution came from the configuration and the
  // link names a project. Otherwise an absent owner is a failure.
  const accountId = resolved.account_id || (resolved.reason === 'config' && binding?.project_id && binding.account_id);
  if (!accountId) throw nativeCodeError('NATIVE_PROJECT_REQUIRED');
  return { accountId, projectId: resolved.project_id };
}

/**
 * Two missing links are the same, and a missing one differs from a present one. The root counts
 * too: equal ids found in another folder are another link.
 */
function isSameLink(a: FoundWorkspaceBinding | undefined, b: FoundWorkspaceBinding | undefined): boolean {
  return (
    a?.workspaceRoot === b?.workspaceRoot &&
    a?.binding.account_id === b?.binding.account_id &&
    a?.binding.project_id === b?.binding.project_id
  );
}
