/** The requests by which a paired device drives this one's agents and workflow roles. */
import { z } from 'zod';
import { closed, int, oneOf, text, trimmedText, Uuid } from '../../fields.ts';
import { RecipientPolicyAction } from '../children/recipient-policies.ts';
import { CliEffort, CliModelName, CliProvider, effortHasModel, ReasoningEffort } from '../model-settings.ts';
import { WorkflowSetupAction } from './role-setup.ts';
import { WorkflowChatRequest } from './task-conversation.ts';
import { TaskReadRequest } from './task-reads.ts';

export const privateModeRemoteText =
  'Private mode is on for this account. Remote tasks and task history are unavailable until it is turned off.';

/**
 * An action without parameters must still send an empty object, and any key in it is refused.
 */
const NoInput = closed({});
const RoleInput = closed({ approvalId: Uuid });
/**
 * "stop" takes this as it is, while "status" and "approve" extend it. The extended forms stay
 * closed, so they refuse unknown keys too.
 */
const RunInput = closed({ runId: Uuid });

/**
 * An empty override and a model alone both pass; { effort: "high" } alone is refused, because an
 * effort has meaning only for a named model.
 */
export const CliOverride = closed({ model: CliModelName.optional(), effort: CliEffort.optional() }).refine(
  effortHasModel,
  'Effort requires an explicit model.',
);
export type CliOverride = z.output<typeof CliOverride>;

export const ModelChoice = closed({ endpointId: Uuid, model: text(1, 300) });
export type ModelChoice = z.output<typeof ModelChoice>;

/**
 * A model or effort may be an empty string here, which CliOverride refuses. The longest time
 * limit, 10,080 minutes, is seven days. Execution and default model are both optional, and the
 * schema accepts a draft with either, both or neither.
 */
export const RemoteAgentDraft = closed({
  id: Uuid,
  name: trimmedText(1, 80),
  execution: closed({
    kind: z.literal('cli'),
    provider: CliProvider,
    model: text(0, 200).optional(),
    effort: text(0, 30).optional(),
  }).optional(),
  defaultModel: ModelChoice.optional(),
  cliTimeLimitMinutes: int(1, 10_080).optional(),
  paused: z.boolean(),
  maxConcurrentRuns: int(1, 3),
  memoryMode: z.enum(['read', 'read-write']).optional(),
});
export type RemoteAgentDraft = z.output<typeof RemoteAgentDraft>;

/** What a paired device asks of this one. */
export const AgentControlRequest = oneOf(
  'action',
  {
    read: { input: TaskReadRequest },
    workflow_setup: { input: WorkflowSetupAction },
    workflow_native_recipient: { input: RecipientPolicyAction },
    workflow_chat: { input: WorkflowChatRequest },
    workflow_status: { input: NoInput },
    workflow_disable: { input: RoleInput },
    workflow_retry: { input: RoleInput },
    catalog: { input: NoInput },
    models: { input: closed({ provider: CliProvider }) },
    prepare: { input: closed({ agent: RemoteAgentDraft }) },
    save: { input: closed({ reviewId: Uuid }) },
    start: {
      input: closed({
        agentId: Uuid,
        task: trimmedText(1, 30_000),
        cliOverride: CliOverride.optional(),
        modelOverride: ModelChoice.optional(),
        reasoningEffortOverride: ReasoningEffort.nullish(),
        continueFromRunId: Uuid.optional(),
        featureId: Uuid.optional(),
      }),
    },
    status: { input: RunInput.extend({ after: int(0, 2_000_000).optional() }) },
    history: { input: closed({ agentId: Uuid }) },
    stop: { input: RunInput },
    approve: {
      input: RunInput.extend({ approvalId: Uuid, turnId: text(1, 200), decision: z.enum(['allow', 'deny']) }),
    },
  },
  { kind: z.literal('agent_control'), version: z.literal(1), id: Uuid, project: Uuid.optional(), expiresAt: int(1) },
);
export type AgentControlRequest = z.output<typeof AgentControlRequest>;

/**
 * The answer is matched to its request by requestId, which corresponds to the request's id. The
 * result is unknown because its shape depends on the action, so the receiver has to parse it with
 * the schema of the action it sent. Nothing here ties "ok" to the presence of a result or an
 * error: a reader must not infer one from the other. The time may be fractional, unlike the whole
 * number in a request's expiresAt.
 */
export const AgentControlResult = closed({
  kind: z.literal('agent_control_result'),
  version: z.literal(1),
  requestId: Uuid,
  ok: z.boolean(),
  observedAt: z.number(),
  result: z.unknown().optional(),
  error: text(0, 600).optional(),
});
/**
 * Since the result is typed as unknown, the compiler forces a caller to narrow it before use.
 */
export type AgentControlResult = z.output<typeof AgentControlResult>;
