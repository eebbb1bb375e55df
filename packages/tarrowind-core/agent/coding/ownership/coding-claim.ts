import type { ProcessOutcome } from '../bounded-process.ts';

/** The path that stands for the whole repository, which a command may change anywhere. */
export const EVERY_PATH = '**';

export interface ChangeResult {
  operationId: string;
  /** After an edit: the file's new SHA-256 by its path. */
  hashes?: Record<string, string>;
  command?: ProcessOutcome;
}

/** The lease under which a tool changes the worktree. */
export interface CodingClaim {
  /** Fires when ownership is lost; a command runs under it. */
  processSignal?: AbortSignal;
  /** Once, right before the change: renews the lease and verifies everything again. */
  beforeWrite?(): Promise<void>;
  /** Throws when ownership is no longer current. */
  assertCurrent?(): void;
  /** Has the finished change confirmed, and records it. */
  complete(result: ChangeResult): Promise<void>;
  release(): Promise<void>;
  /** Stops our own timers and tells nobody. */
  dispose?(): void;
}
