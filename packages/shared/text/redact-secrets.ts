import { SECRET_PATTERNS, type SecretPattern } from './secret-patterns.ts';

export interface RedactionResult {
  redacted: string;
  /** The patterns that replaced something, in the order in which they were applied. */
  hits: { name: string; count: number }[];
  changed: boolean;
}

export const REDACTION_MAX_PASSES = 64;

const credentialPatterns = SECRET_PATTERNS.filter((pattern) => !pattern.validate);

/**
 * Replaces the credentials in a text that is about to leave the computer with markers such as "[REDACTED-jwt]".
 * Card, account and Social Security numbers are replaced only when their patterns are passed as extra ones.
 */
export function redactSecrets(text: string, extraPatterns: readonly SecretPattern[] = []): RedactionResult {
  return redactWithPatterns(text, credentialPatterns, extraPatterns);
}

/** Applies the base patterns until the text settles, since a marker can bare a key that stood right behind another. */
export function redactWithPatterns(
  text: string,
  basePatterns: readonly SecretPattern[],
  extraPatterns: readonly SecretPattern[],
): RedactionResult {
  if (!text) return { redacted: text, hits: [], changed: false };
  const base = basePatterns.map((pattern) => ({ pattern, count: 0 }));
  const extra = extraPatterns.map((pattern) => ({ pattern, count: 0 }));

  let redacted = text;
  for (let pass = 0; pass < REDACTION_MAX_PASSES; pass++) {
    const before = redacted;
    redacted = base.reduce(replaceMatches, before);
    if (redacted === before) break;
  }
  redacted = extra.reduce(replaceMatches, redacted);

  const hits = [...base, ...extra]
    .filter(({ count }) => count > 0)
    .map(({ pattern, count }) => ({ name: pattern.name, count }));
  return { redacted, hits, changed: hits.length > 0 };
}

function replaceMatches(text: string, tally: { pattern: SecretPattern; count: number }): string {
  const { name, regex, validate } = tally.pattern;
  return text.replace(regex, (match) => {
    if (validate && !validate(match)) return match;
    tally.count++;
    return `[REDACTED-${name}]`;
  });
}
