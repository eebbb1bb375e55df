/** What the tray, a notice or another window can ask the manager to show. */
export type ManagerView =
  | 'dashboard'
  | 'integrations'
  | 'nativeAgents'
  | 'projects'
  | 'memory'
  | 'feryl'
  | 'updates'
  | 'settings'
  | 'account'
  | 'help'
  | 'activeTask';

/** The task that the view "activeTask" opens. */
export interface ActiveTaskTarget {
  cwd: string;
  agentId: string;
  runId: string;
}
