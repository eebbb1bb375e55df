import type { RemoteControlSettings } from '@tarrowind/shared/app-records/remote-control.ts';
import type { MethodFamily, SocketHandlers } from '../control-socket/server.ts';

/** The user's other devices, and control of this one from the web or a phone. */
export interface DeviceServices {
  /** Built only with `features.encryptedDevices`. */
  paired?: {
    /** The "nativeDevices." methods of the control socket. */
    methods: SocketHandlers;
    family: MethodFamily;
    tick(): Promise<void>;
    invalidateSession(): void;
    shutdown(): Promise<void>;
  };
  /** Built only with `features.remoteControl`. It polls by itself once started. */
  remoteControl?: RemoteControl;
  remoteControlSettings: {
    read(): Promise<RemoteControlSettings>;
    write(settings: RemoteControlSettings): Promise<void>;
  };
  remoteReportingAllowed(folder: string): Promise<boolean>;
}

export interface RemoteControl {
  start(): void;
  /** Polls now, unless a poll is under way. Never fails. */
  tick(): Promise<void>;
  stop(): Promise<void>;
}
