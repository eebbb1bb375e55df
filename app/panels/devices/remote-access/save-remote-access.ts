import { bridge } from '../../../manager/frame/bridge.ts';
import { act, call } from '../panel/act.ts';
import { refresh } from '../panel/refresh.ts';
import { remoteEnabled, remoteTicked } from './remote-state.ts';

export function saveRemoteAccess(): Promise<void> {
  return act(async (cwd) => {
    // Shown at once: should the refresh fail, the panel must not say "off" of access that is on.
    remoteEnabled.value = (await call(bridge.nativeDevices.remoteSet(cwd, remoteTicked.value))).enabled;
    await refresh(cwd);
  });
}
