/*
 * Carries out pairing, approval and revoking. Each request runs inside act, directly or after a
 * question, so only one action runs at a time and a failure reaches the panel's status. Pairing
 * takes two steps: the first stores a challenge, the second sends its id with the typed code.
 * Actions that change a device's standing then call refresh, and add their own note last because
 * refresh ends with a note that would replace it.
 */
import { batch } from '@preact/signals';
import type { DeviceRecord } from '@tarrowind/core/devices/requests/table.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { act, actIfAgreed, call, note } from '../panel/act.ts';
import { refresh } from '../panel/refresh.ts';
import { withoutSpaces } from './fingerprint-text.ts';
import { challenge, deviceName, trusting, typedCode, typedFingerprint } from './pairing-state.ts';

export function beginPairing(): Promise<void> {
  return act(async (cwd) => {
    challenge.value = await call(bridge.nativeDevices.pairStart({ cwd, label: deviceName.value.trim() }));
    typedCode.value = '';
    note('Confirm that you want to pair this computer.');
  });
}

export function confirmPairing(challengeId: string): Promise<void> {
  return act(async (cwd) => {
    await call(bridge.nativeDevices.pairConfirm({ cwd, challengeId, confirmationCode: typedCode.value.trim() }));
    await refresh(cwd);
    note('This computer is paired.', 'ok');
  });
}

/**
 * Nothing that the panel lists is read again here, unlike after pairing, approving or revoking.
 */
export function renewAccess(): Promise<void> {
  return act(async (cwd) => {
    await call(bridge.nativeDevices.renew(cwd));
    note('Secure access refreshed.', 'ok');
  });
}

/** The listed fingerprint is only the service's word, so the form never gets it. */
export function reviewDevice({ deviceId, label }: DeviceRecord): void {
  // One batch, so the form never shows a newly chosen device beside text typed for another.
  batch(() => {
    trusting.value = { deviceId, label };
    typedFingerprint.value = '';
  });
}

export function approveDevice(deviceId: string): Promise<void> {
  return act(async (cwd) => {
    const fingerprint = withoutSpaces(typedFingerprint.value);
    await call(bridge.nativeDevices.trust({ cwd, deviceId, fingerprint }));
    // Only a successful call gets this far. After a failure the form stays open with the typed
    // text, ready to be corrected.
    trusting.value = null;
    await refresh(cwd);
    note('Device approved on this computer.', 'ok');
  });
}

export function revokeDevice({ deviceId, label }: DeviceRecord): Promise<void> {
  const question = {
    title: `Revoke ${label}’s access?`,
    detail:
      'This prevents future encrypted exchanges. It does not stop tasks on that computer or recall content already received.',
    confirmLabel: 'Revoke device access',
    dangerous: true,
  };
  return actIfAgreed(question, async (cwd) => {
    await call(bridge.nativeDevices.revoke({ cwd, deviceId }));
    // Closes the approval form if it is open for the device just revoked. A form for another
    // device stays as it is.
    if (trusting.value?.deviceId === deviceId) trusting.value = null;
    await refresh(cwd);
    note('Device access revoked. Tasks on that computer were not stopped.', 'ok');
  });
}
