import { text, trimmedText } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';

export const FeedSource = z.strictObject({
  url: text(0, 2048, z.url()).refine(isPlainHttpsUrl, 'Use a public HTTPS feed URL'),
  label: trimmedText(1, 120),
  category: z.enum(['official', 'community']),
  format: z.enum(['feed', 'github_releases', 'page']).optional(),
});
export type FeedSource = z.infer<typeof FeedSource>;

export const FeedSourceConfig = z.strictObject({
  topics: z.array(trimmedText(2, 100)).min(1).max(10),
  sources: z.array(FeedSource).min(1).max(4),
});
export type FeedSourceConfig = z.infer<typeof FeedSourceConfig>;

function isPlainHttpsUrl(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'https:' && !url.username && !url.password && !url.hash;
}
