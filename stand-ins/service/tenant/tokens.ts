import { createPrivateKey, createPublicKey, type KeyObject, randomBytes, randomUUID } from 'node:crypto';
import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import type { JWTPayload } from 'jose';
import { SignJWT } from 'jose/jwt/sign';
import { jwtVerify } from 'jose/jwt/verify';
import { accountsOf } from '../data/accounts.ts';
import type { Store } from '../data/store.ts';
import type { Row } from '../data/tables.ts';

export interface Grant {
  access_token: string;
  refresh_token: string;
  token_type: 'Bearer';
  expires_in: number;
}

/** Whose access token it is, and until when. */
export interface Session {
  user: Row<'users'>;
  expiresAt: number;
}

const ISSUER = `https://${serviceHosts.tenant}/`;

/** Issues and checks the tenant's tokens: signed access tokens, and refresh tokens that are good once. */
export class Tokens {
  /** The change feed's public client key. It differs between stand-ins and is no secret. */
  readonly feedKey: string;
  readonly #store: Store;
  readonly #privateKey: KeyObject;
  readonly #publicKey: KeyObject;
  readonly #verified = new Map<string, JWTPayload>();

  constructor(store: Store, signingKey: string) {
    this.#store = store;
    this.#privateKey = createPrivateKey(signingKey);
    this.#publicKey = createPublicKey(signingKey);
    this.feedKey = sha256Hex(this.#publicKey.export({ type: 'spki', format: 'der' }));
  }

  async grant(user: Row<'users'>, lifetimeSeconds: number): Promise<Grant> {
    const refreshToken = randomBytes(32).toString('base64url');
    this.#store.put('refreshTokens', { id: sha256Hex(refreshToken), user_id: user.id });
    const accessToken = await new SignJWT({ vextal_account_ids: accountsOf(this.#store, user.id).map(({ id }) => id) })
      .setProtectedHeader({ alg: 'ES256', typ: 'JWT' })
      .setIssuer(ISSUER)
      .setAudience(buildSettings.apiAudience)
      .setSubject(user.subject)
      .setJti(randomUUID())
      .setIssuedAt()
      .setExpirationTime(Math.ceil(Date.now() / 1000 + lifetimeSeconds))
      .sign(this.#privateKey);
    return {
      access_token: accessToken,
      refresh_token: refreshToken,
      token_type: 'Bearer',
      expires_in: lifetimeSeconds,
    };
  }

  /** Checking a signature costs more than all else that a request asks for. */
  async #claimsOf(accessToken: string): Promise<JWTPayload | undefined> {
    const expected = { issuer: ISSUER, audience: buildSettings.apiAudience, algorithms: ['ES256'] };
    const verified = await jwtVerify(accessToken, this.#publicKey, expected).catch(() => undefined);
    if (verified) this.#verified.set(accessToken, verified.payload);
    return verified?.payload;
  }

  /** Uses a refresh token up, and answers whose it was. */
  spend(refreshToken: string): Row<'users'> | undefined {
    const spent = this.#store.remove('refreshTokens', sha256Hex(refreshToken));
    return spent && this.#store.get('users', spent.user_id);
  }

  /** Undefined for a token that is forged, expired or nobody's. */
  async verify(accessToken: string): Promise<Session | undefined> {
    const { sub, exp } = this.#verified.get(accessToken) ?? (await this.#claimsOf(accessToken)) ?? {};
    if (!sub || !exp || exp * 1000 <= Date.now()) return undefined;
    const [user] = this.#store.list('users', { subject: sub });
    return user && { user, expiresAt: exp * 1000 };
  }
}
