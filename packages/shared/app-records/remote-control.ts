/** Which folders the user lets the phone and web clients work in. */
export interface RemoteControlSettings {
  enabled: boolean;
  workspace_roots: string[];
}

export type RemoteControlEligibility =
  | 'build-unavailable'
  | 'sign-in-required'
  | 'project-conflict'
  | 'project-required'
  | 'account-scope-unavailable'
  | 'ready';

export interface RemoteControlStatus extends RemoteControlSettings {
  available: boolean;
  workspace_eligibility: { root: string; state: RemoteControlEligibility }[];
}
