import type { IntegrationApplyResult, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import type { ReleaseChannel } from './app-updates.ts';

export type UninstallMode = 'tarrowind-only' | 'tarrowind-and-integrations';

/** Whether and how this installation of the app can remove itself. */
export type AppRemovalCheck = { channel: ReleaseChannel; displayName: string; platform: string; detail: string } & (
  | { status: 'ready'; kind: 'mac-trash' | 'windows-nsis' | 'linux-appimage' | 'linux-deb'; targetLabel: string }
  | { status: 'blocked'; blockedReason: Sentence }
);

export interface IntegrationRemoval {
  hostId: IntegrationHostId;
  displayName: string;
  version: string | null;
  status: 'remove' | 'blocked';
  steps: readonly string[];
  blockedReason?: string;
  /** Why it is blocked, for a person. */
  sentence?: Sentence;
  attentionPath?: string;
}

export interface UninstallPlanPreview {
  /** Null when the app itself cannot be removed. */
  planId: string | null;
  mode: UninstallMode;
  status: 'ready' | 'blocked';
  integrations: readonly IntegrationRemoval[];
  /** What stays on the computer. */
  preserves: readonly string[];
  warning: string;
  expiresAt: string;
  blockedReason?: string;
  app: AppRemovalCheck;
}

export interface UninstallResult {
  planId: string;
  mode: UninstallMode;
  ok: boolean;
  status: 'ready-for-app-removal' | 'blocked' | 'failed';
  integrationResults: IntegrationApplyResult[];
  error?: string;
  appRemovalStarted?: true;
}
