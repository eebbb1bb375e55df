import { randomUUID } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { areDistinct } from '@tarrowind/shared/contracts/fields.ts';
import type { CheckCommand } from '@tarrowind/shared/contracts/workflows/steps/check-command.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { setupRefusal } from '../../refusals.ts';
import { type FileHashes, MAX_RUNTIME_BYTES, MAX_TEST_FILE_BYTES } from '../grants/file-hashes.ts';

const TEST_FILE = /\.test\.[mc]?js$/;

export interface CommandFile {
  check: string;
  /** Absolute, or from the folder. */
  file: string;
}

/** One command for each of the persona's checks, pinned to the included runtime and to its test file as they are now. */
export async function pinCheckCommands(
  { hashes, checkRuntime }: { hashes: FileHashes; checkRuntime(): Promise<string> },
  cwd: string,
  checks: readonly string[],
  commandFiles: readonly CommandFile[],
): Promise<CheckCommand[]> {
  const answered = commandFiles.map(({ check }) => check);
  setupRefusal.need(
    answered.length === checks.length && areDistinct(answered) && answered.every((check) => checks.includes(check)),
  );
  if (commandFiles.length === 0) return [];
  const executable = await checkRuntime()
    .then((path) => realpath(path))
    .catch(() => undefined);
  const executableSha256 = executable && (await hashes.sha256(executable, MAX_RUNTIME_BYTES));
  setupRefusal.need(executableSha256, 'NATIVE_WORKFLOW_RUNTIME_UNAVAILABLE');

  const pin = async ({ check, file }: CommandFile): Promise<CheckCommand> => {
    const path = await realpath(resolve(cwd, file)).catch(() => undefined);
    // One cause for all, so that a peer can't learn what lies outside the folder.
    const isOffered = path !== undefined && TEST_FILE.test(file) && isSameOrInside(path, cwd);
    const sha256 = isOffered && (await hashes.sha256(path, MAX_TEST_FILE_BYTES));
    setupRefusal.need(sha256, 'NATIVE_WORKFLOW_CHECK_FILE');
    const files = [{ path, sha256 }];
    const args = ['--test', path];
    return {
      id: randomUUID(),
      check,
      cwd,
      executable,
      executableSha256,
      args,
      files,
      timeoutMs: 600_000,
      maxOutputBytes: 4096,
    };
  };
  return Promise.all(commandFiles.map(pin));
}
