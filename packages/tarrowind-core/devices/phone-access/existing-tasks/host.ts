import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { CachedCliStatus } from '../../../agent/cli/probes/status-cache.ts';
import type { Post } from '../service-requests.ts';

/** What the worker lends to the sharing of the owner's own conversations. */
export interface ExistingTasksHost {
  log: Logger;
  secrets: SecretVault;
  now(): number;
  hostId(): string;
  /** The conversations that the worker drives already. */
  ownedIds(): ReadonlySet<string>;
  post: Post;
  /** A failure counts as a yes. */
  isPrivate(): Promise<boolean>;
  cursorOffered(): boolean;
  /** Codex's. */
  executable(): Promise<string | null>;
  claude(): Promise<CachedCliStatus>;
  cursor(): Promise<CachedCliStatus>;
}

export const programIfSignedIn = ({ executable, signedIn }: CachedCliStatus) => (signedIn ? executable : null);
