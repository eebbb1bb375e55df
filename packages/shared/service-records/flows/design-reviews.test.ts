/*
 * Runs altered reviews through the schemas and compares the whole list of issue texts, so a
 * missing or extra issue fails a row too.
 */
import { expect, test } from 'vitest';
import { issuesOf } from '../../contracts/testing/issues.ts';
import { DesignAlternatives, HumanDesignReview } from './design-reviews.ts';

const first = {
  artifact_id: 'a',
  version_id: '1',
  kind: 'file',
  label: null,
  uri: null,
  media_type: null,
  digest: null,
};
/**
 * Differs from `first` in its version alone, which is enough to count as another alternative.
 */
const second = { ...first, version_id: '2' };
const MISMATCH = 'selected: The selected design must exactly match one reviewed alternative.';

// In the last row the refused digest does not stop the cross-field check, so the digest issue and
// the mismatch both come out.
test.each([
  [[first, second], second, []],
  [[first, second], { ...second, label: 'other' }, [MISMATCH]],
  [[first, second], { ...first, version_id: '3' }, [MISMATCH]],
  [[first, first], first, ['alternatives: Design alternatives must use distinct saved versions.']],
  [[first], first, [expect.stringContaining('alternatives')]],
  [
    [first, second],
    { ...first, digest: 'a'.repeat(64) },
    ['selected.digest: digest must be a lowercase sha256 value', MISMATCH],
  ],
])('review %#', (artifacts, selected, issues) => {
  const alternatives = artifacts.map((artifact) => ({ artifact, notes: '' }));
  expect(issuesOf(HumanDesignReview, { alternatives, selected, rationale: 'clearer' })).toEqual(issues);
});

// A new label leaves the version key as it was. The issue has no path in front because the list
// itself is the parsed value.
test('one saved version is not two alternatives', () => {
  expect(issuesOf(DesignAlternatives, [first, { ...first, label: 'again' }])).toEqual([
    'Design alternatives must have distinct saved versions.',
  ]);
});
