/** What all parts of the devices panel share. */
import { computed, signal } from '@preact/signals';
import type { DeviceRecord, OwnDeviceStatus } from '@tarrowind/core/devices/requests/table.ts';
import type { AgentWorkspace } from '@tarrowind/shared/agent/views/readiness.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { statusPlace } from '../../models/folder/status-lines.ts';

/** Ends before another project is shown, and with the sign-in. Whatever was read or typed for a project belongs in it. */
export const shownProject = new Scope();

/** The device service runs, so Settings has its row. */
export const offered = signal(false);
/** A new record at every opening, so that opening it again is noticed too. */
export const opening = signal<object>();
/** The folders that are linked to a project, and the one that every request is about. */
export const folders = signal<AgentWorkspace[]>([]);
export const cwd = signal('');
/** The local agent runs, so there are model keys to share. */
export const canShare = signal(false);

export const panelStatus = statusPlace();
export const busy = shownProject.state(() => false);
export const ownDevice = shownProject.state<OwnDeviceStatus | null>(() => null);
export const devices = shownProject.state<DeviceRecord[]>(() => []);
/** The other devices that this computer has approved. */
export const trustedDevices = computed(() =>
  devices.value.filter(({ trusted, revoked, isSelf }) => trusted && !revoked && !isSelf),
);

export function clearState(): void {
  shownProject.end();
  panelStatus.clear();
}
