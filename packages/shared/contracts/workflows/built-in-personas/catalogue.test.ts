/*
 * Pins the catalogue's contents and the way persona texts grow from one revision to the next. The
 * first two tests read the merged catalogue, where one revision of each persona is left; the
 * others read the delivery and design sources, where older revisions can still be compared.
 */
import { expect, test } from 'vitest';
import { deliveryStage } from '../children/delivery-order.ts';
import { builtInPersonas } from './catalogue.ts';
import { deliveryPersonaRevisions } from './delivery.ts';
import { designPersonas } from './design.ts';

test('the catalogue holds the latest revision of each persona, in its order and with its delivery stage', () => {
  // A persona keeps the place where its id first appeared, because setting an existing key of a
  // Map does not move it.
  expect(builtInPersonas.map(({ id, revision, name }) => [id, revision, name, deliveryStage(id)])).toEqual([
    ['researcher', 1, 'Researcher', null],
    ['qa-reviewer', 2, 'QA engineer', 'qa'],
    ['documentation-reviewer', 1, 'Documentation reviewer', null],
    ['developer', 1, 'Developer', 'engineering'],
    ['project-manager', 1, 'Project manager', null],
    ['product-manager', 1, 'Product manager', null],
    ['software-architect', 1, 'Software architect', null],
    ['coding-engineer', 1, 'Coding engineer', 'engineering'],
    ['product-researcher', 2, 'Product researcher', null],
    ['ux-designer', 3, 'UX designer', 'design'],
    ['frontend-engineer', 3, 'Frontend engineer', 'engineering'],
    ['backend-data-engineer', 2, 'Backend & data engineer', 'engineering'],
    ['design-web', 2, 'Design · Web', 'design'],
    ['design-mobile-web', 2, 'Design · Mobile Web', 'design'],
    ['design-ios-iphone', 2, 'Design · iOS iPhone', 'design'],
    ['design-ios-ipad', 2, 'Design · iOS iPad', 'design'],
    ['design-android', 2, 'Design · Android', 'design'],
  ]);
});

// Collecting the checks themselves, not their number, makes a failure show which ones slipped in.
test('no persona of the catalogue requires a check that only a person could answer', () => {
  expect(builtInPersonas.flatMap((persona) => persona.checks)).toEqual([]);
});

test("a delivery persona's checks become criteria for human review, and later revisions only add to the text", () => {
  // Relies on the oldest revision coming first and on this role having three; a role without text
  // for project flows has two.
  const [first, second, third] = deliveryPersonaRevisions.filter(({ id }) => id === 'ux-designer');
  expect(first!.checks).toHaveLength(3);
  // The blank line at the end proves that more text follows the criteria.
  expect(second!.instructions).toContain(
    `${first!.instructions}\n\nHuman review criteria:\n- ${first!.checks.join('\n- ')}\n\n`,
  );
  expect(third!.instructions).toContain(`${second!.instructions}\n\n`);
});

test('the second revision of a design persona adds the rule on the brand block, and nothing else', () => {
  // Replaces the rule, from its leading space to its first full stop, with a bar that marks where
  // it stood.
  const withoutRule = designPersonas(2).map(({ instructions }) =>
    instructions.replace(/ When present, a brand block[^.]*\./, '|'),
  );
  // Puts the same bar after the sentence that the rule must follow; `$&` is the matched text
  // itself. Equality thus proves both the rule's position and that the text around it is
  // unchanged.
  expect(withoutRule).toEqual(
    designPersonas(1).map(({ instructions }) => instructions.replace('invent a brand.', '$&|')),
  );
});
