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
  remoteControl?: { start(): void; stop(): Promise<void> };
  remoteReportingAllowed(folder: string): Promise<boolean>;
}
