import type { IntegrationHostId } from './integrations.ts';

export type AutoUpdateKind =
  | 'running'
  | 'succeeded'
  | 'failed'
  | 'blocked'
  | 'migration-available'
  | 'skipped-up-to-date'
  | 'skipped-host-managed'
  | 'skipped-ownership-unresolved'
  | 'skipped-disabled'
  | 'skipped-host-not-detected'
  | 'skipped-not-installed'
  | 'skipped-inspection-unavailable';

/** The outcome of one automatic update check of one agent. */
export interface AutoUpdateResult {
  kind: AutoUpdateKind;
  at: string;
  planId?: string;
  detail?: string;
}

export interface AutoUpdateHostState {
  enabled: boolean;
  lastCheckedAt: string | null;
  lastAttemptAt: string | null;
  lastResult: AutoUpdateResult | null;
  /** Cursor only: the last artifact proven identical to what is installed. */
  verifiedArtifact?: { version: string; artifactSha256: string; treeFingerprint: string };
}

export interface PluginAutoUpdateState {
  schemaVersion: 1;
  filePath: string;
  hosts: Record<IntegrationHostId, AutoUpdateHostState>;
  /** Why the saved settings were ignored. */
  loadError: string | null;
}

export interface AutoUpdateCheckReport {
  startedAt: string;
  finishedAt: string;
  hosts: (AutoUpdateResult & { hostId: IntegrationHostId })[];
}
