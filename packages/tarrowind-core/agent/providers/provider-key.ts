/** Whether a value has the form of a key: one line that is not too long. */
export function isKeyText(value: unknown): value is string {
  return typeof value === 'string' && /^[^\r\n\0]{1,8192}$/.test(value);
}

/**
 * Whether a value can stand as a key in the header of a request. A copy of one that its provider's page shows with dots
 * for its middle cannot.
 */
export function isProviderKey(value: unknown): value is string {
  return isKeyText(value) && !/[^\t\x20-\x7e\x80-\xff]/.test(value);
}
