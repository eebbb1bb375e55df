import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { call } from '../panel/act.ts';
import { shownProject } from '../panel/panel-state.ts';

/** Null until it was read for this very project: one project's choice must never be saved for another. */
export const remoteEnabled = shownProject.state<boolean | null>(() => null);
export const remoteTicked = shownProject.state(() => false);

export async function loadRemoteAccess(cwd: string): Promise<void> {
  const { enabled } = await call(bridge.nativeDevices.remoteStatus(cwd));
  batch(() => {
    remoteEnabled.value = enabled;
    remoteTicked.value = enabled;
  });
}
