export const FINGERPRINT_LENGTH = 43;

/** A fingerprint is shown in groups, and may be typed so. */
export function withoutSpaces(typed: string): string {
  return typed.replace(/\s/g, '');
}

export function groupsOf(fingerprint: string): string[] {
  return fingerprint.match(/.{1,4}/gu) ?? [];
}
