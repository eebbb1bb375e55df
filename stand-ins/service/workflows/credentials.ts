/** The credential of a role: issued, refreshed and deleted by its user, and shown by its executor. */
import { randomUUID } from 'node:crypto';
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import { ApprovalLifetime } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { z } from 'zod';
import { ownDevice } from '../api/devices/registry.ts';
import type { AccountCall } from '../api/rules/access.ts';
import { accountMode } from '../api/rules/private-mode.ts';
import type { Row } from '../data/tables.ts';
import { type Call, found, json, Refusal, type Reply } from '../http/route.ts';
import type { Service } from '../service.ts';
import { inSeconds, isAhead, need } from './rules.ts';

/**
 * Issues, renews, deletes and checks the credentials that executors show to the service. Issue,
 * refresh and delete find a row through `named`, by project, device and request id within the
 * caller's account and user. The token itself is not stored, just its hash, by which
 * `shownCredential` finds the row again. A credential `until_revoked` lasts 3600 seconds at a time
 * and lives on by being refreshed, while one for 24 hours runs out.
 */
const LIFE_SECONDS = { '24_hours': 86_400, until_revoked: 3600 };

const naming = z.strictObject({ project_id: z.guid(), node_id: z.guid(), request_id: z.guid() });
const issuing = naming.extend({ approval_lifetime: ApprovalLifetime.default('24_hours') });
const refreshing = naming.extend({ credential_id: z.guid() });

/** One for each request id: asked again, it is told again. */
export function issueCredential(call: AccountCall): Reply {
  const { store, account, user, releaseKey } = call;
  const { approval_lifetime, ...name } = issuing.parse(call.body);
  found(store.list('projects', { id: name.project_id, account_id: account.id })[0], 'project');
  // A device that is not found gives undefined, not null, and is refused like a revoked one.
  need(ownDevice(call, name.node_id)?.revoked_at === null, 'this device is not paired');

  const earlier = named(call, name);
  // A deleted credential keeps its names taken, so a new one needs another request id.
  need(!earlier?.revoked_at, 'this credential was deleted');
  // The token is derived from the id, so a repeat has to reuse the earlier id to get the same
  // token.
  const id = earlier?.id ?? randomUUID();
  // Derived from a secret of the service, so that it can be told again without being kept.
  const token = buildSettings.executorCredentialPrefix + sha256Hex(releaseKey.sign(`executor ${id}`)).slice(0, 40);
  // A repeat returns the stored row unchanged: it does not extend the expiry, and a different
  // lifetime in the body has no effect.
  const credential =
    earlier ??
    store.put('credentials', {
      id,
      ...name,
      account_id: account.id,
      user_id: user.id,
      approval_lifetime,
      token_hash: sha256Hex(token),
      expires_at: inSeconds(LIFE_SECONDS[approval_lifetime]),
    });
  return json({ issued: true, token, ...termsOf(credential) });
}

/** Also after its end: the computer may have slept. */
export function refreshCredential(call: AccountCall): Reply {
  const { credential_id, ...name } = refreshing.parse(call.body);
  const credential = found(named(call, name), 'credential');
  if (credential.revoked_at) throw new Refusal(403, 'revoked', 'this credential was deleted');
  // The names find the row, and the id then has to agree with it.
  need(credential.id === credential_id, 'that is another credential');
  need(credential.approval_lifetime === 'until_revoked', 'this credential cannot be refreshed');
  // The new term is counted from now, not added to the old one: refreshed at 10:50, it ends at
  // 11:50.
  return json(
    termsOf(call.store.put('credentials', { ...credential, expires_at: inSeconds(LIFE_SECONDS.until_revoked) })),
  );
}

/**
 * The names come from the query here, not from a body. The row stays and is marked, and a repeated
 * delete keeps the first time.
 */
export function deleteCredential(call: AccountCall): Reply {
  const credential = found(named(call, naming.parse(call.query)), 'credential');
  call.store.put('credentials', { ...credential, revoked_at: credential.revoked_at ?? inSeconds(0) });
  return json({ deleted: true });
}

/** It holds while its user is a member, its device is paired, and the account is in no private mode. */
export function shownCredential({ store }: Service, { headers }: Call): Row<'credentials'> {
  const token = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1] ?? '';
  // A deleted credential is not found at all, so it gets the same 401 as an unknown or expired
  // one.
  const [credential] = store.list('credentials', { token_hash: sha256Hex(token), revoked_at: null });
  if (!credential || !isAhead(credential.expires_at))
    throw new Refusal(401, 'unauthorized', 'missing, invalid or expired executor credential');
  const account = store.get('accounts', credential.account_id);
  // Membership is read at each use, so removing the user from the account stops the credential
  // without touching its row. The account header has to name the credential's own account.
  if (!account || account.id !== headers['vextal-account-id'] || !Object.hasOwn(account.members, credential.user_id))
    throw new Refusal(403, 'not_member', 'not a member of this account');
  // A missing device counts as not paired, as undefined is not null.
  if (store.get('devices', credential.node_id)?.revoked_at !== null)
    throw new Refusal(403, 'device_revoked', 'this device is not paired');
  if (accountMode(account)) throw new Refusal(423, 'private_mode', 'private or read-only mode is on');
  return credential;
}

/**
 * The account and user come from the call, so the same names sent by another user do not reach
 * this row.
 */
function named({ store, account, user }: AccountCall, name: z.output<typeof naming>): Row<'credentials'> | undefined {
  return store.list('credentials', { ...name, account_id: account.id, user_id: user.id })[0];
}

/**
 * Picks the fields that may be answered, which keeps the token's hash out of the reply.
 */
function termsOf({ id, approval_lifetime, expires_at }: Row<'credentials'>) {
  return { credential_id: id, approval_lifetime, expires_at };
}
