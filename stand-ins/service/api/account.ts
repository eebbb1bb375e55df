/** The account's two switches: private mode and the done-gate. */
import { z } from 'zod';
import type { Row } from '../data/tables.ts';
import { json, Refusal, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';
import { accountMode } from './rules/private-mode.ts';

/**
 * `until` is a time with an offset, `infinity` for no end, or null to switch the mode off. A
 * change that names no level means `private`.
 */
const privateModeChange = z.object({
  until: z.union([z.iso.datetime({ offset: true }), z.literal('infinity'), z.null()]),
  level: z.enum(['private', 'read_only']).default('private'),
});
const doneGateChange = z.object({ enabled: z.boolean() });

export const accountEndpoints: Endpoint[] = [
  { method: 'GET', path: '/account/private-mode', handle: ({ account }) => privateMode(account) },
  { method: 'PUT', path: '/account/private-mode', handle: setPrivateMode },
  { method: 'GET', path: '/account/enforce-done-deployed', handle: ({ account }) => doneGate(account) },
  { method: 'PUT', path: '/account/enforce-done-deployed', handle: setDoneGate },
];

function privateMode(account: Row<'accounts'>): Reply {
  // Spreading an undefined mode adds nothing, so the nulls stay. An active mode's own fields
  // replace them, which is why it is spread after them.
  const mode = accountMode(account);
  return json({ active: mode !== undefined, until: null, level: null, ...mode, allowed: account.private_allowed });
}

function setPrivateMode({ store, account, body }: AccountCall): Reply {
  const { until, level } = privateModeChange.parse(body);
  // Only switching on the level `private` needs the account's permission. `read_only` is open to
  // every account, and so is switching off, even where private mode is not allowed.
  if (until !== null && level === 'private' && !account.private_allowed) {
    throw new Refusal(403, 'private_mode_denied', 'this account does not allow private mode');
  }
  return privateMode(store.put('accounts', { ...account, private_until: until, private_level: level }));
}

function doneGate(account: Row<'accounts'>): Reply {
  return json({ enabled: account.enforce_done_deployed });
}

function setDoneGate({ store, user, account, body }: AccountCall): Reply {
  // Someone without a role in the account gets an empty text here, which is not in the list. The
  // role is checked before the body is parsed.
  if (!['owner', 'admin'].includes(account.members[user.id] ?? '')) {
    throw new Refusal(403, 'forbidden', 'only owners and admins change this setting');
  }
  return doneGate(store.put('accounts', { ...account, enforce_done_deployed: doneGateChange.parse(body).enabled }));
}
