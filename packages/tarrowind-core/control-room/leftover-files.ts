import { dirname } from 'node:path';
import { removeLeftovers } from '@tarrowind/shared/files/removing/remove-leftovers.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { accountConfigPath } from '../engine/account/account-config.ts';
import { removePrivateLeftovers } from '../engine/account/private-file.ts';
import { tokenFilePath } from '../engine/account/token-file.ts';
import { agentHost } from '../engine/api/agent-host.ts';
import { ownerLockPath } from '../engine/instance/ownership.ts';

const ABANDONED_AFTER_MS = 24 * 60 * 60_000;

/** The name that `replaceFile` gives a temporary file, and that of a plan's, which has no process id. */
const USUAL_NAME = /\.(?:\d+|md)\.[0-9a-f-]{36}\.tmp$/;
/** What each release of an ownership lock leaves beside it, and a claim that was killed. */
const OWNERSHIP_NAME = /\.(?:retired|claim-\d+)-[0-9a-f]{32}$/;
const STATE_FILE_NAME = /^(?:state|daemon-state|contract-sync)\.json\.\d+(?:\.[0-9a-f]{16})?\.tmp$/;

/** Removes what our locks and killed writes left behind. Other programs share these folders: the name decides. */
export async function removeLeftoverFiles(log: Logger): Promise<void> {
  const counts = await Promise.all([
    removePrivateLeftovers(tokenFilePath(), ABANDONED_AFTER_MS),
    removePrivateLeftovers(accountConfigPath(), ABANDONED_AFTER_MS),
    removeLeftovers(
      userConfigPath(),
      (name) => USUAL_NAME.test(name) || STATE_FILE_NAME.test(name),
      ABANDONED_AFTER_MS,
    ),
    removeLeftovers(agentHost('claude-code').plansDir(), (name) => USUAL_NAME.test(name), ABANDONED_AFTER_MS),
    ...[dirname(ownerLockPath()), userConfigPath('native-agent', 'workflow-owners')].map((folder) =>
      removeLeftovers(folder, (name) => OWNERSHIP_NAME.test(name), ABANDONED_AFTER_MS),
    ),
  ]);
  const removed = counts.reduce((sum, count) => sum + count);
  if (removed > 0) log.info(`removed ${removed} leftover temporary file(s)`);
}
