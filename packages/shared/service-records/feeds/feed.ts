/** The service's feeds: short entries, with citations, about changes that concern an account. */
import { z } from 'zod';
import { FeedKey } from '../../contracts/feed-sources.ts';
import { AnyMap, closed, int, list, SafeCount, text, trimmedText, Uuid } from '../../contracts/fields.ts';

export const FEED_FORMAT = 'vextal.feed.v1';
export const FEED_JOB_KINDS = ['workflow_run', 'model_watch_match', 'model_watch_digest'] as const;

export const FeedSeverity = z.enum(['info', 'notable', 'action']);
export type FeedSeverity = z.output<typeof FeedSeverity>;

export const FeedCitation = closed({
  // The URL check comes last because it trims the text.
  url: text(0, 2048).startsWith('https://', 'Citations must be https').check(z.url()),
  title: trimmedText(1, 300),
});
export type FeedCitation = z.output<typeof FeedCitation>;

/** What a producer submits. */
export const FeedEntryInput = closed({
  dedupe_key: trimmedText(1, 300),
  kind: z.string().regex(/^[a-z][a-z_]{1,39}$/),
  severity: FeedSeverity,
  title: trimmedText(1, 200),
  summary: text(0, 600).default(''),
  body_md: text(0, 2000).default(''),
  citations: list(FeedCitation, 1, 20),
  details: AnyMap.default({}),
  subjects: AnyMap.default({}),
  project_id: Uuid.nullable().default(null),
  receipt: AnyMap.optional(),
});
export type FeedEntryInput = z.output<typeof FeedEntryInput>;

/** A published entry as it is read. */
export const FeedEntry = closed({
  id: Uuid,
  kind: z.string(),
  severity: FeedSeverity,
  title: z.string(),
  summary: z.string(),
  body_md: z.string(),
  citations: list(FeedCitation),
  details: AnyMap,
  subjects: AnyMap,
  project_id: Uuid.nullable(),
  producer: z.enum(['workflow', 'lane']),
  content_sha256: z.string(),
  /** The entry that this one replaces. */
  supersedes_id: Uuid.nullable(),
  published_at: z.string(),
  unread: z.boolean(),
});
export type FeedEntry = z.output<typeof FeedEntry>;

export const FeedDescriptor = closed({
  key: FeedKey,
  title: z.string(),
  audience: z.enum(['global', 'account']),
  entry_schema: z.string(),
  manifest_version: int(1),
  unread: SafeCount,
});
export type FeedDescriptor = z.output<typeof FeedDescriptor>;

export const FeedPage = closed({
  format: z.literal(FEED_FORMAT),
  feed: FeedDescriptor,
  entries: list(FeedEntry),
  /** The cursor of the next page. */
  next_since: z.string().nullable(),
  generated_at: z.string(),
});
export type FeedPage = z.output<typeof FeedPage>;

export const FeedJobReceipt = closed({
  version: z.literal(1),
  kind: z.enum(FEED_JOB_KINDS),
  job_key: text(1, 200),
  account_id: Uuid,
  /** Which delivery of the job this is. */
  delivery: int(1),
});
export type FeedJobReceipt = z.output<typeof FeedJobReceipt>;
