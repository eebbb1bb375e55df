/** Records of an app in good health, for a test to change what it is about. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import type { DaemonStatus, SyncStatus, WorkspaceStatus } from '@tarrowind/shared/control-socket/status.ts';
import type { TrayState } from '../status.ts';

/**
 * Has the same two fields as the auth record that status() builds, so a test passes status({ auth:
 * SIGNED_OUT }) to swap the whole record.
 */
export const SIGNED_OUT = { state: 'signed-out', account_ready: false } as const;

/**
 * The changes are spread last and replace whole top-level fields, with no merging of nested
 * records. To alter one part of the status, pass trayState({ status: status({ pid: 3 }) }). A key
 * given explicitly as undefined also overrides its default.
 */
export function trayState(changes: Partial<TrayState> = {}): TrayState {
  return {
    status: status(),
    statusUnavailable: false,
    isStarting: false,
    privacy: privacy(),
    memorySync: undefined,
    activity: { running: 0, waiting: 0 },
    integrations: [integration()],
    appUpdate: undefined,
    drift: undefined,
    ...changes,
  };
}

/**
 * Builds new sync and workspace records on each call, so a test that mutates one result doesn't
 * affect the next. Passing workspaces: [] replaces the default list of one.
 */
export function status(changes: Partial<DaemonStatus> = {}): DaemonStatus {
  return {
    protocol: 1,
    capabilities: [],
    daemon_version: '1.0.0',
    pid: 2,
    started_at: '2030-01-01T00:00:00Z',
    plugin_runtime: {},
    auth: { state: 'ok', account_ready: true },
    sync: sync(),
    workspaces: [workspace()],
    ...changes,
  };
}

export function sync(changes: Partial<SyncStatus> = {}): SyncStatus {
  return { mode: 'realtime', last_delta_at: null, last_full_at: null, last_push_at: null, ...changes };
}

export function workspace(changes: Partial<WorkspaceStatus> = {}): WorkspaceStatus {
  return { root: '/code', project_id: 'shop', account_id: 'team', hazard: 'none', last_seen_at: '', ...changes };
}

export function privacy(changes: Partial<PrivateModeState> = {}): PrivateModeState {
  return { signedIn: true, allowed: true, until: null, level: null, ...changes };
}

/**
 * Detected and installed by default, while the versions, vextalEnabled and the marketplace fields
 * stay null. A test about one of those has to supply it.
 */
export function integration(changes: Partial<IntegrationInspection> = {}): IntegrationInspection {
  return {
    hostId: 'codex',
    displayName: 'Codex',
    executable: 'codex',
    detected: true,
    cliAvailable: true,
    authentication: 'unknown',
    hostVersion: null,
    vextalInstalled: true,
    vextalVersion: null,
    vextalEnabled: null,
    marketplaceConfigured: null,
    marketplaceSource: null,
    ...changes,
  };
}
