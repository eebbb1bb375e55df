/*
 * Checks withPage on plain records, without a page or a host: how messages are merged and when a
 * pending one counts as delivered.
 */
import { expect, test } from 'vitest';
import { messageOf, pageOf } from '../testing/role-records.ts';
import { unread, withPage } from './pages.ts';

const fresh = unread({ approvalId: 'role', handoffId: 'live', name: 'Developer', readOnly: false });

test('a known message keeps its place, and only the last hundred are kept', () => {
  const messages = Array.from({ length: 100 }, (_, index) => messageOf(`${index}`));
  // 101 distinct ids are left after merging, so message 0 falls out. Message 1 takes its new body
  // in its old place and so comes first.
  const read = withPage({ ...fresh, messages }, pageOf([messageOf('new'), messageOf('1', { body: 'again' })]));
  expect(read.messages.map(({ body }) => body)).toEqual(['again', ...messages.slice(2).map(({ body }) => body), 'new']);
});

test('a message is delivered only once the person’s very words are shown under its id', () => {
  const pending = { id: 'mine', body: 'Hello' };
  // Each of the first three misses one condition: the author, the body, then the id.
  const shown = [
    messageOf('mine', { body: 'Hello' }),
    messageOf('mine', { author: 'human', source: 'local' }),
    messageOf('other', { author: 'human', source: 'local', body: 'Hello' }),
    messageOf('mine', { author: 'human', source: 'local', body: 'Hello' }),
  ];
  expect(shown.map((message) => withPage({ ...fresh, pending }, pageOf([message])).pending)).toEqual([
    ...[pending, pending, pending],
    null,
  ]);
});
