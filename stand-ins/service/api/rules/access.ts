/** Who may call the API: the token, the finished set-up, the membership and the account's private mode. */
import { buildSettings } from '@tarrowind/shared/build-settings.ts';
import type { Row } from '../../data/tables.ts';
import { type Call, Refusal, type Reply, type Route, replyOrRefusal } from '../../http/route.ts';
import type { Service } from '../../service.ts';
import { activeMode, type PrivateLevel, privateHeaders } from './private-mode.ts';

export const API_PATH = new URL(buildSettings.apiBaseUrl).pathname;

export interface AccountCall extends Call, Service {
  /** The path's variable segment. */
  id: string;
  user: Row<'users'>;
  account: Row<'accounts'>;
  /** The mode in force for this call, from the account or from the session's own header. */
  mode: PrivateLevel | undefined;
}

/** An endpoint that acts for one account. */
export interface Endpoint {
  method: string;
  /** Below the API's base. */
  path: string;
  /** What it stores. Private mode refuses both; read-only mode refuses "memory". */
  writes?: 'work' | 'memory';
  handle(call: AccountCall): Reply | Promise<Reply>;
}

export async function signedInUser({ tokens }: Service, call: Call): Promise<Row<'users'>> {
  const token = /^Bearer (.+)$/.exec(call.headers.authorization ?? '')?.[1];
  const user = token && (await tokens.verify(token))?.user;
  if (!user) throw new Refusal(401, 'unauthorized', 'missing, invalid or expired access token');
  if (!user.setup_finished)
    throw new Refusal(403, 'no_profile', 'no Vextal profile for this user — sign in to the web app first');
  return user;
}

/** The route that lets only members reach the endpoint, and tells them of private mode in every reply. */
export function accountRoute(service: Service, endpoint: Endpoint): Route {
  return {
    method: endpoint.method,
    path: API_PATH + endpoint.path,
    handle: async (call, id) => {
      const user = await signedInUser(service, call);
      const account = service.store.get(
        'accounts',
        String(call.headers['vextal-account-id'] ?? user.default_account_id),
      );
      if (!account || !Object.hasOwn(account.members, user.id)) {
        throw new Refusal(403, 'not_member', 'not a member of this account');
      }
      const asked = call.headers['vextal-private'];
      const mode = activeMode(account, asked);
      const reply = await replyOrRefusal(() => {
        refuseForbiddenWrite(endpoint, mode);
        return endpoint.handle({ ...call, ...service, id, user, account, mode });
      });
      // Read again: the endpoint may just have switched the mode.
      const headers = privateHeaders(service.store.get('accounts', account.id) ?? account, asked);
      return { ...reply, headers: { ...reply.headers, ...headers } };
    },
  };
}

function refuseForbiddenWrite({ writes }: Endpoint, mode: PrivateLevel | undefined): void {
  if (mode === 'private' && writes) throw new Refusal(423, 'private_mode', 'private mode is on');
  if (mode === 'read_only' && writes === 'memory') throw new Refusal(423, 'read_only_mode', 'read-only mode is on');
}
