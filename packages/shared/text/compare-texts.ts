let collator: Intl.Collator | undefined;

/**
 * Orders texts as a reader expects ("a", "B", "c"), the same on every computer: the order enters digests kept on
 * disk, so it must not follow the user's language as `localeCompare` does.
 */
export function compareTexts(a: string, b: string): number {
  collator ??= new Intl.Collator('en-US');
  return collator.compare(a, b);
}

/** Orders texts by their UTF-16 code units, as `sort()` does by itself. */
export function compareCodeUnits(a: string, b: string): -1 | 0 | 1 {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
