/*
 * Checks that the project kind sets the wording of the prompt while the chosen noun, or the kind's
 * own noun if none is chosen, sets what the groups are called.
 */
import { expect, test } from 'vitest';
import { buildGroupingPrompt } from './grouping-prompt.ts';

const CODE = { reads: 'inventory of a software project', groups: 'capabilities', example: 'billing' };
const GENERAL = { reads: 'shared thoughts', groups: 'areas of work', example: 'hiring' };

// The rows with general and feature, and with code and workstream, cross the two choices, so a
// noun that switched the wording would fail here.
test.each([
  [undefined, undefined, 'feature', CODE],
  ['code', 'highlight', 'highlight', CODE],
  ['code', 'workstream', 'workstream', CODE],
  ['general', undefined, 'workstream', GENERAL],
  ['general', 'feature', 'feature', GENERAL],
] as const)('a %s project that chose the noun %s is grouped by %s', (kind, chosen, noun, wording) => {
  const lines = buildGroupingPrompt(kind, chosen).split('\n');
  expect(lines.slice(0, 7)).toEqual([
    `You are Vextal\u2019s ${noun} mapper.`,
    expect.stringContaining(wording.reads),
    `Group them into ${noun.toUpperCase()}S: cohesive ${wording.groups} the team organizes around.`,
    expect.stringContaining(wording.example),
    '',
    'Rules:',
    expect.stringContaining(`between 4 and 15 ${noun}s`),
  ]);
  // The JSON form is the last line but one, and its key is features for all the nouns above.
  expect(lines.at(-2)).toMatch(/^\{ "features": /);
});
