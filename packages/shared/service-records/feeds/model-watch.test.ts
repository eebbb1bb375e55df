/*
 * Runs one sample through the kinds of change, then tests the match that carries the evidence.
 * Changes are laid over the news sample, which supplies the authority that the other kinds need
 * too.
 */
import { describeRecord } from '../../contracts/testing/cases.ts';
import { ModelWatchChange, ModelWatchMatch } from './model-watch.ts';

/**
 * Leaves out cache_write, which may be missing, while output has to be there even as null.
 */
const prices = { input: 3, output: null, cache_read: null };
const priceChange = { kind: 'price_change', vendor: '', model: 'm-1', before: null, after: prices, effective_at: null };
const release = { kind: 'tool_release', vendor: 'v', tool: 'npm:@scope/cli', version: '2', breaking: [] };

// A model is refused on news, which has only a vendor. Times must be in UTC: an offset of +01:00
// fails where Z passes.
describeRecord('ModelWatchChange', ModelWatchChange, { kind: 'news', authority: 'reported', vendor: null }, [
  [{ model: 'm-1' }, '*'],
  [{ authority: undefined }, 'authority: *'],
  [priceChange],
  [{ ...priceChange, after: undefined }, 'after: *'],
  [{ ...priceChange, effective_at: '2030-01-01T00:00:00+01:00' }, 'effective_at: *'],
  [{ kind: 'new_model', vendor: 'v', model: 'm-2', family: null, predecessor: 'm-1', prices }],
  [{ kind: 'retirement', vendor: 'v', model: 'm-1', retire_at: '2030-01-01T00:00:00Z', replacement: null }],
  [release],
  [{ ...release, kind: 'breaking_change', tool: '@scope/cli' }, 'tool: *'],
]);

const used = { model: 'm-1', tokens_30d: 0 };
/**
 * Holds the full 20 models, so adding index 20 exceeds the limit.
 */
const match = {
  kind: 'deprecation',
  change_entry_id: crypto.randomUUID(),
  evidence: {
    models_used: Array(20).fill(used),
    monthly_cost_delta_usd: -1.5,
    files: [{ repo: 'a', path: 'b' }],
    workflows: [{ id: crypto.randomUUID(), title: '' }],
    host_versions: [{ tool: 'cli', version: '2' }],
  },
};

describeRecord('ModelWatchMatch', ModelWatchMatch, match, [
  [{ 'evidence.models_used.20': used }, 'evidence.models_used: *'],
  [{ kind: 'rumour' }, 'kind: *'],
]);
