/** The entry of the devices panel's own script. */
import { bridge } from '../../manager/frame/bridge.ts';
import type { LateSection } from '../../manager/frame/lazy-section.tsx';
import { visit } from '../../manager/frame/navigation.ts';
import { DevicesSetting } from './DevicesSetting.tsx';
import { PairedDevicesPanel } from './PairedDevicesPanel.tsx';
import { invalidate, lookForProject, offerPanel } from './panel/projects.ts';
import { startMonitor } from './roles/monitor.ts';

export const devicePanel: LateSection = {
  screens: {},
  SettingsEntry: DevicesSetting,
  SettingsPanel: PairedDevicesPanel,
  // Attaches the listeners and keeps no way to detach them, so a second call would attach them
  // again.
  start() {
    bridge.onNativeSessionInvalidated(invalidate);
    // A visit may have no view, and only one to the settings makes the panel look for a project.
    visit.subscribe(({ view }) => view?.key === 'settings' && lookForProject());
    startMonitor();
  },
  load: offerPanel,
};
