/** The state of a device's workflow roles. The records are open, so that a newer device can be read. */
import { z } from 'zod';
import { areDistinct, int, list, OffsetTimestamp, open, text, Uuid, unique, word } from '../../fields.ts';
import { CliProvider, ReasoningEffort, WireProtocol } from '../model-settings.ts';
import { WorkflowActivity } from './activity.ts';
import { ApprovalLifetime } from './role-setup.ts';

/**
 * A fixed set: an unknown state fails the record, whereas an unknown attention reason is read as
 * "unrecognized".
 */
const RoleState = z.enum(['disabled', 'ready', 'working', 'needs_attention']);
const CliExecution = open({
  kind: z.literal('cli'),
  provider: CliProvider,
  model: text(1, 200).optional(),
  effort: text(1, 30).optional(),
});

/**
 * A reason added here widens both the schema and RoleAttentionReason. The fallback "unrecognized"
 * is not part of that type.
 */
const roleAttentionReasons = [
  'credential_expired',
  'credential_missing',
  'approval_incomplete',
  'setup_changed',
  'server_unreachable',
  'server_unavailable',
  'access_refused',
  'request_refused',
  'task_needs_review',
  'monitoring_unavailable',
  'check_failed',
  'private_mode',
] as const;
export type RoleAttentionReason = (typeof roleAttentionReasons)[number];

/**
 * As an open record it drops keys that it doesn't declare. That is how attentionSince, which only
 * WindowRoles adds, stays out of a WorkflowStatus. Declaring such a key here would send it to
 * paired devices as well. The credential's expiry may be missing or null, and readers must handle
 * both.
 */
export const WorkflowRole = open({
  approvalLifetime: ApprovalLifetime.optional(),
  agentId: Uuid.optional(),
  conversationId: Uuid.optional(),
  id: Uuid,
  personaId: text(1, 100),
  agentName: text(1, 200),
  personaName: text(1, 200),
  enabled: z.boolean(),
  state: RoleState,
  attentionReason: word(...roleAttentionReasons).optional(),
  credentialExpiresAt: OffsetTimestamp.nullish(),
});
export type WorkflowRole = z.output<typeof WorkflowRole>;

/** The roles as this device's own window sees them. */
export const WindowRoles = unique(
  list(WorkflowRole.extend({ attentionSince: OffsetTimestamp.optional() }), 0, 16),
  (role) => role.id,
  'Duplicate workflow role',
);
export type WindowRoles = z.output<typeof WindowRoles>;

/**
 * "kind" selects the shape of the execution. Unknown keys inside either shape are tolerated, but
 * an unknown kind fails the configuration.
 */
export const WorkflowRoleConfiguration = open({
  approvalId: Uuid,
  executorId: Uuid.optional(),
  agentId: Uuid,
  nodeId: Uuid,
  personaId: text(1, 100),
  personaRevision: int(1),
  automaticHandoffSetupAvailable: z.boolean().optional(),
  execution: z.discriminatedUnion('kind', [
    CliExecution,
    open({
      kind: z.literal('model'),
      endpointId: Uuid,
      protocol: WireProtocol,
      model: text(1, 240),
      maxOutputTokens: int(128, 8192),
      reasoningEffort: ReasoningEffort.optional(),
      funding: z.literal('personal'),
    }),
  ]),
});
export type WorkflowRoleConfiguration = z.output<typeof WorkflowRoleConfiguration>;

/**
 * Three kinds of duplicate are refused. A role is the combination of node, persona and agent,
 * joined as a JSON array so that the borders between the parts stay distinct: personas "a" and "b"
 * for the same agent on the same node are two roles. The flatMap leaves out missing executor ids;
 * otherwise two configurations without one would count as duplicates of each other.
 */
export const WorkflowRoleConfigurations = list(WorkflowRoleConfiguration, 0, 16)
  .refine((all) => areDistinct(all.map((one) => one.approvalId)), 'Duplicate workflow approval')
  .refine(
    (all) => areDistinct(all.map((one) => JSON.stringify([one.nodeId, one.personaId, one.agentId]))),
    'Duplicate workflow role',
  )
  .refine((all) => areDistinct(all.flatMap((one) => one.executorId ?? [])), 'Duplicate workflow executor');
export type WorkflowRoleConfigurations = z.output<typeof WorkflowRoleConfigurations>;

/** A saved agent that may take a role. */
export const WorkflowSelectionAgent = open({
  id: Uuid,
  name: text(1, 200),
  paused: z.boolean(),
  execution: CliExecution.optional(),
  defaultModel: open({ endpointId: Uuid, model: text(1, 240) }).optional(),
});
export type WorkflowSelectionAgent = z.output<typeof WorkflowSelectionAgent>;

/**
 * Only enabled and state are required. The other lists stay undefined when they weren't sent, so a
 * reader can tell "not reported" from "none", but activity becomes an empty array and loses that
 * difference. Each list is bounded and refuses duplicates, activity by its handoff.
 */
export const WorkflowStatus = open({
  selectionAgents: unique(
    list(WorkflowSelectionAgent, 0, 16),
    (agent) => agent.id,
    'Duplicate workflow agent',
  ).optional(),
  roleSetup: z.boolean().optional(),
  roleControls: z.boolean().optional(),
  humanChat: z.boolean().optional(),
  peerChat: z.boolean().optional(),
  configurations: WorkflowRoleConfigurations.optional(),
  roles: unique(list(WorkflowRole, 0, 16), (role) => role.id, 'Duplicate workflow role').optional(),
  configuration: WorkflowRoleConfiguration.optional(),
  enabled: z.boolean(),
  state: RoleState,
  activity: unique(list(WorkflowActivity, 0, 10), (entry) => entry.handoffId, 'Duplicate workflow activity').default(
    [],
  ),
});
export type WorkflowStatus = z.output<typeof WorkflowStatus>;
