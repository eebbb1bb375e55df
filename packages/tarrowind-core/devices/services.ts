import type { LocalAgentServices } from '../agent/service/services.ts';
import type { EngineCore } from '../engine/core.ts';
import type { DeviceServices } from '../engine/services/devices.ts';
import { buildPairedDevices, type PairedDeviceSettings } from './paired-devices.ts';
import { buildRemoteControl } from './phone-access/remote-control.ts';
import {
  readRemoteControlSettings,
  remoteReportingAllowed,
  writeRemoteControlSettings,
} from './phone-access/settings.ts';

/** Two roads lead in, and they share nothing: the relay between paired devices, and phone access through the service. */
export function buildDeviceServices(
  core: EngineCore,
  agent?: LocalAgentServices,
  settings: PairedDeviceSettings = {},
): DeviceServices {
  const secrets = core.features.remoteControl && core.options.remoteControlSecrets;
  return {
    ...(core.features.encryptedDevices && { paired: buildPairedDevices(core, agent, settings) }),
    ...(secrets && { remoteControl: buildRemoteControl(core, secrets, settings.now) }),
    remoteControlSettings: { read: readRemoteControlSettings, write: writeRemoteControlSettings },
    remoteReportingAllowed,
  };
}
