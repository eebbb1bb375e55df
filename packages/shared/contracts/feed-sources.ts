/** Which feed is meant, and where its entries are collected from. */
import { z } from 'zod';
import { closed, list, text, trimmedText } from './fields.ts';

/**
 * Two to 63 characters, since the first is matched apart from the rest: `a` is too short, and `-a`
 * begins wrongly.
 */
export const FeedKey = z.string().regex(/^[a-z0-9][a-z0-9-]{1,62}$/);

export const FeedSource = closed({
  url: text(0, 2048, z.url()).refine(isPlainHttpsUrl, 'Use a public HTTPS feed URL'),
  label: trimmedText(1, 120),
  category: z.enum(['official', 'community']),
  format: z.enum(['feed', 'github_releases', 'page']).optional(),
});
export type FeedSource = z.output<typeof FeedSource>;

export const FeedSourceConfig = closed({
  topics: list(trimmedText(2, 100), 1, 10),
  sources: list(FeedSource, 1, 4),
});
export type FeedSourceConfig = z.output<typeof FeedSourceConfig>;

/**
 * `URL.parse` gives null for what is no address, where the constructor would throw; `news` thus
 * ends as false and gets the message of the refinement.
 */
function isPlainHttpsUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && !url.username && !url.password && !url.hash;
}
