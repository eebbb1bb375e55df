/*
 * Checks what a producer may submit, how a published page reads, and the job receipt. The same
 * content serves as submitted input and, with more fields, as a published entry.
 */
import { expect, test } from 'vitest';
import { deeplyNested, describeRecord } from '../../contracts/testing/cases.ts';
import { FeedEntryInput, FeedJobReceipt, FeedPage } from './feed.ts';

const id = crypto.randomUUID();
const content = {
  kind: 'price_change',
  severity: 'info',
  title: 'Cheaper',
  citations: [{ url: 'https://a.example', title: 'A' }],
};
const input = { dedupe_key: 'a', ...content };
/**
 * The input schema fills these in by itself. A published entry has no defaults, so the page sample
 * must spell them out.
 */
const defaults = { summary: '', body_md: '', details: {}, subjects: {}, project_id: null };
const NOT_HTTPS = 'citations.0.url: Citations must be https';

test('an input is read with its defaults, and without a receipt', () => {
  // The strict comparison would also notice a receipt key set to undefined, and the padded title
  // shows that trimming happens.
  expect(FeedEntryInput.parse({ ...input, title: ' Cheaper ' })).toStrictEqual({ ...input, ...defaults });
});

describeRecord('FeedEntryInput', FeedEntryInput, input, [
  [{ 'citations.0.url': 'http://a.example' }, NOT_HTTPS],
  [{ 'citations.0.url': ' https://a.example' }, NOT_HTTPS],
  [{ 'citations.0.url': 'https://' }, 'citations.0.url: *'],
  [{ citations: [] }, 'citations: *'],
  [{ title: '  ' }, 'title: *'],
  [{ details: [] }, 'details: *'],
  [{ details: deeplyNested(10_000) }],
]);

const published = { id, producer: 'lane', content_sha256: '', supersedes_id: null, published_at: '', unread: true };
const page = {
  format: 'vextal.feed.v1',
  feed: { key: 'model-watch', title: 'Models', audience: 'global', entry_schema: 'a', manifest_version: 1, unread: 0 },
  entries: [{ ...content, ...defaults, ...published }],
  next_since: null,
  generated_at: 'now',
};

describeRecord('FeedPage', FeedPage, page, [
  [{ format: 'vextal.feed.v2' }, 'format: *'],
  [{ 'feed.key': 'a', 'feed.manifest_version': 0 }, 'feed.key: *', 'feed.manifest_version: *'],
  [{ 'entries.0.summary': undefined }, 'entries.0.summary: *'],
]);

describeRecord(
  'FeedJobReceipt',
  FeedJobReceipt,
  { version: 1, kind: 'workflow_run', job_key: 'a', account_id: id, delivery: 1 },
  [[{ delivery: 0 }, 'delivery: *']],
);
