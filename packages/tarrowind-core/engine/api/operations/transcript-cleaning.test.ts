import { expect, test } from 'vitest';
import { mentionsSensitiveFile, scrubCredentials } from './transcript-cleaning.ts';

const marker = (edge: string) => `-----${edge} RSA PRIVATE KEY-----`;
const keyBlock = `${marker('BEGIN')}\nMIIE\n${marker('END')}`;

test.each([
  [`a ${keyBlock} b ${keyBlock} c`, 'a [private key removed] b [private key removed] c'],
  [`sk-${'a'.repeat(12)}, ghs_${'a'.repeat(16)}`, '[credential removed], [credential removed]'],
  [`github_pat_${'a'.repeat(16)} AKIA${'A'.repeat(16)}`, '[credential removed] [credential removed]'],
  ['eyJa.b eyJhbGci.e30.c-ln.', 'eyJa.b [token removed].'],
  ['Authorization: bearer a.b/c==', 'Authorization: bearer [removed]'],
  [
    'api-key: abc123; DB_PASSWORD=x,"accessToken" : "y"',
    'api-key: [removed]; DB_PASSWORD=[removed],"accessToken" : [removed]',
  ],
])('scrubs %j', (text, scrubbed) => {
  expect(scrubCredentials(text)).toBe(scrubbed);
});

// The long texts would take minutes with patterns that start over at every beginning.
test.each([
  ['look-alikes', `task-${'a'.repeat(12)} AKIA${'A'.repeat(17)} the secret is out`],
  ['keys that never end', marker('BEGIN').repeat(100_000)],
  ['tokens that never end', 'eyJ-'.repeat(500_000)],
])('leaves %s alone', (_, text) => {
  expect(scrubCredentials(text) === text).toBe(true);
});

test.each([
  ['see config/.env.local', true],
  ['a\n.env\nb', true],
  ['`~\\.ssh\\id_ed25519`', true],
  ['credentials.json:3', true],
  ['process.env and the environment, id_rsa.pub, .envrc', false],
  ['the payroll run', true],
])('%j is sensitive: %s', (text, sensitive) => {
  expect(mentionsSensitiveFile(text, ['', 'payroll'])).toBe(sensitive);
});
