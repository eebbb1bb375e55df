/** What the icon, its tooltip and the text beside it say about the app. */

import type { AgentActivity } from '@tarrowind/core/agent/service/run/live-runs.ts';
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { NativeMemoryDrift } from '@tarrowind/shared/app-records/memory-takeover.ts';
import type { CaptureMode, PrivateModeState } from '@tarrowind/shared/app-records/private-mode.ts';
import { isObservedWorkspace } from '@tarrowind/shared/app-records/workspaces.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { isAccountReady } from '../../windows/bridge/records/account.ts';
import { MODE_NAMES, modeShown } from '../../windows/bridge/records/active-private-mode.ts';
import { type AppUpdateState, updateNeedsAttention } from '../../windows/bridge/records/app-updates.ts';

export type StatusColor = 'green' | 'yellow' | 'red' | 'gray';
export type TrayActivity = 'idle' | 'working' | 'waiting';

/** All that the tray shows at one moment. */
export interface TrayState {
  /** The last status that could be read; none when no read has succeeded yet. */
  status: DaemonStatus | undefined;
  /** The newest read of the status failed. */
  statusUnavailable: boolean;
  /** The mode is not known yet, and an icon without a ring would say that none is on. */
  isStarting: boolean;
  /** As it holds now: a mode whose time is up reads as off. */
  privacy: PrivateModeState | undefined;
  /** Present for an account on the memory-sync edition. */
  memorySync: { summary: string | null } | undefined;
  activity: AgentActivity;
  /** None until the first inventory has been tried. */
  integrations: readonly IntegrationInspection[] | undefined;
  appUpdate: Pick<AppUpdateState, 'phase' | 'detail' | 'availableVersion'> | undefined;
  drift: NativeMemoryDrift | undefined;
}

export interface TrayAppearance {
  color: StatusColor;
  mode: CaptureMode;
  activity: TrayActivity;
  toolTip: string;
  /** The text beside the icon on macOS. */
  title: string;
}

export const STATUS_UNAVAILABLE = 'Status unavailable';

const COLOR_LABELS: Record<StatusColor, string> = {
  green: 'Ready',
  yellow: 'Attention needed',
  red: 'Sign-in or sync attention needed',
  gray: 'Starting',
};

export function trayAppearance(state: TrayState): TrayAppearance {
  const { running, waiting } = state.activity;
  const { color, label } = healthOf(state);
  const mode = modeShown(state.privacy);
  const modeWord = mode !== 'normal' && MODE_NAMES[mode];
  return {
    color,
    mode,
    activity: waiting > 0 ? 'waiting' : running > 0 ? 'working' : 'idle',
    toolTip: dotted(trayTooltip(color, label), modeWord && `${modeWord} mode on`, agentsLine(state.activity)),
    title: dotted(modeWord, running > 0 && `${running} running`, waiting > 0 && `${waiting} waiting`),
  };
}

export function trayTooltip(color: StatusColor, label = COLOR_LABELS[color]): string {
  return `Vextal Tarrowind — ${label}`;
}

export function trayStatusColor(status: DaemonStatus, integrations: readonly IntegrationInspection[]): StatusColor {
  if (!isAccountReady(status)) return 'red';
  const needsAttention =
    status.sync.mode === 'polling' ||
    status.workspaces.some((workspace) => workspace.hazard !== 'none' && isObservedWorkspace(workspace)) ||
    integrations.some((found) => found.detected && (!integrationReady(found) || found.inspectionWarning));
  return needsAttention ? 'yellow' : 'green';
}

export function integrationReady(found: IntegrationInspection): boolean {
  const hasTrouble =
    found.inspectionError ||
    found.cursorCacheResiduePending ||
    found.cursorOwnershipConflict ||
    found.cursorLegacyVsixMigrationAvailable ||
    found.codexLegacyMigrationAvailable ||
    found.codexLegacyInspectionPending;
  return found.vextalInstalled === true && found.vextalEnabled !== false && !hasTrouble;
}

export function agentsLine(activity: AgentActivity): string {
  return `Agents: ${activityLabel(activity)}`;
}

/** "Tarrowind 1.2.3", or the name alone when the version is not known. */
export function updateName({ availableVersion = '' }: Pick<AppUpdateState, 'availableVersion'>): string {
  return `Tarrowind ${availableVersion}`.trim();
}

function healthOf({ status, statusUnavailable, isStarting, integrations, appUpdate }: TrayState): {
  color: StatusColor;
  label?: string;
} {
  if (!status || statusUnavailable) return { color: 'red', label: STATUS_UNAVAILABLE };
  if (isStarting) return { color: 'gray' };
  if (appUpdate?.phase === 'ready') return { color: 'yellow', label: `${updateName(appUpdate)} ready to install` };
  if (updateNeedsAttention(appUpdate)) return { color: 'yellow', label: 'Update verification needs attention' };
  return { color: trayStatusColor(status, integrations ?? []) };
}

function activityLabel({ running, waiting }: AgentActivity): string {
  return dotted(running > 0 && `${running} running`, waiting > 0 && `${waiting} waiting for approval`) || 'Idle';
}

function dotted(...texts: (string | false)[]): string {
  return texts.filter(Boolean).join(' · ');
}
