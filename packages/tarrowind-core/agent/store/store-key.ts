import { randomBytes } from 'node:crypto';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';

const KEY_BYTES = 32;

/** The agent's and the devices' stores of one scope have one key: loading it twice at first use would draw two. */
const loads = new WeakMap<SecretVault, Map<string, Promise<Buffer>>>();

/** The key of a scope, drawn at its first use. A failure is not kept: the keyring may only have been locked. */
export function storeKey(vault: SecretVault, scope: string): Promise<Buffer> {
  const ofVault = loads.get(vault) ?? new Map<string, Promise<Buffer>>();
  loads.set(vault, ofVault);
  let load = ofVault.get(scope);
  if (!load) {
    load = loadOrDraw(vault, nameOf(scope));
    ofVault.set(scope, load);
    load.catch(() => ofVault.delete(scope));
  }
  return load;
}

/** The next use draws another, and what was written under this one is lost. */
export async function forgetStoreKey(vault: SecretVault, scope: string): Promise<void> {
  loads.get(vault)?.delete(scope);
  await vault.delete(nameOf(scope));
}

function nameOf(scope: string): string {
  return `native-agent:storage:${scope}`;
}

async function loadOrDraw(vault: SecretVault, name: string): Promise<Buffer> {
  const saved = await vault.get(name);
  const key = saved === null ? randomBytes(KEY_BYTES) : Buffer.from(saved, 'base64');
  if (key.length !== KEY_BYTES) throw new Error('Agent storage key invalid');
  if (saved === null) await vault.set(name, key.toString('base64'));
  return key;
}
