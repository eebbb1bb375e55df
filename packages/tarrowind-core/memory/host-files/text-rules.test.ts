import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { expect, test, vi } from 'vitest';
import { expandHomePath, toDisplayPath } from './display-paths.ts';
import { splitFrontMatter } from './front-matter.ts';
import { rateItemScope } from './item-scope.ts';
import { KeptValues } from './kept-values.ts';
import { firstHeading, subHeadings, titleFromFileName } from './markdown-text.ts';
import { isScrap } from './scraps.ts';
import { contentHash, DistinctKeys, fnv1aHex, slugify } from './text-identity.ts';

test('the hash ignores what editors change unasked, and nothing else', () => {
  expect(contentHash('\uFEFF cafe\u0301 \t\r\n\r\n \r\n\r  two\rthree\n')).toBe(sha256Hex('café\n\n  two\nthree'));
});

test('tags, slugs and distinct keys are as the stored keys have them', () => {
  expect(['abc', 'é'].map(fnv1aHex)).toEqual(['1a47e90b', '6c0b6c44']);
  expect([slugify('¡Café au lait!'), slugify('???'), slugify('one two', 4)]).toEqual([
    'cafe-au-lait',
    'untitled',
    'one',
  ]);
  const keys = new DistinctKeys();
  expect(['k', 'k-3', 'k', 'k', 'k-2'].map((key) => keys.take(key))).toEqual(['k', 'k-3', 'k-2', 'k-4', 'k-2-2']);
});

test('eight characters may be a memory, and four where each is a syllable', () => {
  const memories = ['Use pnpm', '用中文回复', '使用中文', 'サーバー', '한국어로', '用 pnpm', '𠮷野家へ'];
  const scraps = ['Use npm', '✅ Done', 'Готово', '用中文', '✅ 完成', '𠮷𠮷', '用 Go', ''];
  expect([...memories, ...scraps].filter((text) => !isScrap(text))).toEqual(memories);
});

test.each([
  ['/home/robin', '/home/robin/shop', '~'],
  ['/home/robin/shop/a.md', '/home/robin/shop', '~/shop/a.md'],
  ['/home/robin/..dots', null, '~/..dots'],
  ['/srv/shop/docs/a.md', '/srv/shop', '<feryl-root>/docs/a.md'],
  ['/home/robinson/private/a.md', '/srv/shop', '<outside-home>/a.md'],
])('%s with the root %s shows as %s', (path, root, shown) => {
  expect(toDisplayPath(path, '/home/robin', root)).toBe(shown);
});

test('a setting names a folder only by an absolute path or from the home folder', () => {
  const expanded = [' ~ ', '~/a', '/a/../b', 'a', '~other', '', 7].map((value) => expandHomePath(value, '/home'));
  expect(expanded).toEqual(['/home', '/home/a', '/b', null, null, null, null]);
});

test.each([
  ['\uFEFF--- \r\na: 1\r\n---\r\nText', { present: true, data: { a: 1 }, invalid: false, body: 'Text' }],
  ['---\n\n---', { present: true, data: {}, invalid: false, body: '' }],
  ['---\n- a\n---\nText', { present: true, data: null, invalid: true, body: 'Text' }],
  ['---\na: [\n---\nText', { present: true, data: null, invalid: true, body: 'Text' }],
  ['---\n---\nText', { present: false, data: null, invalid: false, body: '---\n---\nText' }],
  ['---\na: 1\n--- no', { present: false, data: null, invalid: false, body: '---\na: 1\n--- no' }],
])('front matter of %j', (text, expected) => {
  expect(splitFrontMatter(text)).toEqual(expected);
});

test('front matter may repeat values and have any Markdown, and a list of itself takes no time', () => {
  const read = (block: string) => splitFrontMatter(`---\n${block}\n---\n`);
  const prose = 'Be **bold**. '.repeat(99).trim();
  expect(read(`a: &a todo\nb: [${'*a, '.repeat(99)}]`).data).toEqual({ a: 'todo', b: Array(99).fill('todo') });
  expect(read(`a: ${prose}`).data).toEqual({ a: prose });
  const { user } = process.cpuUsage();
  expect(read(`a: &a [${'*a, '.repeat(300)}]`).invalid).toBe(true);
  expect(read(`a: &a [${'*a, '.repeat(100)}${'[], '.repeat(3000)}]`).invalid).toBe(false);
  const merged = Array.from({ length: 24 }, (_, at) => `a${at + 1}: &a${at + 1} {!!merge <<: [*a${at}, *a${at}]}`);
  expect(read(`a0: &a0 {x: 1}\n${merged.join('\n')}`).invalid).toBe(false);
  expect(read(`a: ${'{? ['.repeat(200)}a${']}'.repeat(200)}`).invalid).toBe(false);
  const lists = Array.from({ length: 30 }, (_, at) => `a${at + 1}: &a${at + 1} [*a${at}, *a${at}]`);
  expect(read(`a0: &a0 [x]\n${lists.join('\n')}\n? *a30\n: 1`).invalid).toBe(false);
  expect(process.cpuUsage().user - user).toBeLessThan(3_000_000);
});

test('finds headings, and makes a title of a file name', () => {
  const text = '#tag\r\n## Two ##\r\n# One #\r\n### Three\r\n#### Four\r\n#\r\nText';
  expect([firstHeading(text), firstHeading(text, 2), firstHeading('#\nText')]).toEqual(['One', 'Two', null]);
  expect(subHeadings(text)).toEqual(['Two', 'Three']);
  expect(['a\\fix_the--cache.PLAN.md', '_.md'].map(titleFromFileName)).toEqual(['fix the cache', '_.md']);
});

test.each([
  ['/srv/shop/', 'Deploy the SHOP.', 'suggested'],
  ['/srv/shop', 'Deploy shop-front and the workshop', 'unscoped'],
  ['/srv/db', 'Back up the db', 'unscoped'],
  ['/srv/db', 'Back up /srv/db', 'suggested'],
  ['C:\\work\\db', 'See C:/work/db/a.ts', 'suggested'],
  ['/srv/c++ (old)', 'Port c++ (old) first', 'suggested'],
  ['/srv/a.b', 'About axb', 'unscoped'],
  ['/', 'Any /path', 'unscoped'],
])('for the workspace %s, "%s" is %s', (root, body, scope) => {
  expect(rateItemScope({ body, inWorkspace: false }, { root })).toBe(scope);
});

test('a scope stays under its ceiling', () => {
  expect(rateItemScope({ body: '', inWorkspace: true }, { root: '/srv/shop', ceiling: 'suggested' })).toBe('suggested');
});

test('a kept value stays while passes ask for it, and goes when none does', () => {
  vi.useFakeTimers();
  const kept = new KeptValues<number>();
  kept.set('asked', 1);
  kept.set('forgotten', 2);
  for (let pass = 0; pass < 8; pass++) {
    vi.advanceTimersByTime(15 * 60_000);
    expect(kept.get('asked')).toBe(1);
  }
  expect(kept.get('forgotten')).toBeUndefined();
});
