/*
 * Tries names and versions at the edges of their patterns, such as an id of 129 characters, one
 * over the limit.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import { CapabilityName, FlowIdentifier, SEMVER_PATTERN } from './identifiers.ts';

test.each([
  ['FlowIdentifier', FlowIdentifier, ['a', 'a-b_c.1'], ['1a', 'A', '-a', 'a-', 'a--b', 'a'.repeat(129)]],
  ['CapabilityName', CapabilityName, ['source.read'], ['source']],
  ['a version', z.string().regex(SEMVER_PATTERN), ['0.1.0', '1.0.0-01.a+b-2'], ['1.01.0', '1.0', '1.0.0-']],
])('%s', (_, schema, valid, invalid) => {
  // Comparing the accepted values with `valid` catches wrong refusals and wrong acceptances in one
  // step.
  expect([...valid, ...invalid].filter((value) => schema.safeParse(value).success)).toEqual(valid);
});
