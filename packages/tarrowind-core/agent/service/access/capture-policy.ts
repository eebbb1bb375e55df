/*
 * Turns a folder's capture mode into refusals, and suspends live runs as a side effect of finding
 * Private mode. The class judges a freshly read identity, while the function at the end looks only
 * at the mark on a run's attempt.
 */
import { codedError, nativeCodeError } from '@tarrowind/shared/agent/errors.ts';
import type { FolderIdentity } from '../../../engine/identity/folder-identity.ts';
import type { LiveRuns } from '../run/live-runs.ts';
import type { NativeRun } from '../run/run.ts';

/** What Private and Read-only mode forbid. Whoever finds Private mode on also ends the runs that it applies to. */
export class CapturePolicy {
  readonly #runs: LiveRuns;

  constructor(runs: LiveRuns) {
    this.#runs = runs;
  }

  /**
   * Private mode is looked at first and refuses regardless of memory writes. Read-only mode
   * refuses only a caller that wants to write memory.
   */
  assertCapturePolicy(identity: FolderIdentity, allowMemoryWrites = false): void {
    if (this.suspendIfPrivate(identity)) throw nativeCodeError('NATIVE_PRIVATE_MODE');
    if (identity.captureMode === 'read_only' && allowMemoryWrites) throw nativeCodeError('NATIVE_READ_ONLY');
  }

  assertCliPolicy(identity: FolderIdentity): void {
    this.assertCapturePolicy(identity);
    if (identity.captureMode !== 'read_only') return;
    throw codedError(
      'NATIVE_CLI_READ_ONLY',
      'Read-only mode is on. CLI coding agents can edit files and run their own integrations; use a model connection or turn off Read-only mode before running this CLI agent.',
    );
  }

  /** Tells whether the mode is private. */
  suspendIfPrivate({ captureMode, capturePolicyScopes, accountId, loginAccountId }: FolderIdentity): boolean {
    if (captureMode !== 'private') return false;
    // The two scopes are independent, so both may suspend runs. With neither, no run is suspended,
    // but the mode still counts as private.
    if (capturePolicyScopes.includes('project')) this.#runs.suspendForPrivateMode(accountId);
    if (capturePolicyScopes.includes('login')) this.#runs.suspendForLoginPrivateMode(loginAccountId);
    return true;
  }
}

/** Before every write of a run's data. */
export function assertCaptureWritable(run: NativeRun): void {
  if (run.attempt.captureSuspended) throw nativeCodeError('NATIVE_PRIVATE_MODE');
}
