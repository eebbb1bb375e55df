import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProtectedStorage } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentCodeMessages } from '@tarrowind/shared/failures/host-code-messages.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { removeFile } from '@tarrowind/shared/files/removing/remove-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';

const MAX_FILE_BYTES = 16_384;
const INVALID = 'Invalid protected credential.';

/** The process's one vault: a file for each secret, encrypted by the system and named so as not to tell its key. */
export function createProtectedCredentialStore(folder: string, storage: ProtectedStorage): SecretVault {
  const fileOf = (key: string) => join(folder, `${sha256Hex(key)}.bin`);
  return {
    async get(key) {
      await requireProtection(storage);
      const status = await linkStatus(fileOf(key));
      if (!status) return null;
      if (!status.isFile() || status.size > MAX_FILE_BYTES)
        throw new Failure(agentCodeMessages.TARROWIND_PROTECTED_STORAGE_UNREADABLE, INVALID);
      return storage.decrypt(await readFile(fileOf(key)));
    },
    async set(key, value) {
      await requireProtection(storage);
      const bytes = await storage.encrypt(value);
      // It could never be read again, and would have replaced a secret that can.
      if (bytes.length > MAX_FILE_BYTES)
        throw new Failure(agentCodeMessages.TARROWIND_PROTECTED_STORAGE_UNREADABLE, INVALID);
      await replaceFile(fileOf(key), bytes, { temporary: `${fileOf(key)}.${randomUUID()}.tmp` });
    },
    async delete(key) {
      await removeFile(fileOf(key));
    },
  };
}

async function requireProtection(storage: ProtectedStorage): Promise<void> {
  // "basic_text" is what Linux desktops call a store that protects nothing.
  if ((await storage.isAvailable()) && storage.backend() !== 'basic_text') return;
  const code = 'TARROWIND_PROTECTED_STORAGE_UNAVAILABLE';
  const refusal = new Failure(agentCodeMessages[code], 'OS protected credential storage is unavailable.');
  throw Object.assign(refusal, { code });
}
