/** The answer to `status.get`. Types only, so that pages can read it too. */

import type { Sentence } from '../failures/sentence.ts';

export interface DaemonStatus {
  protocol: number;
  capabilities: string[];
  daemon_version: string;
  pid: number;
  started_at: string;
  /** By host id; empty until the integrations were inspected once. */
  plugin_runtime: Record<string, PluginRuntimeStatus>;
  updates?: FeedSummary;
  /** By host id: who keeps that host's plugin up to date. */
  update_ownership?: Record<string, 'tarrowind' | 'host'>;
  auth: AuthStatus;
  sync: SyncStatus;
  workspaces: WorkspaceStatus[];
}

export type AuthState = 'signed-out' | 'ok' | 'reauth-required';

export interface AuthStatus {
  state: AuthState;
  /** When the saved access token expires, in milliseconds since the epoch. */
  expires_at?: number;
  /** Whether a token exists whose subject matches the account configuration. */
  account_ready: boolean;
  account_id?: string;
  /** Why the last sign-in failed. */
  error?: Sentence;
}

export interface SyncStatus {
  mode: 'off' | 'polling' | 'realtime';
  last_delta_at: string | null;
  last_full_at: string | null;
  last_push_at: string | null;
}

export interface WorkspaceStatus {
  root: string;
  project_id: string | null;
  account_id: string | null;
  /** How far the project's account is in doubt for this folder. */
  hazard: 'none' | 'warn' | 'block';
  last_seen_at: string;
}

/** What one host's running plugins and hooks have reported about themselves. */
export interface PluginRuntimeStatus {
  state: 'active' | 'connected' | 'hooks_only' | 'mixed' | 'older' | 'not_observed';
  connected_versions: string[];
  hook_versions: string[];
  observed_instances: number;
  last_observed_at: string | null;
  /** Present when a recent report was refused for lack of room. */
  incomplete?: true;
}

export interface FeedSummary {
  account_id: string;
  unread: number;
  checked_at: string;
}
