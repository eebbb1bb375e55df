/*
 * Checks a claimed identity against the service and works out the capture mode for its work. The
 * signed-in subject and the owning account must match first; then the project list and the
 * accounts' private modes are requested side by side. A private mode reaches the local agent as
 * soon as its own request returns, while results and failures are looked at after all requests
 * have settled. The stricter mode wins, and the result tells which accounts it came from.
 */
import { nativeCodeError } from '@tarrowind/shared/agent/errors.ts';
import type { ApiClient } from '../api/client.ts';
import { captureModeOf, stricterMode } from './capture-policy.ts';
import type { FolderIdentity } from './folder-identity.ts';

/** What an identity needs of the local agent. */
export interface SuspendsRuns {
  suspendForPrivateMode(accountId: string): void;
  suspendForLoginPrivateMode(accountId: string): void;
}

type Claimed = Pick<FolderIdentity, 'accountId' | 'loginAccountId' | 'projectId' | 'subject'>;

/** Asks the service whether the user may work on the project, and under which privacy. */
export async function checkWithServer(
  api: ApiClient,
  { accountId, loginAccountId, projectId, subject }: Claimed,
  agent: SuspendsRuns | undefined,
): Promise<Pick<FolderIdentity, 'captureMode' | 'capturePolicyScopes' | 'context'>> {
  const me = await api.me();
  if (me.auth0_sub !== subject) throw nativeCodeError('NATIVE_SIGN_IN_REQUIRED');
  const owner = me.accounts.find(({ id }) => id === accountId);
  if (!owner) throw nativeCodeError('NATIVE_ACCOUNT_MISMATCH');

  // A private account's runs end at once, whatever becomes of the other two requests.
  const modeOf = async (id: string) => {
    // Date.now() is evaluated after the awaited reply, so the mode is judged by the time of its
    // arrival.
    const mode = captureModeOf(await api.getPrivateMode({ accountId: id }), Date.now());
    // Two separate checks, not a choice: where one account is both owner and login, both
    // suspensions are called.
    if (mode === 'private' && id === accountId) agent?.suspendForPrivateMode(id);
    if (mode === 'private' && id === loginAccountId) agent?.suspendForLoginPrivateMode(id);
    return mode;
  };
  const projects = api.listProjects({ accountId });
  const projectPolicy = modeOf(accountId);
  // One account is asked once. Sharing the promise also keeps the suspensions from being called
  // twice.
  const loginPolicy = loginAccountId === accountId ? projectPolicy : modeOf(loginAccountId);
  // allSettled does not reject. Without it, a failed project list would end the function at the
  // next await and leave a later failure of a mode request unhandled.
  await Promise.allSettled([projects, projectPolicy, loginPolicy]);

  const project = (await projects).find(({ id }) => id === projectId);
  if (!project) throw nativeCodeError('NATIVE_PROJECT_UNAVAILABLE');
  const modes = { project: await projectPolicy, login: await loginPolicy };
  const captureMode = stricterMode(modes.project, modes.login);
  const names = {
    project: owner.name,
    login: me.accounts.find(({ id }) => id === loginAccountId)?.name ?? 'Signed-in account',
  };
  const context = { currentAccountName: names.login, projectAccountName: names.project, projectName: project.name };
  if (captureMode === 'normal') return { captureMode, capturePolicyScopes: [], context };

  // Equal modes keep both scopes. If the project is private, the login normal and private the
  // stricter, just 'project' remains.
  const capturePolicyScopes = (['project', 'login'] as const).filter((scope) => modes[scope] === captureMode);
  // The set leaves one name when both scopes belong to the same account.
  const captureAccountNames = [...new Set(capturePolicyScopes.map((scope) => names[scope]))];
  return { captureMode, capturePolicyScopes, context: { ...context, capturePolicy: captureMode, captureAccountNames } };
}
