import type { LocalAgentServices } from '../agent/service/services.ts';
import type { EngineCore } from '../engine/core.ts';
import { buildPairedDevices, type PairedDeviceSettings } from './paired-devices.ts';
import { buildRemoteControl } from './phone-access/remote-control.ts';

/**
 * The user's other devices, and control of this one from the web or a phone. Two roads lead in, and they share nothing:
 * the relay between paired devices, and phone access through the service.
 */
export function buildDeviceServices(core: EngineCore, agent?: LocalAgentServices, settings: PairedDeviceSettings = {}) {
  const secrets = core.features.remoteControl && core.options.remoteControlSecrets;
  return {
    paired: core.features.encryptedDevices ? buildPairedDevices(core, agent, settings) : undefined,
    remoteControl: secrets ? buildRemoteControl(core, secrets, settings.now) : undefined,
  };
}
