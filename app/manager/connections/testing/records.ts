/*
 * Builds the records that Connections tests feed to the window. Times are counted back from one
 * fixed moment, so the results don't depend on when a test runs. The update helpers fill in every
 * field, letting a test name only what matters to it.
 */
import type { IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import type {
  AutoUpdateHostState,
  AutoUpdateKind,
  PluginAutoUpdateState,
} from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import type { PluginRuntimeStatus } from '@tarrowind/shared/control-socket/status.ts';

export const NOW = new Date('2026-03-02T12:00:00Z');
export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

export const CURRENT = { publishedVersion: '1.0.0', updateAvailable: false };
export const OUTDATED = { publishedVersion: '1.1.0', updateAvailable: true };

/**
 * `ago(HOUR)` gives 11:00 UTC on the day of `NOW`, as ISO text.
 */
export function ago(ms: number): string {
  return new Date(NOW.getTime() - ms).toISOString();
}

/** The entry of an agent whose last automatic check ended so, that long before `NOW`. */
export function checked(kind: AutoUpdateKind, age = 0, detail = ''): AutoUpdateHostState {
  // One value serves both fields, so the last check and its result can't disagree on the time.
  const at = ago(age);
  return { enabled: true, lastCheckedAt: at, lastAttemptAt: null, lastResult: { kind, at, detail } };
}

export function autoUpdatesOf(
  entries: Partial<Record<IntegrationHostId, AutoUpdateHostState>> = {},
  loadError: string | null = null,
): PluginAutoUpdateState {
  const off = { enabled: false, lastCheckedAt: null, lastAttemptAt: null, lastResult: null };
  // Spread last, so a given entry replaces that host's switched-off default as a whole.
  const hosts = { 'claude-code': off, codex: off, cursor: off, antigravity: off, ...entries };
  return { schemaVersion: 1, filePath: '/home/ada/plugin-auto-updates.json', hosts, loadError };
}

export function running(state: PluginRuntimeStatus['state'], ...versions: string[]) {
  // The instance count follows from the versions: two versions mean two observed instances, none
  // means zero.
  const seen = { hook_versions: [], observed_instances: versions.length, last_observed_at: null };
  return { runtime: { state, connected_versions: versions, ...seen } };
}
