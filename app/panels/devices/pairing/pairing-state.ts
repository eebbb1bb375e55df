/*
 * Holds what the pairing and approval forms have in hand, between the forms that fill it and the
 * actions that send it. All but the device name belongs to the shown project and ends with it.
 */
import { signal } from '@preact/signals';
import type { DeviceRecord, PairingChallenge } from '@tarrowind/core/devices/requests/table.ts';
import { isMac } from '../../../windows/copy/this-computer.ts';
import { shownProject } from '../panel/panel-state.ts';

export const deviceName = signal(isMac() ? 'My Mac' : 'My computer');
export const challenge = shownProject.state<PairingChallenge | null>(() => null);
export const typedCode = shownProject.state(() => '');

/** The device whose fingerprint is asked for. */
export const trusting = shownProject.state<Pick<DeviceRecord, 'deviceId' | 'label'> | null>(() => null);
export const typedFingerprint = shownProject.state(() => '');
