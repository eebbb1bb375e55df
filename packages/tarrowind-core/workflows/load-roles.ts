import type { MakeWorkflowRoles } from '../devices/device-service/workflow-roles.ts';

/** The only file of the workflows that the app's start loads. */
export async function loadRoles(): Promise<MakeWorkflowRoles> {
  const { WorkflowRoleManager } = await import('./roles/manager.ts');
  return (options) => new WorkflowRoleManager(options);
}
