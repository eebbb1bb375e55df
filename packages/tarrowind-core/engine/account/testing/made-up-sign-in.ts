import type { AccountConfig } from '../account-config.ts';
import type { TokenRecord } from '../token-file.ts';

/** A token that no service accepts, valid for a day, and the configuration that goes with it. */
export function madeUpSignIn(name: string, claims: object = {}): { config: AccountConfig; token: TokenRecord } {
  const payload = Buffer.from(JSON.stringify({ sub: `tenant|${name}`, ...claims })).toString('base64url');
  return {
    config: {
      api_url: 'https://api.vextal.example/api/v1',
      account_id: `account-${name}`,
      user_id: `user-${name}`,
      auth0_sub: `tenant|${name}`,
      project_id: null,
    },
    token: {
      access_token: `e30.${payload}.unsigned`,
      refresh_token: `refresh-${name}`,
      expires_at: Date.now() + 24 * 60 * 60_000,
    },
  };
}
