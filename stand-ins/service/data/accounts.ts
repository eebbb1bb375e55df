import type { Store } from './store.ts';
import type { Row } from './tables.ts';

/** The accounts that the user is a member of right now. */
export function accountsOf(store: Store, userId: string): Row<'accounts'>[] {
  return store.list('accounts').filter((account) => Object.hasOwn(account.members, userId));
}
