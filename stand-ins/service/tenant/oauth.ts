/** The tenant's two OAuth endpoints: the device authorization grant (RFC 8628) and refreshing. */
import { randomBytes, randomInt } from 'node:crypto';
import { buildSettings, serviceHosts } from '@tarrowind/shared/build-settings.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import type { Row } from '../data/tables.ts';
import { json, type Reply, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';

/**
 * A field that the client left out reads as undefined, so each use has to pick a fallback or a
 * refusal.
 */
type Form = Record<string, string | undefined>;

const formSchema = z.record(z.string(), z.string());
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
/** No vowels, so that a code never spells a word. */
const CODE_LETTERS = 'BCDFGHJKLMNPQRSTVWXZ';

/**
 * Both endpoints share one wrapper, so the body is parsed and the client id checked before either
 * answer runs. An unknown client gets 401, while the other refusals here keep the default 400.
 */
export function oauthRoutes(service: Service): Route[] {
  const route = (path: string, answer: (service: Service, form: Form) => Reply | Promise<Reply>): Route => ({
    method: 'POST',
    path,
    handle: ({ body }) => {
      const form = formSchema.parse(body);
      if (form.client_id !== buildSettings.tenantClientId) return refuse('invalid_client', 'Unknown client.', 401);
      return answer(service, form);
    },
  });
  return [route('/oauth/device/code', issueDeviceCode), route('/oauth/token', issueTokens)];
}

function issueDeviceCode({ store, switches }: Service, form: Form): Reply {
  if (form.audience && form.audience !== buildSettings.apiAudience) return refuse('access_denied', 'Unknown audience.');
  // The upper bound of `randomInt` is exclusive, so the index stays within 0 to 19 for the 20
  // letters.
  const fourLetters = () => Array.from({ length: 4 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join('');
  const deviceCode = randomBytes(32).toString('base64url');
  // The row is keyed by the hash, and the device code itself goes only into the reply.
  // `answerPoll` hashes what the client sends to find the row again.
  const { user_code } = store.put('deviceCodes', {
    id: sha256Hex(deviceCode),
    user_code: `${fourLetters()}-${fourLetters()}`,
    expires_at: Date.now() + switches.codeLifetimeSeconds * 1000,
  });
  const page = `https://${serviceHosts.tenant}/activate`;
  return json({
    device_code: deviceCode,
    user_code,
    verification_uri: page,
    verification_uri_complete: `${page}?user_code=${user_code}`,
    expires_in: switches.codeLifetimeSeconds,
    interval: switches.pollIntervalSeconds,
  });
}

function issueTokens(service: Service, form: Form): Reply | Promise<Reply> {
  if (form.grant_type === DEVICE_GRANT) return answerPoll(service, form.device_code ?? '');
  if (form.grant_type !== 'refresh_token') return refuse('unsupported_grant_type', 'Unsupported grant type.');
  // `spend` removes the refresh token before new ones are made, so a client must keep the new
  // refresh token from each reply.
  return grantTo(service, service.tokens.spend(form.refresh_token ?? ''), 'Unknown or invalid refresh token.');
}

function answerPoll(service: Service, deviceCode: string): Reply | Promise<Reply> {
  const { store, switches } = service;
  const code = store.get('deviceCodes', sha256Hex(deviceCode));
  const now = Date.now();
  if (!code) return refuse('invalid_grant', 'Invalid or used device code.');
  // Expiry is tested before the state, so even a confirmed code is refused once its time is up.
  if (code.expires_at <= now) return refuse('expired_token', 'The code has expired.');
  if (code.state === 'denied') return refuse('access_denied', 'The sign-in was denied.');
  if (code.state === 'pending') {
    // A hasty poll is recorded too, so the next one is measured from it and not from the last
    // patient one.
    store.put('deviceCodes', { ...code, polled_at: now });
    // Half the interval, so that a timer's jitter is not punished.
    const hasty = now - code.polled_at < switches.pollIntervalSeconds * 500;
    // With an interval of 5 seconds the limit is 2500 ms: a poll 2 seconds after the last gets
    // `slow_down`, one after 3 seconds `authorization_pending`. Either way the code stays valid.
    return hasty ? refuse('slow_down', 'Polling too fast.') : refuse('authorization_pending', 'Not confirmed yet.');
  }
  // Removing the row before granting makes the code good for one grant: a repeated poll ends in
  // `invalid_grant`.
  store.remove('deviceCodes', code.id);
  return grantTo(service, store.get('users', code.user_id ?? ''), 'The user no longer exists.');
}

async function grantTo({ tokens, switches }: Service, user: Row<'users'> | undefined, orElse: string): Promise<Reply> {
  return user ? json(await tokens.grant(user, switches.tokenLifetimeSeconds)) : refuse('invalid_grant', orElse);
}

function refuse(error: string, description: string, status = 400): Reply {
  return json({ error, error_description: description }, status);
}
