import { text, trimmedText, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { FEATURE_NOUN_CHOICES, PROJECT_KINDS } from '@tarrowind/shared/documents/vocabularies.ts';
import { z } from 'zod';

const Paragraph = text(0, 1200);

export const FeatureSummary = z.strictObject({ overview: Paragraph, why: Paragraph, how_it_works: Paragraph });
export type FeatureSummary = z.infer<typeof FeatureSummary>;

/** What tells the service which feature a piece of work belongs to. */
export const FeatureBindingHint = z.object({
  session_id: trimmedText(1, 256).nullish(),
  git_branch: trimmedText(1, 300).nullish(),
  feature_id: Uuid.nullish(),
});
export type FeatureBindingHint = z.infer<typeof FeatureBindingHint>;

const MAX_SCANNED = 200;
const ScanCount = z.int().min(0).max(MAX_SCANNED);

const LinkSuggestion = z.object({
  work_item_id: Uuid,
  feature_id: Uuid,
  method: z.enum(['binding', 'handoff', 'embedding']),
  confidence: z.number().min(0).max(1),
});

export const FeatureLinkScanResult = z.object({
  scanned: ScanCount,
  linked: ScanCount,
  suggestions: z.array(LinkSuggestion).max(MAX_SCANNED),
  next_cursor: Uuid.nullable(),
  reason: z.string().optional(),
});
export type FeatureLinkScanResult = z.infer<typeof FeatureLinkScanResult>;

export const FeatureSettings = z.object({
  mode: z.enum(['off', 'suggest', 'assist', 'auto']),
  source: z.enum(['feryl', 'project', 'account']),
  noun: z.enum(FEATURE_NOUN_CHOICES),
  project_kind: z.enum(PROJECT_KINDS).nullable(),
  context_mode: z.enum(['always', 'auto', 'off']),
});
export type FeatureSettings = z.infer<typeof FeatureSettings>;
