import { basename, delimiter, isAbsolute, join } from 'node:path';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { firstProgram } from '../../agent/cli/discovery/find-programs.ts';
import { ClaudeStatusCache, CursorStatusCache } from '../../agent/cli/probes/status-cache.ts';
import { apiBaseUrl, readAccountConfig } from '../../engine/account/account-config.ts';
import { isPrivateAccount } from '../../engine/account/session-mode.ts';
import { accessTokenForConfig } from '../../engine/account/token-store.ts';
import type { EngineCore } from '../../engine/core.ts';
import { cliInsideAppBundle } from '../../integrations/hosts/desktop-apps.ts';
import { defaultIntegrationLocationsPath, readIntegrationLocations } from '../../integrations/hosts/saved-locations.ts';
import { NOT_AVAILABLE } from './agents.ts';
import type { CandidateWorkspace } from './allowed-workspaces.ts';
import { endAgentsOfEarlierStart } from './commands/noted-programs.ts';
import type { WorkerContext } from './service-requests.ts';
import { readRemoteControlSettings } from './settings.ts';
import { RemoteControlWorker } from './worker.ts';

const CODEX_IN_DESKTOP_APPS = [
  '/Applications/ChatGPT.app/Contents/Resources/codex-cli/bin/codex',
  '/Applications/Codex.app/Contents/Resources/codex',
  '/Applications/ChatGPT.app/Contents/Resources/codex',
];

/** The worker with the engine's sign-in, its folders, and the agents of this computer. */
export async function workerOnEngine(
  core: EngineCore,
  secrets: SecretVault,
  now: () => number,
): Promise<RemoteControlWorker> {
  const { log, options } = core;
  await endAgentsOfEarlierStart().catch((error) =>
    log.warn(`remote control: agents left by an earlier start could not be ended: ${errorMessage(error)}`),
  );
  const search = options.integrationDiscoveryHome ? { home: options.integrationDiscoveryHome } : {};
  const [claude, cursor] = [new ClaudeStatusCache(search), new CursorStatusCache(search)];
  return new RemoteControlWorker({
    log,
    secrets,
    now,
    context: () => workingContext(core),
    workspaces: () => candidateWorkspaces(core),
    executable: () => findCodex(core),
    claude: () => claude.status().catch(() => NOT_AVAILABLE),
    cursor: () => cursor.status().catch(() => NOT_AVAILABLE),
    isPrivate: core.inPrivateMode,
  });
}

async function workingContext({ tokens }: EngineCore): Promise<WorkerContext | null> {
  const [{ ready, accountId }, config] = await Promise.all([tokens.accountStatus(), readAccountConfig()]);
  if (!ready || config?.account_id !== accountId || (await isPrivateAccount(accountId))) return null;
  return {
    accountId,
    subject: config.auth0_sub,
    baseUrl: apiBaseUrl(config),
    getAccessToken: () => accessTokenForConfig(config),
  };
}

async function candidateWorkspaces(core: EngineCore): Promise<CandidateWorkspace[]> {
  const { workspace_roots } = await readRemoteControlSettings();
  return core
    .registeredWorkspaces()
    .filter(
      ({ root, explicitly_bound, hazard }) => explicitly_bound && hazard === 'none' && workspace_roots.includes(root),
    )
    .flatMap(({ root, account_id: accountId, project_id: projectId, project_name }) =>
      accountId && projectId ? { root, accountId, projectId, name: project_name ?? basename(root) } : [],
    );
}

async function findCodex({ options }: EngineCore): Promise<string | null> {
  if (process.platform === 'win32') return null;
  const { codex: chosen } = await readIntegrationLocations(
    options.integrationLocationsPath ?? defaultIntegrationLocationsPath(options.integrationDiscoveryHome),
  );
  // A relative entry would name a program in the task's own folder.
  const folders = (process.env.PATH ?? '').split(delimiter).filter((folder) => isAbsolute(folder));
  return firstProgram([
    ...(chosen ? [await cliInsideAppBundle('codex', chosen)] : []),
    ...CODEX_IN_DESKTOP_APPS,
    ...folders.map((folder) => join(folder, 'codex')),
  ]);
}
