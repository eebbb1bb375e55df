import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';

/** A vault that forgets all with the process. */
export function memoryVault(secrets = new Map<string, string>()): SecretVault & { secrets: Map<string, string> } {
  return {
    secrets,
    get: async (name) => secrets.get(name) ?? null,
    set: async (name, value) => void secrets.set(name, value),
    delete: async (name) => void secrets.delete(name),
  };
}
