/**
 * Keeps small secrets under the operating system's protection. Where there is none, `get` and `set` fail with the
 * code "TARROWIND_PROTECTED_STORAGE_UNAVAILABLE"; nothing is ever stored in the clear.
 */
export interface SecretVault {
  /** The stored text, or null when there is none. */
  get(key: string): Promise<string | null>;
  set(key: string, value: string): Promise<void>;
  /** A key that holds nothing is no error. */
  delete(key: string): Promise<void>;
}
