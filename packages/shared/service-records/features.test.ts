/*
 * Pins the limits of the feature records. Each record gets a valid sample and rows of changes to
 * it, with the issues that a change should raise; a row without issues is a change that the schema
 * accepts.
 */
import { describeRecord } from '../contracts/testing/cases.ts';
import { FeatureLinkScanResult, FeatureSettings, FeatureSummary } from './features.ts';

const id = crypto.randomUUID();

describeRecord('FeatureSummary', FeatureSummary, { overview: 'x'.repeat(1200), why: '', how_it_works: '' }, [
  [{ why: 'x'.repeat(1201) }, 'why: *'],
  [{ more: 1 }, '*'],
]);

const suggestion = { work_item_id: id, feature_id: id, method: 'handoff', confidence: 1 };
/**
 * Exactly as many as the list may hold.
 */
const suggestions = Array(200).fill(suggestion);
describeRecord(
  'FeatureLinkScanResult',
  FeatureLinkScanResult,
  { scanned: 200, linked: 0, suggestions, next_cursor: null },
  [
    [{ scanned: 201 }, 'scanned: *'],
    [{ linked: 0.5 }, 'linked: *'],
    [{ 'suggestions.0.confidence': 1.01 }, 'suggestions.0.confidence: *'],
    [{ more: 1 }],
  ],
);

const settings = { mode: 'assist', source: 'feryl', noun: 'highlight', project_kind: null, context_mode: 'always' };
// A null project_kind passes, but a missing one does not.
describeRecord('FeatureSettings', FeatureSettings, settings, [
  [{ project_kind: undefined }, 'project_kind: *'],
  [{ context_mode: 'suggest' }, 'context_mode: *'],
  [{ more: 1 }],
]);
