import { readFile } from 'node:fs/promises';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { type AccountConfig, accountConfigPath, readAccountConfig } from '../account-config.ts';
import { tokenMatchesConfig } from '../token-claims.ts';
import { isValidBeyond, type TokenRecord, tokenFilePath } from '../token-file.ts';
import { readCurrentToken, USE_MARGIN_MS } from '../token-store.ts';

/** The two sign-in files, when they describe the same identity. */
export interface SavedSignIn {
  config: AccountConfig;
  token: TokenRecord;
}

export class UnreadableSignIn extends Failure {}

export async function readSignIn(): Promise<SavedSignIn | undefined> {
  const token = await readCurrentToken();
  const config = token && (await readAccountConfig());
  return token && config && tokenMatchesConfig(config, token.access_token) ? { config, token } : undefined;
}

/** Undefined only when the files say that nobody is signed in; a disk that fails says nothing of the kind. */
export async function readSignInForCertain(): Promise<SavedSignIn | undefined> {
  const signIn = await readSignIn();
  if (signIn) return signIn;
  try {
    for (const path of [tokenFilePath(), accountConfigPath()]) await readFile(path);
  } catch (error) {
    if (errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR') return undefined;
    throw new UnreadableSignIn(UNEXPLAINED, `the saved sign-in cannot be read: ${errorMessage(error)}`, {
      cause: error,
    });
  }
  // The first failure may have been a passing one.
  return readSignIn();
}

/**
 * The sign-in, when the files still hold this token or a usable successor for the same identity. Somebody else's
 * refresh must not look like a sign-out, not for a moment: that would abort every running agent.
 */
export async function readSignInHolding(accessToken: string): Promise<SavedSignIn | undefined> {
  const signIn = await readSignInForCertain();
  if (!signIn || !tokenMatchesConfig(signIn.config, accessToken)) return undefined;
  return signIn.token.access_token === accessToken || isValidBeyond(signIn.token, USE_MARGIN_MS) ? signIn : undefined;
}
