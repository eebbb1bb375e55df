/** The folders in which agents may work, and whether they can. */

export type ReadinessState =
  | 'ready'
  | 'sign-in-required'
  | 'project-required'
  | 'account-mismatch'
  | 'project-unavailable'
  | 'project-conflict'
  | 'server-unavailable'
  | 'server-update-required'
  | 'private-mode'
  | 'unavailable';

export interface ReadinessContext {
  currentAccountName: string;
  projectAccountName?: string;
  projectName?: string;
  capturePolicy?: 'private' | 'read_only';
  /** The one or two accounts that impose the policy. */
  captureAccountNames?: string[];
}

export interface AgentReadiness {
  state: ReadinessState;
  message: string;
  context?: ReadinessContext;
}

export interface AgentWorkspace {
  root: string;
  /** Empty or null while the folder is not linked. */
  project_id: string | null;
  project_name: string | null;
  root_exists: boolean;
}

export interface AgentAccounts {
  defaultAccountId: string | null;
  accounts: { id: string; name: string }[];
}
