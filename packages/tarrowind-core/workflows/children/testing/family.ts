/** Parents, children and the permissions between them, on `startWorkflows`. */
import type { WorkflowRoleConfiguration } from '@tarrowind/shared/contracts/workflows/roles/role-status.ts';
import type { ModelServerOptions } from '@tarrowind/stand-ins/models/server.ts';
import type { PhoneStage } from '@tarrowind/stand-ins/phone/stages.ts';
import type { GrantOrder } from '@tarrowind/stand-ins/service/workflows/children/grants.ts';
import { expect, vi } from 'vitest';
import { type RoleOrder, type StartedWorkflows, startWorkflows } from '../../testing/start-workflows.ts';

/** Several stages run in each test, and every step of each asks the service who is signed in. */
export const WAIT = { timeout: 240_000, interval: 500 };

/** A coding CLI has its context chosen by the service, from its own task. A model chooses it on the computer. */
export const CLI_CONTEXT = '/api/v1/resolve/v2';

export interface RoleOn {
  computer: StartedWorkflows;
  role: WorkflowRoleConfiguration;
}

/** Its idle roles leave the processor to those at work. */
export async function startComputer(server?: ModelServerOptions): Promise<StartedWorkflows> {
  const computer = await startWorkflows(server && { server });
  await computer.stopTicking();
  computer.keepTicking(1000);
  return computer;
}

/** The paths of the requests that hold one of these words in the clear. */
export async function toldToService({ standIn }: Pick<StartedWorkflows, 'standIn'>, words: RegExp): Promise<string[]> {
  return (await standIn.requests()).filter((request) => words.test(JSON.stringify(request))).map(({ path }) => path);
}

export async function parentOn(computer: StartedWorkflows, order: RoleOrder = {}): Promise<RoleOn> {
  const persona = { capabilities: ['reasoning', 'agent_delegation'] };
  return { computer, role: await computer.approveRole({ persona, ...order }) };
}

export async function childOn(computer: StartedWorkflows, personaId: string, order: RoleOrder = {}): Promise<RoleOn> {
  return { computer, role: await computer.approveRole({ persona: { id: personaId, revision: 9 }, ...order }) };
}

export function askRecipient({ computer: { devices, cwd } }: RoleOn, action: object) {
  return devices.workflowRecipient({ cwd, ...action });
}

/** The action that asks whether the child may take tasks from the parent. */
export async function permissionFor(parent: RoleOn, child: RoleOn, limits: object = {}) {
  const { roles } = await askRecipient(parent, { action: 'list' });
  return {
    action: 'prepare',
    approvalId: child.role.approvalId,
    parent: roles.find(({ peer }) => peer.approval_id === parent.role.approvalId)?.peer,
    purpose: 'Parts of the shop',
    maxTaskBytes: 8000,
    maxResultBytes: 32_000,
    minutes: 30,
    ...limits,
  };
}

/** Gives the policy's id, once the service has it. */
export async function allow(parent: RoleOn, child: RoleOn, limits?: object): Promise<string> {
  const { id, actionHash } = (await askRecipient(child, await permissionFor(parent, child, limits))).review!;
  await askRecipient(child, { action: 'approve', id, actionHash });
  await expect
    .poll(async () => (await askRecipient(child, { action: 'list' })).pendingPublicationIds, WAIT)
    .toEqual([]);
  return id;
}

/** A stage that waits for its grant, and gets it. */
export async function startGranted({ computer, role }: RoleOn, steps: string[], order?: GrantOrder) {
  const input = { task: steps.join('\n'), native_grant_setup: { version: 1, wait_for_permission: true } };
  const stage: PhoneStage = await computer.phone.startStage(role, input);
  await stage.claimed();
  return { stage, grant: await computer.standIn.workflows.grantChildren(stage.handoffId, order) };
}

/** A parent and a developer that may take its tasks, on one computer. */
export async function startFamily(parentAgent: 'model' | 'codex' = 'model', limits?: object) {
  const computer = await startComputer();
  const parent = await parentOn(computer, { agent: parentAgent });
  const child = await childOn(computer, 'developer');
  return { ...computer, parent, child, policyId: await allow(parent, child, limits) };
}

export function askedChildOf(stage: PhoneStage) {
  return vi.waitUntil(() => stage.waitingChild(), WAIT);
}
