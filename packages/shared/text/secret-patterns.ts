import { isBankRoutingNumber, isIban, isPaymentCardNumber, isSocialSecurityNumber } from './secret-checks.ts';

export interface SecretPattern {
  /** Written into the marker that replaces a match. */
  readonly name: string;
  readonly description: string;
  /** Must carry the `g` flag. */
  readonly regex: RegExp;
  /** A match that fails this check stays in the text. */
  readonly validate?: (match: string) => boolean;
}

/**
 * The public credential formats, in the order in which they are replaced.
 * "20 or more" is spelled `x{20}x*`: V8 runs out of stack on `x{20,}` over a run of some megabytes.
 */
export const SECRET_PATTERNS: readonly SecretPattern[] = [
  { name: 'anthropic-key', description: 'Anthropic API key (sk-ant-…)', regex: /sk-ant-[\w-]{20}[\w-]*/g },
  {
    name: 'openai-project-key',
    description: 'OpenAI project-scoped key (sk-proj-…)',
    regex: /sk-proj-[\w-]{20}[\w-]*/g,
  },
  {
    name: 'openai-key',
    description: 'OpenAI legacy key (sk-…)',
    regex: /\bsk-(?!ant-|proj-)[A-Za-z0-9]{20}[A-Za-z0-9]*/g,
  },
  {
    name: 'stripe-secret-key',
    description: 'Stripe secret key (sk_live_…, sk_test_…)',
    regex: /\bsk_(?:live|test)_[A-Za-z0-9]{20}[A-Za-z0-9]*/g,
  },
  {
    name: 'stripe-restricted-key',
    description: 'Stripe restricted key (rk_live_…, rk_test_…)',
    regex: /\brk_(?:live|test)_[A-Za-z0-9]{20}[A-Za-z0-9]*/g,
  },
  {
    name: 'stripe-webhook-secret',
    description: 'Stripe webhook signing secret (whsec_…)',
    regex: /whsec_[A-Za-z0-9]{20}[A-Za-z0-9]*/g,
  },
  {
    name: 'github-pat-classic',
    description: 'GitHub classic personal access token (ghp_…)',
    regex: /ghp_[A-Za-z0-9]{36}/g,
  },
  {
    name: 'github-pat-fine-grained',
    description: 'GitHub fine-grained personal access token (github_pat_…)',
    regex: /github_pat_\w{82}/g,
  },
  {
    name: 'github-oauth-token',
    description: 'GitHub OAuth user-to-server token (gho_…, ghu_…)',
    regex: /gh[ou]_[A-Za-z0-9]{36}/g,
  },
  { name: 'aws-access-key-id', description: 'AWS access key ID (AKIA…)', regex: /\bAKIA[0-9A-Z]{16}\b/g },
  { name: 'google-api-key', description: 'Google API key (AIza…)', regex: /AIza[\w-]{35}/g },
  {
    name: 'slack-token',
    description: 'Slack bot, user, app or refresh token (xoxb-…, xoxp-…, xoxa-…, xoxr-…)',
    regex: /xox[bpar]-[A-Za-z0-9-]{10}[A-Za-z0-9-]*/g,
  },
  {
    name: 'supabase-access-token',
    description: 'Supabase personal or management-API access token (sbp_…)',
    regex: /\bsbp_[A-Za-z0-9]{20}[A-Za-z0-9]*\b/g,
  },
  {
    name: 'supabase-secret-key',
    description: 'Supabase secret API key (sb_secret_…)',
    regex: /\bsb_secret_[\w-]{20}[\w-]*/g,
  },
  {
    name: 'jwt',
    description: 'JSON Web Token (three base64 segments)',
    // Where the first "eyJ" of a run failed, a later one fails too; trying each would take quadratic time.
    regex: /\beyJ(?<!\beyJ[\w-]*?-eyJ)[\w-]{10}[\w-]*\.[\w-]{10}[\w-]*\.[\w-]{10}[\w-]*/g,
  },
  {
    name: 'credit-card',
    description: 'Payment card number (Luhn-valid, 13–19 digits)',
    regex: /\b\d(?:[ -]?\d){12,18}\b/g,
    validate: isPaymentCardNumber,
  },
  {
    name: 'us-ssn',
    description: 'US Social Security number (AAA-GG-SSSS)',
    regex: /\b\d{3}-\d{2}-\d{4}\b/g,
    validate: isSocialSecurityNumber,
  },
  {
    name: 'iban',
    description: 'International Bank Account Number (mod-97-valid)',
    regex: /\b[A-Za-z]{2}\d{2}(?: ?[A-Za-z0-9]{4})+(?: ?[A-Za-z0-9]{1,3})?\b/g,
    validate: isIban,
  },
  {
    name: 'us-bank-routing',
    description: 'US bank routing / ABA number (checksum-valid)',
    regex: /\b\d{9}\b/g,
    validate: isBankRoutingNumber,
  },
  {
    name: 'private-key',
    description: 'Private key in PEM or PGP armor (-----BEGIN … PRIVATE KEY-----)',
    // Up to the next five hyphens only, or a text full of openings would take quadratic time.
    regex:
      /-----BEGIN (?:[A-Z]+ )?PRIVATE KEY(?: BLOCK)?-----(?:(?!-----)[\s\S])*?-----END (?:[A-Z]+ )?PRIVATE KEY(?: BLOCK)?-----/g,
  },
  {
    name: 'openai-service-account-key',
    description: 'OpenAI service account key (sk-svcacct-…)',
    regex: /sk-svcacct-[\w-]{20}[\w-]*/g,
  },
  {
    name: 'openrouter-key',
    description: 'OpenRouter API key (sk-or-v1-…)',
    regex: /sk-or-v1-[A-Za-z0-9]{20}[A-Za-z0-9]*/g,
  },
  {
    name: 'github-app-token',
    description: 'GitHub installation or refresh token of an app (ghs_…, ghr_…)',
    regex: /gh[sr]_[A-Za-z0-9]{36}[A-Za-z0-9]*/g,
  },
];

for (const { name, regex } of SECRET_PATTERNS) {
  if (!regex.global) throw new Error(`redact: pattern '${name}' must use the 'g' flag`);
}
