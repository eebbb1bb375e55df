/*
 * Pins down how failures of requests are worded and classified: the summary of a failed reply, the
 * outage that an error reveals, the sentence shown for a request without a reply, and whether
 * another try is worthwhile. The tables feed hand-made errors to the functions of `errors.ts`; no
 * request is sent.
 */
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { expect, test } from 'vitest';
import {
  classifyApiFailure,
  isTransientFetchError,
  networkFailureError,
  refusedRequest,
  sentenceOfSilence,
  summarizeHttpError,
} from './errors.ts';

// The limit of 200 includes the ellipsis, so 201 characters become 199 and `…`. Pages are counted
// after trimming, which gives 11 for the paragraph with a leading space. Markup that isn't HTML is
// quoted like plain text.
test.each([
  ['  ', 'HTTP 502'],
  ['bad\n\tgateway ', 'HTTP 502: bad gateway'],
  ['x'.repeat(201), `HTTP 502: ${'x'.repeat(199)}…`],
  ['<!DOCTYPE html>CloudFlare', 'HTTP 502 (Cloudflare HTML error page suppressed, 25 chars)'],
  [' <p>down</p>', 'HTTP 502 (HTML error page suppressed, 11 chars)'],
  ['<error>down</error>', 'HTTP 502: <error>down</error>'],
])('sums up the failed reply %j', (body, summary) => {
  expect(summarizeHttpError(502, body)).toBe(summary);
});

// In the 409 row, `15220` contains 522 but not as a separate number, and 409 is no outage status,
// so the detail stays `unavailable` while the status is kept.
test.each([
  [new Error('account routing lookup failed (HTTP 522)'), 'routing', 522, 'routing 522'],
  [refusedRequest('GET', '/me', 503, 'Account routing unavailable'), 'routing', 503, 'routing 503'],
  [refusedRequest('GET', '/me', 409, 'account routing unavailable 15220'), 'routing', 409, 'routing unavailable'],
  [new Error('GET /me → 502: relayed'), 'http', 502, 'HTTP 502'],
  [{ status: 500 }, 'http', 500, 'HTTP 500'],
  [refusedRequest('GET', '/projects/resolve', 429, 'slow down'), 'http', 429, 'HTTP 429'],
  [networkFailureError('https://a.example', new DOMException('', 'TimeoutError'), 1500), 'network', null, 'timeout'],
  [networkFailureError('https://a.example', new TypeError('x'), 1), 'network', null, 'network unreachable'],
])('takes %s for an outage', (error, kind, status, detail) => {
  const line = `vextal: backend unreachable (${detail}), no memory available`;
  expect(classifyApiFailure(error)).toEqual({ kind, status, detail, line });
});

// Two of these mention a network, yet an answer with status 403 settles the matter before any word
// is read. The last has no status, so the folder name in its quoted path must not count.
test.each([
  refusedRequest('GET', '/me', 404, 'unknown'),
  refusedRequest('GET', '/projects?folder=network', 403, 'not on this network'),
  new Error("EACCES: permission denied, open '/home/my network/.config/vextal/token.json'"),
])('%s is no outage', (failure) => {
  expect(classifyApiFailure(failure)).toBeNull();
});

test.each([
  [['ENOTFOUND'], appFailures.outage],
  [['CERT_NOT_YET_VALID'], appFailures.wrongClock],
  [['SELF_SIGNED_CERT_IN_CHAIN'], appFailures.untrustedNetwork],
  [['ERR_TLS_CERT_ALTNAME_INVALID'], appFailures.untrustedNetwork],
  [['ERR_PROXY_TUNNEL', 'ECONNREFUSED'], appFailures.proxyClosed],
  [['ERR_PROXY_TUNNEL', 'UNABLE_TO_VERIFY_LEAF_SIGNATURE'], appFailures.untrustedNetwork],
])('a request that failed by %j is explained by "%s"', (codes, sentence) => {
  // Builds the chain from the inside out, so the first code ends up outermost, as with a proxy
  // error that wraps its own cause.
  const cause = codes.reduceRight<object>((inner, code) => ({ code, cause: inner }), {});
  expect(sentenceOfSilence(new TypeError('fetch failed', { cause }))).toBe(sentence);
});

test.each([
  [{ cause: { code: 'ERR_PROXY_TUNNEL', cause: { code: 'ENOTFOUND' } } }, ' (ERR_PROXY_TUNNEL, ENOTFOUND)'],
  [{ pageStatus: 200, cause: { code: 'ECONNRESET' } }, ' (a web page came in place of its reply)'],
  [{}, ''],
])('a request that failed by %j names the cause', (failure, cause) => {
  expect(networkFailureError('https://a.example/me', failure, 1).message).toBe(
    `Couldn't reach Vextal at a.example${cause}. Check your internet connection and try again.`,
  );
});

test('a transient code counts up to five causes deep, a failed name lookup never', () => {
  // `depth` is the number of `cause` steps down to the code; 0 puts it on the error itself.
  const buried = (code: string, depth: number): object => (depth ? { cause: buried(code, depth - 1) } : { code });
  const failures = [buried('ECONNRESET', 5), buried('ECONNRESET', 6), buried('ENOTFOUND', 1)];
  expect(failures.map(isTransientFetchError)).toEqual([true, false, false]);
});
