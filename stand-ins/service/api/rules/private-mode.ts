import type { Row } from '../../data/tables.ts';

type Account = Row<'accounts'>;
/** The value of a request's `Vextal-Private` header. */
type Asked = string | string[] | undefined;

export type PrivateLevel = Account['private_level'];

/** The account's own mode while it lasts. */
export function accountMode(account: Account): { until: string; level: PrivateLevel } | undefined {
  const { private_until: until, private_level: level } = account;
  if (until === null || (level === 'private' && !account.private_allowed)) return undefined;
  return until === 'infinity' || Date.parse(until) > Date.now() ? { until, level } : undefined;
}

/** The stricter of the account's mode and the one that the session asks for. */
export function activeMode(account: Account, asked: Asked): PrivateLevel | undefined {
  if (asked === '1' && account.private_allowed) return 'private';
  return accountMode(account)?.level ?? (asked === 'read-only' ? 'read_only' : undefined);
}

export function privateHeaders(account: Account, asked: Asked): Record<string, string> {
  if (asked === '1' && !account.private_allowed) return { 'Vextal-Private-Until': 'denied' };
  const mode = accountMode(account);
  return mode ? { 'Vextal-Private-Until': mode.until, 'Vextal-Private-Level': mode.level } : {};
}
