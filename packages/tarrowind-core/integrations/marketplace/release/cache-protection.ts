import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { backupCodexPluginCache } from '../../codex/cache/backup.ts';
import { activeCodexCacheRecords, type CodexCacheRecovery, retainedFiles } from '../../codex/cache/record.ts';
import { finishCodexCacheRecovery, restoreCodexPluginCache } from '../../codex/cache/restore.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import type { PreparedNativeArtifact } from '../../releases/prepare-artifact.ts';
import type { PreparedNativeMarketplace } from './prepared-release.ts';

/**
 * Codex deletes the old versions of a plugin when it takes a new one, and all when it removes it, though running tasks
 * still call their hooks: where a hook's file is gone, it blocks the tool, and has the model go on without end. This puts
 * them back after each of its commands. Until it has begun and found a cache, it does nothing.
 */
export class CacheProtection {
  #recovery: CodexCacheRecovery | undefined;
  #failure: string | undefined;

  /** What to tell the user if versions could not be put back. */
  get trouble(): string | undefined {
    return (
      this.#failure &&
      `${this.#failure} Cache recovery needs attention; backup saved before update: ${this.#recovery?.archiveRoot}.`
    );
  }

  /** For a removal, and for what an earlier one has left: if that can't be kept, the change is made all the same. */
  async beginIfPossible({ home, env, log }: IntegrationSession, replacedVersion?: string): Promise<void> {
    this.#recovery = await backupCodexPluginCache(home, env, null, replacedVersion).catch((failure) => {
      log?.warn(`the cache of a removed codex plugin is not kept: ${redactForLog(errorMessage(failure))}`);
      return undefined;
    });
  }

  async beginRelease(
    session: IntegrationSession,
    { artifact, previewed, legacy }: PreparedNativeMarketplace,
  ): Promise<void> {
    // What is left of this very version gives way to it, also if its owner has edited that.
    if (!previewed.installed) return this.beginIfPossible(session, artifact.version);
    if (!legacy && !previewed.version)
      throw new Failure(UNEXPLAINED, 'The installed Codex plugin has no verifiable cache version');
    this.#recovery = await backupCodexPluginCache(session.home, session.env, legacy ? null : previewed.version);
    if (this.#recovery?.versions.includes(artifact.version) && !isCachedAlike(this.#recovery, artifact)) {
      throw new Failure(UNEXPLAINED, 'A release cannot reuse a cached Codex version with different files');
    }
  }

  /** Also proves the backup whole, so that the next command may follow at once. */
  async restore(): Promise<void> {
    if (this.#recovery) await this.#noting(restoreCodexPluginCache(this.#recovery));
  }

  /** Does nothing once it has succeeded. */
  async finish(): Promise<void> {
    if (this.#recovery) await finishCodexCacheRecovery(this.#recovery);
  }

  /** The last attempt, after a failure. Whatever stays undone is left to the next inspection. */
  async finishAfterFailure(): Promise<void> {
    await this.#noting(this.finish()).catch(() => {});
  }

  release(): void {
    if (this.#recovery) activeCodexCacheRecords.delete(this.#recovery.journalPath);
  }

  #noting(work: Promise<void>): Promise<void> {
    return work.catch((error) => {
      this.#failure = errorMessage(error);
      throw error;
    });
  }
}

function isCachedAlike(recovery: CodexCacheRecovery, { version, files }: PreparedNativeArtifact): boolean {
  const cached = new Map(retainedFiles(recovery, version).map((file) => [`vextal/${file.relativePath}`, file.sha256]));
  const plugin = files.filter(({ relativePath }) => relativePath.startsWith('vextal/'));
  return (
    cached.size === plugin.length && plugin.every(({ relativePath, sha256 }) => cached.get(relativePath) === sha256)
  );
}
