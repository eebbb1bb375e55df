/*
 * Each test first shows that a sound value passes, so that a refusal can only come from the one
 * thing changed.
 */
import { expect, test } from 'vitest';
import { FeedSource, FeedSourceConfig } from './feed-sources.ts';

test.each(['http://news.example', 'https://me:pw@news.example', 'https://news.example/#top', 'news'])(
  '%s is no feed source',
  (url) => {
    const source = { label: 'News', category: 'official' };
    expect(FeedSource.safeParse({ ...source, url: 'https://news.example/feed' }).success).toBe(true);
    expect(() => FeedSource.parse({ ...source, url })).toThrow('Use a public HTTPS feed URL');
  },
);

test('the sources of a feed keep their limits', () => {
  const source = { url: 'https://news.example/feed', label: 'News', category: 'community' };
  // Ten topics and four sources are the most that is allowed.
  const sound = { topics: Array(10).fill('ai'), sources: Array(4).fill(source) };
  // ` a ` has three characters but only one once trimmed, below the least of two.
  const spoilt = [{ more: 1 }, { topics: [' a '] }, { topics: [] }, { sources: Array(5).fill(source) }];
  expect(FeedSourceConfig.parse(sound)).toEqual(sound);
  expect(spoilt.filter((change) => FeedSourceConfig.safeParse({ ...sound, ...change }).success)).toEqual([]);
});
