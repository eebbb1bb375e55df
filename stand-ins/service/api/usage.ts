/** The two numbers on the home screen: unread updates and tokens saved. */
import { z } from 'zod';
import { json, type Reply } from '../http/route.ts';
import type { AccountCall, Endpoint } from './rules/access.ts';

/**
 * Query values arrive as text and are turned into numbers here: "7" becomes 7, and without `days`
 * it is 30. Fractions and values outside 0 to 3650 are refused.
 */
const reportQuery = z.object({ days: z.coerce.number().int().min(0).max(3650).default(30) });

export const usageEndpoints: Endpoint[] = [
  { method: 'GET', path: '/feeds', handle: listFeeds },
  { method: 'GET', path: '/report', handle: report },
];

function listFeeds({ store, account }: AccountCall): Reply {
  return json({ feeds: store.list('feeds', { account_id: account.id }) });
}

function report({ store, account, query }: AccountCall): Reply {
  const { days } = reportQuery.parse(query);
  const since = new Date(Date.now() - days * 24 * 60 * 60 * 1000).toISOString();
  // Comparing texts works because ISO times in UTC sort like the moments they name. This holds
  // only while `created_at` has the format of `toISOString`.
  const audits = store.list('audits', { account_id: account.id }).filter(({ created_at }) => created_at >= since);
  const saved = audits.reduce((sum, { tokens_saved }) => sum + tokens_saved, 0);
  return json({ days, resolves: audits.length, tokens_saved_estimate: saved });
}
