import type { SecretVault } from '@tarrowind/shared/app-records/secret-vault.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { IdentifyFolder } from '../../../engine/identity/folder-identity.ts';
import { LiveRuns } from '../run/live-runs.ts';
import { AdmissionQueue } from './admission-queue.ts';
import { CapturePolicy } from './capture-policy.ts';
import { Folders } from './folders.ts';

/** What every part of the service stands on. */
export interface Ground {
  /** Never give it a failure's own message from a provider or a CLI: that may quote a key or a task. */
  log: Logger;
  /** The service's own folder. */
  directory: string;
  queue: AdmissionQueue;
  folders: Folders;
  runs: LiveRuns;
  policy: CapturePolicy;
}

export interface GroundOptions {
  log: Logger;
  directory: string;
  vault?: SecretVault | undefined;
  identity: IdentifyFolder;
}

export function openGround({ log, directory, vault, identity }: GroundOptions): Ground {
  const runs = new LiveRuns();
  const folders = new Folders(directory, vault, identity);
  return { log, directory, queue: new AdmissionQueue(), folders, runs, policy: new CapturePolicy(runs) };
}
