import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { redactForLog } from './redact-for-log.ts';

const JWT = 'eyJhbGciOiJub25lIn0.eyJzdWIiOiJ4In0.c2ln-_';

test.each([
  [undefined, ''],
  [0, '0'],
  [new Error('ann.b+c@mail.example.org has token abc, sorry'), '<email> has token <redacted>, sorry'],
  ['vextal@1.2.3 and root@localhost', 'vextal@1.2.3 and root@localhost'],
  [String.raw`"/Users/ann" /home/bo/x c:\Users\Cy\y`, String.raw`"~" ~/x ~\y`],
  [`Authorization: Bearer ${JWT}`, 'Authorization: Bearer <redacted>'],
  [`got ${JWT} and vxt_a-B_9.`, 'got <token> and <token>.'],
  ['PASSWORD = hunter2;refresh_token:r1 tokens 5', 'PASSWORD = <redacted>;refresh_token:<redacted> tokens 5'],
  [
    '4 | GITLAB_TOKEN = glpat-1\n  | ^^^ x-api-key: k1, DB_PASSWORD=p1',
    '4 | GITLAB_TOKEN = <redacted> | ^^^ x-api-key: <redacted>, DB_PASSWORD=<redacted>',
  ],
  [String.raw`{"password":"a, \"b\" c","apiKey": 'd e'}`, '{"password":<redacted>,"apiKey": <redacted>'],
  [String.raw`"{\"client_secret\":\"a \\\"b\\\" c\",\"id\":1}"`, String.raw`"{\"client_secret\":<redacted>,\"id\":1}"`],
  [
    'AUTH_TOKEN=Bearer abc AUTH_TOKEN: `Basic d` x-api-key: token e; token = "no end',
    'AUTH_TOKEN=<redacted> AUTH_TOKEN: <redacted> x-api-key: <redacted>; token = <redacted>',
  ],
  [
    'max_tokens: 4096, at sendWithToken < request of ~/b-key/my_secret',
    'max_tokens: 4096, at sendWithToken < request of ~/b-key/my_secret',
  ],
  ['Unexpected token " in JSON at 5', 'Unexpected token <redacted> in JSON at 5'],
  [
    'http://ann:p@ss?#@proxy:8080/a@1 git+ssh://git@[::1]/x',
    'http://<redacted>@proxy:8080/a@1 git+ssh://<redacted>@[::1]/x',
  ],
  ["input: 'http://ann:p/ss@proxy:8080' file://c:/a@1", "input: 'http://<redacted>@proxy:8080' file://c:/a@1"],
  [`key sk-ant-${'a'.repeat(20)}`, 'key [REDACTED-anthropic-key]'],
  ['password: -----BEGIN PRIVATE KEY-----\nMIIE\n-----END PRIVATE KEY----- ok', 'password: <redacted> ok'],
  ['  two\n\tlines ', 'two lines'],
])('%s reads as "%s"', (value, line) => {
  expect(redactForLog(value)).toBe(line);
});

test('hides the own home folder wherever it is, unless it is the root', () => {
  expect(redactForLog(`${homedir()}/a ${homedir()}/b`)).toBe('~/a ~/b');
  process.env.HOME = '/';
  expect(redactForLog('/srv/a')).toBe('/srv/a');
});

test('cuts to exactly the maximum, after redacting', () => {
  expect(redactForLog('x'.repeat(300))).toBe('x'.repeat(300));
  expect(redactForLog('x'.repeat(1_000_000))).toBe(`${'x'.repeat(299)}…`);
  expect(redactForLog('eyJ-'.repeat(250_000), 5)).toBe('eyJ-…');
  expect(redactForLog('://a:b'.repeat(200_000), 5)).toBe('://a…');
  for (const part of ['a-_', 'a_token ', 'token="\\" ', 'secret\\', 'password: ']) {
    expect(redactForLog(part.repeat(50_000), 1)).toBe('…');
  }
  expect(redactForLog('to somebody@example.org today', 12)).toBe('to <email> …');
});
