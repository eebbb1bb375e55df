/** "private": the service captures nothing. "read_only": agents read team memory but change none of it. */
export type PrivateModeLevel = 'private' | 'read_only';

export type CaptureMode = 'normal' | PrivateModeLevel;

export const privateModeDurations = ['1h', 'end_of_day', 'forever', 'off'] as const;
export type PrivateModeDuration = (typeof privateModeDurations)[number];

export interface PrivateModeSetting {
  /** An ISO-8601 time, which may have passed; "infinity"; or null when the mode is off. */
  until: string | null;
  level: PrivateModeLevel | null;
}

export interface PrivateModeState extends PrivateModeSetting {
  signedIn: boolean;
  /** Whether the account may use private mode. */
  allowed: boolean;
}

/** "Done means deployed": agents cannot call work complete until it is merged. */
export interface DoneGateSetting {
  enabled: boolean;
  canWrite: boolean;
}
