import { randomUUID } from 'node:crypto';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import type { RoleReview } from '@tarrowind/shared/contracts/workflows/roles/role-setup.ts';
import type { PersonaDefinition } from '@tarrowind/shared/contracts/workflows/steps/personas.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import type { ModelServerOptions } from '@tarrowind/stand-ins/models/server.ts';
import { type Models, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import type { PairedPhone } from '@tarrowind/stand-ins/phone/paired-phone.ts';
import { vi } from 'vitest';
import type { AgentSetup } from '../../agent/service/testing/start-agent.ts';
import type {
  FolderStatus,
  MakeWorkflowRoles,
  WorkflowRoleOptions,
} from '../../devices/device-service/workflow-roles.ts';
import { type StartedDevices, startDevices } from '../../devices/testing/start-devices.ts';
import { loadRoles } from '../load-roles.ts';

export const WAIT = { timeout: 240_000, interval: 100 };

export interface RoleOrder {
  /** A new agent of that kind, a model that follows its task unless given; or one that is saved already. */
  agent?: 'model' | CodingCliId | LocalAgentDefinition;
  /** Laid over a new persona that only reasons. */
  persona?: Partial<PersonaDefinition>;
  commandFiles?: { check: string; file: string }[];
  sameHostChildren?: boolean;
  approvalLifetime?: RoleReview['approvalLifetime'];
}

export type StartedWorkflows = ReturnType<typeof workflowsOn>;

interface Around {
  phone: PairedPhone;
  /** Against this computer's. */
  phoneClock: { aheadMs: number };
  /** The phone's request to this folder: gives the result, or fails with the refusal's sentence. */
  ask<Result = Record<string, unknown>>(action: string, input?: object): Promise<Result>;
  models: Models;
  ticks: { begun: number };
  clis: ReturnType<typeof standInAgents>;
}

/**
 * `startDevices` with the roles on it and ticking, a trusted phone, a model server and the three CLIs.
 *
 * @example
 * const { approveRole, phone } = await startWorkflows();
 * const role = await approveRole({ agent: 'codex', persona: { capabilities: ['reasoning', 'agent_chat'] } });
 * const { text } = await (await phone.startStage(role, { task: 'say: hello' })).result();
 */
export async function startWorkflows({
  server,
  ...setup
}: AgentSetup & { server?: ModelServerOptions } = {}): Promise<StartedWorkflows> {
  const clis = standInAgents();
  const managedRuntime = async () => ({ state: 'ready', executable: process.execPath }) as never;
  const ticks = { begun: 0 };
  const loadCounted = async (): Promise<MakeWorkflowRoles> => {
    const makeRoles = await loadRoles();
    const counted = (roots: WorkflowRoleOptions['roots']) => () => {
      ticks.begun++;
      return roots();
    };
    return (options) => makeRoles({ ...options, roots: counted(options.roots) });
  };
  const computer = await startDevices(
    { loadRoles: loadCounted },
    { ...setup, engine: { managedRuntime, ...setup.engine } },
  );
  const { phone, phoneClock, ask } = await computer.withPhone();
  return workflowsOn(computer, { phone, phoneClock, ask, clis, ticks, models: await startModels(server) });
}

function workflowsOn(computer: StartedDevices, around: Around) {
  const { cwd, projectId, standIn, devices } = computer;
  const savedPlays = new Map<string, string>();

  /** A role's model must be one that its server is known to offer. */
  async function saveRoleModel(play = 'follows-the-task', members: Partial<LocalAgentDefinition> = {}) {
    const model = around.models.model(play, 'openai-chat', { contextWindow: 200_000 });
    // Approving the server again would for a moment take the model from the roles that have it.
    let endpointId = savedPlays.get(play);
    if (!endpointId) {
      ({ endpointId } = await computer.saveModel(around.models, play, { model }));
      await computer.handlers['agent.endpoint.probe']({ cwd, endpointId });
      savedPlays.set(play, endpointId);
    }
    return computer.saveAgent({ defaultModel: { endpointId, model: play }, ...members });
  }

  /** What `workflowPrepare` takes, with the agent saved and the persona at the service. */
  async function roleChoice({ agent = 'model', persona, ...more }: RoleOrder = {}) {
    const definition: PersonaDefinition = {
      id: `persona_${randomUUID().slice(0, 8)}`,
      revision: 1,
      name: 'Tester',
      instructions: 'Do as the task says.',
      skills: [],
      skill_bindings: [],
      checks: [],
      evidence: '',
      capabilities: ['reasoning'],
      cadence: { debounce_seconds: 0, followup_seconds: 0, max_attempts: 1 },
      ...persona,
    };
    await standIn.seed('personas', { project_id: projectId, definition });
    const saved =
      typeof agent !== 'string' ? agent : await (agent === 'model' ? saveRoleModel() : computer.saveCliAgent(agent));
    const peerDeviceId = around.phone.identity.deviceId;
    return {
      cwd,
      agentId: saved.id,
      personaId: definition.id,
      personaRevision: definition.revision,
      peerDeviceId,
      ...more,
    };
  }

  const roleStatus = (approvalId?: string) => devices.workflowStatus({ cwd, approvalId });
  const roleStatusWhen = (approvalId: string, isReached: (status: FolderStatus) => unknown) =>
    vi.waitFor(async () => {
      const status = await roleStatus(approvalId);
      const { roles, activity } = status;
      if (!isReached(status)) throw new Error(`The roles are ${JSON.stringify({ roles, activity })}`);
      return status;
    }, WAIT);

  return {
    ...computer,
    ...around,
    saveRoleModel,
    roleChoice,
    roleStatus,
    roleStatusWhen,
    /** Gives the role's configuration, once it has registered: what `phone.startStage` takes. */
    async approveRole(order?: RoleOrder) {
      const { id, actionHash } = await devices.workflowPrepare(await roleChoice(order));
      await devices.workflowApprove({ cwd, id, actionHash });
      return (await roleStatusWhen(id, ({ configuration }) => configuration?.executorId)).configuration!;
    },
    /** The processes of that CLI that were given a task, unlike those that were only probed. */
    taskPids: (cli: keyof Around['clis']) => [
      ...new Set(
        around.clis[cli].log().flatMap((line) => (JSON.stringify(line.detail).includes('User task:') ? line.pid : [])),
      ),
    ],
    /** Of the project's account. */
    setPrivateMode: (on: boolean) =>
      standIn.update('accounts', standIn.demo.accountId, { private_until: on ? '2999-01-01T00:00:00.000Z' : null }),
    /** Resolves after two whole ticks of the roles that began after this call. */
    async someTicks() {
      const before = around.ticks.begun;
      await vi.waitUntil(() => around.ticks.begun > before + 2, WAIT);
    },
    /** It and this one trust each other, and both trust the phone. Its CLIs would share this one's working folder. */
    async secondComputer() {
      const other = await startDevices({ loadRoles }, { beside: computer });
      await other.trust(around.phone);
      for (const [one, another] of [
        [computer, other],
        [other, computer],
      ] as const) {
        const { identity, fingerprint } = await another.devices.status({ cwd });
        await one.devices.trust({ cwd, deviceId: identity!.deviceId, fingerprint: fingerprint! });
      }
      other.keepTicking(500);
      return workflowsOn(other, around);
    },
    async restart(meanwhile?: () => Promise<unknown>) {
      const again = await computer.restart(meanwhile);
      again.keepTicking();
      return workflowsOn(again, around);
    },
  };
}
