import { describe, expect, it } from 'vitest';
import { redactSecrets, redactWithPatterns } from './redact-secrets.ts';
import { SECRET_PATTERNS } from './secret-patterns.ts';

const run = (length: number) => 'a1B2'.repeat(length).slice(0, length);
const jwt = `eyJ${run(10)}.${run(10)}.${run(10)}`;
const checkedFormats = SECRET_PATTERNS.filter((pattern) => pattern.validate);

describe('redactSecrets', () => {
  it.each([
    ['anthropic-key', `sk-ant-${run(17)}_-x`, false],
    ['openai-project-key', `sk-proj-${run(20)}`, false],
    ['openai-key', `sk-${run(20)}`, true],
    ['stripe-secret-key', `sk_live_${run(20)}`, true],
    ['stripe-restricted-key', `rk_test_${run(20)}`, true],
    ['stripe-webhook-secret', `whsec_${run(20)}`, false],
    ['github-pat-classic', `ghp_${run(36)}`, false],
    ['github-pat-fine-grained', `github_pat_${run(82)}`, false],
    ['github-oauth-token', `gho_${run(36)}`, false],
    ['aws-access-key-id', `AKIA${'A1'.repeat(8)}`, true],
    ['google-api-key', `AIza${run(35)}`, false],
    ['slack-token', `xoxb-${run(10)}`, false],
    ['supabase-access-token', `sbp_${run(20)}`, true],
    ['supabase-secret-key', `sb_secret_${run(20)}`, true],
    ['jwt', jwt, true],
    [
      'private-key',
      '-----BEGIN RSA PRIVATE KEY-----\nDEK-Info: AES-128-CBC\n\nMIIE\n-----END RSA PRIVATE KEY-----',
      false,
    ],
    ['openai-service-account-key', `sk-svcacct-${run(17)}_-x`, false],
    ['openrouter-key', `sk-or-v1-${run(20)}`, false],
    ['github-app-token', `ghs_${run(36)}`, false],
  ])('finds the shortest %s and nothing shorter', (name, secret, leftGuard) => {
    expect(redactSecrets(`key=${secret};`)).toEqual({
      redacted: `key=[REDACTED-${name}];`,
      hits: [{ name, count: 1 }],
      changed: true,
    });
    expect(redactSecrets(secret.slice(0, -1)).changed).toBe(false);
    expect(redactSecrets(`x${secret}`).changed).toBe(!leftGuard);
  });

  it.each(['', 'Nothing secret.', `AKIA${'A'.repeat(17)}`, `sbp_${run(30)}_`, '4111 1111 1111 1111'])(
    'leaves "%s" alone',
    (text) => expect(redactSecrets(text)).toEqual({ redacted: text, hits: [], changed: false }),
  );

  it('counts over all passes, in table order, a key that only a marker bared', () => {
    expect(redactSecrets(`ghp_${run(36)}sk_test_${run(24)} sk_live_${run(24)} ghp_${run(36)}rest`)).toMatchObject({
      redacted:
        '[REDACTED-github-pat-classic][REDACTED-stripe-secret-key] [REDACTED-stripe-secret-key] [REDACTED-github-pat-classic]rest',
      hits: [
        { name: 'stripe-secret-key', count: 2 },
        { name: 'github-pat-classic', count: 2 },
      ],
    });
  });

  it.each([
    ['4111-1111-1111-1111', 'credit-card', ['4111111111111112', '1111111111111117', '2220000000000000']],
    ['123-45-6789', 'us-ssn', ['000-45-6789', '666-45-6789', '900-45-6789', '123-00-6789', '123-45-0000']],
    ['gb82 WEST 1234 5698 7654 32', 'iban', ['GB83 WEST 1234 5698 7654 32']],
    ['021000021', 'us-bank-routing', ['021000022', '130000006']],
  ])('replaces %s when asked to, but not its look-alikes', (valid, name, lookAlikes) => {
    expect(redactSecrets(valid, checkedFormats).redacted).toBe(`[REDACTED-${name}]`);
    for (const text of lookAlikes) expect(redactSecrets(text, checkedFormats).redacted).toBe(text);
  });

  it('gives up after 64 passes on a pattern that matches its own marker', () => {
    const restless = { name: 'x', description: '', regex: /x/g };
    expect(redactWithPatterns('x', [restless], []).hits).toEqual([{ name: 'x', count: 64 }]);
  });

  it('gets through megabytes made to trip it', () => {
    expect(redactSecrets(`${'eyJ-'.repeat(500_000)} x-${jwt}`).redacted.slice(-17)).toBe(' x-[REDACTED-jwt]');
    expect(redactSecrets(`sk-ant-${'a'.repeat(12_000_000)}`).redacted).toBe('[REDACTED-anthropic-key]');
    expect(redactSecrets('-----BEGIN PRIVATE KEY-----\n'.repeat(200_000)).changed).toBe(false);
  });
});
