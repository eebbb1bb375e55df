import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { findWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { ApiClient } from '../api/client.ts';
import { endsSignIn } from '../api/errors.ts';
import { type AccountConfig, apiBaseUrl, readAccountConfig } from './account-config.ts';
import { sessionModeOf } from './session-mode.ts';
import { accessTokenForConfig } from './token-store.ts';

export interface ApiContext {
  api: ApiClient;
  /** The saved configuration, with the account and the project that the folder is bound to. */
  config: AccountConfig;
  workspaceBound: boolean;
  workspaceRoot: string | null;
  workspaceAccountName: string | null;
  privateSession: boolean;
  readOnlySession: boolean;
}

/** All that is needed to call the service for a folder, or null when nobody is signed in. In an outage, its calls fail. */
export async function openApiContext({ cwd = process.cwd() }: { cwd?: string } = {}): Promise<ApiContext | null> {
  const saved = await readAccountConfig();
  const isOver = !saved || (await accessTokenForConfig(saved).then(() => false, endsSignIn));
  return isOver ? null : contextFor(saved, cwd);
}

/** The same for what a person has asked for. It fails at once, in an outage without asking for a new sign-in. */
export async function requireApiContext(signedOut: Sentence, cwd = process.cwd()): Promise<ApiContext> {
  const saved = await readAccountConfig();
  if (!saved) throw new Failure(signedOut);
  await accessTokenForConfig(saved).catch((cause) => {
    throw endsSignIn(cause) ? new Failure(signedOut, undefined, { cause }) : cause;
  });
  return contextFor(saved, cwd);
}

async function contextFor(saved: AccountConfig, cwd: string): Promise<ApiContext> {
  const found = await findWorkspaceBinding(cwd);
  const { account_id = saved.account_id, project_id = saved.project_id, account_name } = found?.binding ?? {};
  const config = { ...saved, account_id, project_id };
  const workspaceRoot = found?.workspaceRoot ?? null;
  const workspaceAccountName = account_name ?? null;

  const session = await sessionModeOf(account_id);
  const api = new ApiClient({
    baseUrl: apiBaseUrl(config),
    getAccessToken: (rejected) => accessTokenForConfig(config, rejected),
    accountId: account_id,
    authRefusal: { binding: workspaceRoot, accountName: workspaceAccountName },
    ...session,
  });
  return { api, config, workspaceBound: workspaceRoot !== null, workspaceRoot, workspaceAccountName, ...session };
}
