/** The library's saved sources: their kinds, places inside them, the mentions found there, and research documents. */
import { z } from 'zod';
import {
  BoundedId,
  BoundedUrl,
  closed,
  int,
  JsonObject,
  list,
  NamespacedId,
  oneOf,
  refuse,
  SafeCount,
  Sha256Digest,
  text,
  Uuid,
} from '../../contracts/fields.ts';

/**
 * Wider than the kinds a capture accepts: jira, slack, github, code and dataset can be stored and
 * retrieved but not requested through CaptureRequest.
 */
export const ResourceKind = z.enum([
  'markdown',
  'text',
  'webpage',
  'youtube',
  'pdf',
  'document',
  'image',
  'audio',
  'video',
  'jira',
  'slack',
  'github',
  'code',
  'dataset',
]);
export type ResourceKind = z.output<typeof ResourceKind>;

/**
 * Fields common to a mention inside a chunk and a mention in a scan result. Both schemas spread
 * them, so a change here alters both records.
 */
const mention = { kind: z.enum(['ticket', 'url', 'named_mention']), text: text(2, 256) };

/**
 * The end offset must lie beyond the start, so 0 to 5 passes and 5 to 5 does not. That is also why
 * the end has a minimum of 1. The rule belongs to the pair, so its issue is reported on the
 * mention and not on either offset.
 */
export const SourceMention = closed({ ...mention, start_offset: int(0, 32_000), end_offset: int(1, 32_000) }).refine(
  ({ start_offset, end_offset }) => end_offset > start_offset,
  'A mention must cover an exact nonempty source span',
);
export type SourceMention = z.output<typeof SourceMention>;

export const ChunkMentions = closed({
  chunk_id: Uuid,
  content_sha256: Sha256Digest,
  mentions: list(SourceMention, 0, 16),
});
export type ChunkMentions = z.output<typeof ChunkMentions>;

/**
 * The kind selects which members are allowed, and the rules below then compare members within that
 * kind. Lines and pages count from 1, whereas offsets and milliseconds may be 0. The limits on
 * single fields cannot express an order between two of them, which is why the refinement is
 * needed.
 */
export const SourceLocator = oneOf('kind', {
  whole: {},
  line: { start_line: int(1), end_line: int(1) },
  page: { page: int(1), start_offset: SafeCount.optional(), end_offset: SafeCount.optional() },
  time: { start_ms: SafeCount, end_ms: SafeCount },
  web: {
    url: BoundedUrl,
    selector: text(1, 2048).optional(),
    fragment: text(1, 2048).optional(),
    text_quote: text(1, 2048).optional(),
  },
  region: {
    page: int(1).optional(),
    x: z.number(),
    y: z.number(),
    width: z.number().positive(),
    height: z.number().positive(),
  },
  external: { provider: NamespacedId, item_id: BoundedId, subpath: text(1, 2048).optional() },
}).superRefine((at, context) => {
  if (at.kind === 'line' && at.end_line < at.start_line) {
    refuse(context, ['end_line'], 'end_line must be greater than or equal to start_line');
  }
  // Both offsets are optional, and the order is checked only when both are given. The tests
  // against undefined let a start of 0 take part; a truthiness test would skip it.
  if (
    at.kind === 'page' &&
    at.end_offset !== undefined &&
    at.start_offset !== undefined &&
    at.end_offset < at.start_offset
  ) {
    refuse(context, ['end_offset'], 'end_offset must be greater than or equal to start_offset');
  }
  // A moment is allowed, as with 0 to 0; only an end before its start is refused.
  if (at.kind === 'time' && at.end_ms < at.start_ms) {
    refuse(context, ['end_ms'], 'end_ms must be greater than or equal to start_ms');
  }
  // Any one of the three is enough to find the place in the page. The ?? operator passes over a
  // missing member but not an empty string, so an empty selector is left to its own length limit
  // and causes a single issue. The refusal names no field because none of the three is more at
  // fault than the others.
  if (at.kind === 'web' && (at.selector ?? at.fragment ?? at.text_quote) === undefined) {
    refuse(context, [], 'web locators require a selector, fragment, or text quote');
  }
});
export type SourceLocator = z.output<typeof SourceLocator>;

/** What the scan of one version of a resource found. */
export const ResourceMentionsResult = closed({
  version: z.literal(1),
  resource_id: Uuid,
  resource_version_id: Uuid,
  status: z.enum(['queued', 'processing', 'partial', 'unavailable', 'failed']),
  truncated: z.boolean(),
  mentions: list(closed({ ...mention, chunk_id: Uuid, locator: SourceLocator, excerpt: text(0, 2000) }), 0, 64),
});
export type ResourceMentionsResult = z.output<typeof ResourceMentionsResult>;

/** One document of a public research provider. */
export const ResearchDocument = closed({
  provider: z.enum(['pubmed', 'crossref', 'openalex', 'openfda', 'clinicaltrials.gov']),
  external_id: text(1, 512),
  title: text(1, 500),
  canonical_url: BoundedUrl,
  retrieval_url: BoundedUrl,
  coverage: z.enum(['full_text', 'abstract', 'registry_protocol', 'regulatory_record']),
  rights_basis: z.enum([
    'open_access_license',
    'provider_api_abstract',
    'public_registry_record',
    'us_government_public_record',
  ]),
  license_label: text(0, 512).nullable(),
  license_url: z.url().nullable(),
  content: text(1, 500_000),
  provenance: JsonObject,
  passages: list(closed({ heading: text(0, 500), text: text(1, 6000), locator: JsonObject }), 1, 512),
});
export type ResearchDocument = z.output<typeof ResearchDocument>;
