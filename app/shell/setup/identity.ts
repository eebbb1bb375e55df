import type { Engine } from '@tarrowind/core/control-room/engine.ts';
import { readAccountConfig } from '@tarrowind/core/engine/account/account-config.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';

/** Who is signed in, within which account: the key of the shell's files for one user. */
export async function setupIdentity(engine: Engine): Promise<string> {
  const [status, config] = await Promise.all([engine.status.buildStatus(), readAccountConfig()]);
  if (!isAccountReady(status) || !config) throw new Failure(setupFailures.signInFirst);
  return `${config.auth0_sub}\0${config.account_id}`;
}

/** For the end of a long request, whose findings must not be saved for whoever has signed in meanwhile. */
export async function confirmSetupIdentity(engine: Engine, identity: string): Promise<void> {
  if ((await setupIdentity(engine)) !== identity) throw new Failure(setupFailures.accountChanged);
}
