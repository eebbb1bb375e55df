import { accountsOf } from '../data/accounts.ts';
import { json, type Route } from '../http/route.ts';
import type { Service } from '../service.ts';
import { API_PATH, signedInUser } from './rules/access.ts';

/** The profile: the one endpoint that names no account. */
export function meRoute(service: Service): Route {
  return {
    method: 'GET',
    path: `${API_PATH}/me`,
    handle: async (call) => {
      const user = await signedInUser(service, call);
      return json({
        user_id: user.id,
        auth0_sub: user.subject,
        email: user.email,
        display_name: user.display_name,
        default_account_id: user.default_account_id,
        accounts: accountsOf(service.store, user.id).map(({ id, name, kind, tier, members }) => ({
          id,
          name,
          kind,
          tier,
          role: members[user.id],
        })),
      });
    },
  };
}
