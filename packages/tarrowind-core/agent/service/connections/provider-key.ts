const MAX_KEY_LENGTH = 8192;

/** Whether a value can stand as a key in the header of a request. */
export function isProviderKey(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= MAX_KEY_LENGTH && !/[\r\n\0]/.test(value);
}
