/*
 * Holds the brand kit to its colour, font and default rules. The table changes one good kit and
 * names the issues expected, while the last test compares the whole parsed result, since defaults
 * and dropped keys show only there.
 */
import { expect, test } from 'vitest';
import { describeRecord } from '../../contracts/testing/cases.ts';
import { BrandKit } from './brand-kit.ts';

const BAD_HEX = 'colors.0.hex: expected #RGB, #RRGGBB, or #RRGGBBAA';
const kit = {
  name: 'Acme',
  colors: [{ role: 'primary', name: 'Sea', hex: '#0aF' }],
  typography: { body: { family: 'Inter', weights: [100, 900], source_url: null } },
};

// Four and five hex digits are refused between the accepted three and six. The good weights are
// the two ends of the range; 950 lies above it, and 450.5 is no integer.
describeRecord('BrandKit', BrandKit, kit, [
  [{ colors: undefined, typography: undefined }],
  [{ name: '' }, 'name: *'],
  [{ 'colors.0.hex': '#00AAff' }],
  [{ 'colors.0.hex': '#00aaff80' }],
  [{ 'colors.0.hex': '#00af' }, BAD_HEX],
  [{ 'colors.0.hex': '#00aaf' }, BAD_HEX],
  [{ 'colors.0.hex': '00aaff' }, BAD_HEX],
  [{ 'typography.body.weights': [950, 450.5] }, 'typography.body.weights.0: *', 'typography.body.weights.1: *'],
  [{ 'typography.body.source_url': 'fonts/inter' }, 'typography.body.source_url: *'],
]);

test('fills in defaults and drops unknown keys at every level', () => {
  const given = {
    name: 'Acme',
    typography: { mono: { family: 'Mono' }, display: {} },
    logos: { favicon: { storage_path: '', size: 16 } },
    imagery: [{ label: 'Coast' }],
  };
  // display is no known typeface slot, so it is dropped and its missing family raises no issue.
  // The empty storage_path is kept.
  expect(BrandKit.parse(given)).toEqual({
    name: 'Acme',
    typography: { mono: { family: 'Mono', weights: [] } },
    logos: { favicon: { storage_path: '', alt: '' } },
    imagery: [{ label: 'Coast', description: '' }],
  });
});
