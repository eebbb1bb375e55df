import type { Sentence } from '../failures/sentence.ts';
import type { IntegrationHostId } from './integrations.ts';

export const AUTO_UPDATE_KINDS = [
  'running',
  'succeeded',
  'failed',
  'blocked',
  'migration-available',
  'skipped-up-to-date',
  'skipped-host-managed',
  'skipped-ownership-unresolved',
  'skipped-disabled',
  'skipped-host-not-detected',
  'skipped-not-installed',
  'skipped-inspection-unavailable',
] as const;

export type AutoUpdateKind = (typeof AUTO_UPDATE_KINDS)[number];

/** The outcome of one automatic update check of one agent. */
export interface AutoUpdateResult {
  kind: AutoUpdateKind;
  at: string;
  planId?: string;
  detail?: string;
  /** Why nothing came of it, for a person. */
  sentence?: Sentence;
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

const OLDER_OWNERSHIP_WORDING = /Cursor(?:['’]s)? Customize|remove (?:the )?legacy Cursor|uninstall Imported Vextal/i;

/** Whether a result of Cursor's means "skipped-ownership-unresolved" in the words of an earlier version. */
export function tellsOfCursorOwnership({ kind, detail = '' }: Pick<AutoUpdateResult, 'kind' | 'detail'>): boolean {
  return kind === 'skipped-host-managed' || OLDER_OWNERSHIP_WORDING.test(detail);
}
