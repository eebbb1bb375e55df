/*
 * Takes a token that was just granted, asks the service whose it is, picks an account and saves
 * both as this computer's sign-in. The profile is loaded and checked against the token before a
 * file is touched, so a refusal up to there changes nothing on disk. Saving then happens under the
 * token lock: both files are remembered, written in turn and put back if a step fails. Failures
 * leave here as a LoginBootstrapError, whose code tells the kinds apart.
 */
import { readFile } from 'node:fs/promises';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { clearAllAuthRefusals } from '@tarrowind/shared/workspace/auth-refusals.ts';
import { ApiClient } from '../../api/client.ts';
import { apiErrorStatus } from '../../api/errors.ts';
import { type AccountConfig, accountConfigPath, envApiBaseUrl, writeAccountConfig } from '../account-config.ts';
import { replacePrivateFile } from '../private-file.ts';
import { tokenMatchesConfig } from '../token-claims.ts';
import { type TokenRecord, tokenFilePath, writeTokenFile } from '../token-file.ts';
import { withTokenLock } from '../token-lock.ts';
import { LoginBootstrapError } from './sign-in-failure.ts';

const NO_ACCOUNT_YET = '00000000-0000-0000-0000-000000000000';

/** A file as it was; without bytes when there was none. */
interface Snapshot {
  path: string;
  bytes?: Buffer;
}

/** Turns a newly granted token into this computer's sign-in, for the user's default account. */
export async function bootstrapVextalLogin(token: TokenRecord): Promise<AccountConfig> {
  const baseUrl = envApiBaseUrl();
  const profile = await loadProfile(baseUrl, token);
  // The token must belong to the person whom the profile describes, or one user's account would be
  // saved with another's token.
  if (!profile || !tokenMatchesConfig(profile, token.access_token)) throw identityMismatch();
  // A default id that is null or not in the list finds nothing, and the first account is taken
  // instead. Only an empty or absent list leaves none.
  const account = profile.accounts?.find(({ id }) => id === profile.default_account_id) ?? profile.accounts?.[0];
  if (!account) {
    throw new LoginBootstrapError(
      'account-setup-required',
      `No Vextal workspace is available for this user. Finish account setup at ${buildSettings.onboardingUrl}, then try again.`,
    );
  }
  const { user_id, auth0_sub } = profile;
  const config = { api_url: baseUrl, account_id: account.id, user_id, auth0_sub, project_id: null };
  await publishSignIn(config, token);
  return config;
}

/** Saves the configuration and the token together, or puts both back as they were. */
export async function publishSignIn(config: AccountConfig, token: TokenRecord): Promise<void> {
  // Checked again because this can be called with any pair, and before the lock, so that a
  // mismatch neither waits nor writes.
  if (!tokenMatchesConfig(config, token.access_token)) throw identityMismatch();
  try {
    await withTokenLock(() => writeBothOrNeither(config, token));
  } catch (cause) {
    // A failed write comes with its own message, which says whether the old files are back, so it
    // must pass through unchanged.
    if (cause instanceof LoginBootstrapError) throw cause;
    throw new LoginBootstrapError('publication-failed', 'Vextal could not lock the shared sign-in files. Try again.', {
      cause,
    });
  }
}

async function loadProfile(baseUrl: string, token: TokenRecord) {
  // The new token is handed over directly, since it is not saved until the profile has been
  // checked.
  const api = new ApiClient({ baseUrl, accountId: NO_ACCOUNT_YET, getAccessToken: async () => token.access_token });
  try {
    return await api.me();
  } catch (cause) {
    // The service knows the identity but refuses it the profile, which the user can mend by
    // finishing the set-up. Other failures are reported with the endpoint and the cause.
    if (apiErrorStatus(cause) === 403) {
      throw new LoginBootstrapError(
        'account-setup-required',
        `Finish Vextal account setup at ${buildSettings.onboardingUrl}, then try again.`,
        { cause },
      );
    }
    throw new LoginBootstrapError(
      'api-rejected',
      `Signed in with the identity provider, but the Vextal API could not load the account profile. Endpoint: ${baseUrl}. Error: ${errorMessage(cause)}`,
      { cause },
    );
  }
}

/** A death between the two writes leaves another identity's token unusable: its subject does not match. */
async function writeBothOrNeither(config: AccountConfig, token: TokenRecord): Promise<void> {
  // Read inside the lock, so that another holder cannot change the files between the snapshot and
  // the writes. It stands before the try: if reading fails, nothing was written and nothing needs
  // restoring.
  const before = await Promise.all([snapshot(accountConfigPath()), snapshot(tokenFilePath())]);
  try {
    await writeAccountConfig(config);
    await writeTokenFile(token);
    // Part of the same attempt: if the refusals cannot be cleared, both files go back as well.
    await clearAllAuthRefusals();
  } catch (cause) {
    const message = (await restoreEach(before))
      ? 'Vextal sign-in could not be saved. The previous local account remains active.'
      : 'Vextal sign-in could not be saved or safely rolled back. Restart Tarrowind and sign in again.';
    throw new LoginBootstrapError('publication-failed', message, { cause });
  }
}

async function snapshot(path: string): Promise<Snapshot> {
  try {
    return { path, bytes: await readFile(path) };
  } catch (error) {
    // Only a missing file may count as absent. If another read error did, a rollback would delete
    // a file that was there all along.
    if (errorCode(error) === 'ENOENT') return { path };
    throw error;
  }
}

/** Tries every file, and tells whether all are back. */
async function restoreEach(snapshots: Snapshot[]): Promise<boolean> {
  let restored = true;
  for (const { path, bytes } of snapshots) {
    try {
      // A file that did not exist before is removed again. An empty one has a buffer of length
      // zero, which is still truthy, so it is restored as empty.
      await (bytes ? replacePrivateFile(path, bytes, 'rollback') : removeFile(path));
    } catch {
      restored = false;
    }
  }
  return restored;
}

function identityMismatch(): LoginBootstrapError {
  return new LoginBootstrapError(
    'identity-mismatch',
    'The authenticated identity does not match the Vextal account profile.',
  );
}
