/*
 * Runs the argument checks and the sign-in address rules on values at both sides of each limit. A
 * table pairs each check with its sentence, values that it must hand back and values that it must
 * refuse. The address tests then feed the tenant host from `signInTenantHost` to
 * `assertSignInUrl`, as the two must agree on how a host is written.
 */
import { expect, test } from 'vitest';
import * as checks from './argument-checks.ts';
import { FixedRefusal } from './refusal.ts';
import { assertSignInUrl, signInTenantHost } from './sign-in-address.ts';

/**
 * The count includes the start: `units(4096, '/')` is one slash and 4095 letters.
 */
const units = (count: number, start = '') => start.padEnd(count, 'x');
/**
 * The version is the first digit of the third group, the variant that of the fourth.
 */
const uuid = (version: string, variant: string) => `0a1b2c3d-0000-${version}000-${variant}000-00000000abcd`;

test.each<[string, (value: unknown) => unknown, unknown[], unknown[]]>([
  [
    'Invalid integration plan identifier.',
    checks.requireIntegrationPlanId,
    [units(8), units(128)],
    [units(7), units(129)],
  ],
  ['Invalid workspace root.', checks.requireWorkspaceRoot, [units(4096, '/')], [units(4097, '/'), 'code/app', '']],
  [
    'Invalid local source identifier.',
    checks.requireLocalSourceId,
    [uuid('1', '8'), uuid('8', 'b').toUpperCase()],
    [uuid('0', '8'), uuid('9', '8'), uuid('4', 'c'), `${uuid('4', '8')}\n`],
  ],
  [
    'Invalid local document selection.',
    checks.requireDocumentSelection,
    [[], Array(30).fill(units(512))],
    [Array(31).fill('a'), [units(513)], [1], 'a'],
  ],
  ['Memory text must be 1-4000 characters.', checks.requireMemoryText, [units(4000)], [' \n', `${units(4000)} `]],
  ['Project name must be 1-64 characters.', checks.requireProjectName, [units(64)], ['  ', ` ${units(64)}`]],
  ['There is nothing to copy.', checks.requireTextToCopy, [units(1_000_000)], ['  ']],
  ['Unknown coding CLI.', checks.requireCodingCli, ['cursor'], ['antigravity', ['cursor']]],
])('%s', (sentence, check, accepted, refused) => {
  // `toBe` compares identity, so an accepted list must come back as the same array, not as a copy.
  for (const value of accepted) expect(check(value)).toBe(value);
  // These are wrong for every check in the table. `{ length: 9 }` has a length that would fit an
  // identifier, so it catches a check that forgets to ask for a string.
  for (const value of [...refused, undefined, null, 12_345_678, { length: 9 }]) {
    expect(() => check(value)).toThrow(new FixedRefusal(sentence));
  }
});

// Each breaks one part of the rule. In the fourth the host is evil.test, as what stands before the
// @ is a user name; the last has a password but an empty user name, so both must be looked at.
test.each([
  'http://auth.example/activate',
  'https://auth.example:8443/activate',
  'https://auth.example.evil.test/activate',
  'https://auth.example@evil.test/activate',
  'https://ann@auth.example/activate',
  'https://:secret@auth.example/activate',
])('%s is no sign-in address', (address) => {
  expect(() => assertSignInUrl(address, 'auth.example')).toThrow('unexpected secure address');
});

test('the tenant is a bare host name, however it is written', () => {
  // Blanks, capitals and one final dot go, which leaves 'auth.example'. The URL parser lowers the
  // host of the address too, so the two compare equal.
  const host = signInTenantHost({ VEXTAL_AUTH0_DOMAIN: ' Auth.Example. ' });
  expect(assertSignInUrl('https://AUTH.example/activate?code=A', host)).toBe('https://auth.example/activate?code=A');
  expect(() => assertSignInUrl('activate', host)).toThrow('invalid browser sign-in address');
  // A single blank counts as set, so the built-in tenant does not step in; trimmed, it is empty
  // and matches no host name.
  for (const VEXTAL_AUTH0_DOMAIN of ['https://auth.example', 'auth.example/a', 'auth..example', ' ']) {
    expect(() => signInTenantHost({ VEXTAL_AUTH0_DOMAIN })).toThrow('must be a hostname');
  }
});
