/** What the service tells of a project's features: their summaries, the work linked to them, and their settings. */
import { z } from 'zod';
import { closed, int, list, open, text, Uuid } from '../contracts/fields.ts';
import { FEATURE_NOUN_CHOICES, PROJECT_KINDS } from '../documents/vocabularies.ts';

/**
 * May be empty but not missing. 1200 characters pass and 1201 do not.
 */
const Paragraph = text(0, 1200);

/**
 * Closed, so an extra key is refused, whereas the open records below accept one.
 */
export const FeatureSummary = closed({ overview: Paragraph, why: Paragraph, how_it_works: Paragraph });
export type FeatureSummary = z.output<typeof FeatureSummary>;

/**
 * Bounds both counts and the list of suggestions, so raising it moves all three limits together.
 */
const MAX_SCANNED = 200;
const ScanCount = int(0, MAX_SCANNED);

const LinkSuggestion = open({
  work_item_id: Uuid,
  feature_id: Uuid,
  method: z.enum(['binding', 'handoff', 'embedding']),
  confidence: z.number().min(0).max(1),
});

/**
 * The cursor must be present even when it is null; the reason may be absent but not null.
 */
export const FeatureLinkScanResult = open({
  scanned: ScanCount,
  linked: ScanCount,
  suggestions: list(LinkSuggestion, 0, MAX_SCANNED),
  next_cursor: Uuid.nullable(),
  reason: z.string().optional(),
});
export type FeatureLinkScanResult = z.output<typeof FeatureLinkScanResult>;

/**
 * The two modes have separate vocabularies: "suggest" is valid for mode but not for context_mode.
 */
export const FeatureSettings = open({
  mode: z.enum(['off', 'suggest', 'assist', 'auto']),
  source: z.enum(['feryl', 'project', 'account']),
  noun: z.enum(FEATURE_NOUN_CHOICES),
  project_kind: z.enum(PROJECT_KINDS).nullable(),
  context_mode: z.enum(['always', 'auto', 'off']),
});
export type FeatureSettings = z.output<typeof FeatureSettings>;
