import { closed, int, list, open, text, trimmedText, Uuid } from '@tarrowind/shared/contracts/fields.ts';
import { FEATURE_NOUN_CHOICES, PROJECT_KINDS } from '@tarrowind/shared/documents/vocabularies.ts';
import { z } from 'zod';

const Paragraph = text(0, 1200);

export const FeatureSummary = closed({ overview: Paragraph, why: Paragraph, how_it_works: Paragraph });
export type FeatureSummary = z.output<typeof FeatureSummary>;

/** What tells the service which feature a piece of work belongs to. */
export const FeatureBindingHint = open({
  session_id: trimmedText(1, 256).nullish(),
  git_branch: trimmedText(1, 300).nullish(),
  feature_id: Uuid.nullish(),
});
export type FeatureBindingHint = z.output<typeof FeatureBindingHint>;

const MAX_SCANNED = 200;
const ScanCount = int(0, MAX_SCANNED);

const LinkSuggestion = open({
  work_item_id: Uuid,
  feature_id: Uuid,
  method: z.enum(['binding', 'handoff', 'embedding']),
  confidence: z.number().min(0).max(1),
});

export const FeatureLinkScanResult = open({
  scanned: ScanCount,
  linked: ScanCount,
  suggestions: list(LinkSuggestion, 0, MAX_SCANNED),
  next_cursor: Uuid.nullable(),
  reason: z.string().optional(),
});
export type FeatureLinkScanResult = z.output<typeof FeatureLinkScanResult>;

export const FeatureSettings = open({
  mode: z.enum(['off', 'suggest', 'assist', 'auto']),
  source: z.enum(['feryl', 'project', 'account']),
  noun: z.enum(FEATURE_NOUN_CHOICES),
  project_kind: z.enum(PROJECT_KINDS).nullable(),
  context_mode: z.enum(['always', 'auto', 'off']),
});
export type FeatureSettings = z.output<typeof FeatureSettings>;
