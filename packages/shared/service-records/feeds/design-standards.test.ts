/*
 * Covers the address check alone, then the rule that ties a design value's type to its fields, and
 * last the change entry, where the address check runs against the entry's platform.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { DesignStandardChangeEntry, DesignValue, isOfficialSourceUrl } from './design-standards.ts';

const RELEASES = 'https://github.com/material-components/material-components-android/releases';

// The parser lowers the host's case and drops port 443, so the second address passes. It also
// resolves "/blog/../other" to "/other", which leaves the prefix.
test.each([
  ['https://www.w3.org/TR/WCAG22/#target-size', true],
  ['HTTPS://WWW.W3.ORG:443/TR/WCAG22/', true],
  ['https://web.dev/static/blog/feed.xml', true],
  ['https://web.dev/blog/baseline', true],
  ['https://www.w3.org/TR/WCAG22/more', false],
  ['https://web.dev/blog/baseline?a=1', false],
  ['https://web.dev/blog/../other', false],
  ['https://web.dev/blogger', false],
  ['https://me@web.dev/blog/baseline', false],
  ['http://web.dev/blog/baseline', false],
  ['web.dev/blog/baseline', false],
])('%s is official: %s', (address, official) => {
  expect(isOfficialSourceUrl(address)).toBe(official);
});

const value = { type: 'number', number: 0, unit: 'dp', token: null };
/**
 * Clears what the number sample fills in, so that a token or boolean can be valid.
 */
const noNumber = { number: null, unit: null };
const MIXED = 'Supply only the chosen value type.';

// With only the unit cleared, the sample's number 0 remains and still counts as supplied.
describeRecord('DesignValue', DesignValue, value, [
  [{ token: 'a' }, MIXED],
  [{ unit: null }, MIXED],
  [{ ...noNumber, type: 'token', token: '#ff00aa' }],
  [{ ...noNumber, type: 'token' }, MIXED],
  [{ type: 'token', token: 'a', unit: null }, MIXED],
  [{ ...noNumber, type: 'token', token: 'a b' }, 'token: *'],
  [{ ...noNumber, type: 'boolean', token: 'false' }],
  [{ ...noNumber, type: 'boolean', token: 'yes' }, MIXED],
]);

const citation = { url: `${RELEASES}/tag/1.12.0`, title: '' };
const entry = {
  kind: 'component_change',
  platform: 'android',
  component: 'touch-target',
  value,
  spec_version: '1.12',
  id: crypto.randomUUID(),
  summary: '',
  published_at: 'today',
  citations: [citation],
};
const UNOFFICIAL = 'Use configured official sources only.';

// The sample's citation is official for Android only, so changing the platform is enough to refuse
// it. "nowhere" raises two issues, because the source check still runs after the URL format fails.
describeRecord('DesignStandardChangeEntry', DesignStandardChangeEntry, entry, [
  [{ platform: 'web' }, UNOFFICIAL],
  [{ 'citations.1': { url: 'nowhere', title: '' } }, 'citations.1.url: *', UNOFFICIAL],
  [{ citations: Array(5).fill(citation) }, 'citations: *'],
  [{ component: 'a', spec_version: ' ' }, 'component: *', 'spec_version: *'],
  [{ more: 1 }, '*'],
]);
