/** Where a step runs: on a model, through a coding CLI, on an executor or on a worker. */
import { z } from 'zod';
import { closed, int, list, text, trimmedText, Uuid } from '../../fields.ts';
import {
  CliEffort,
  CliModelName,
  CliProvider,
  effortHasModel,
  ModelProvider,
  ReasoningEffort,
  WireProtocol,
} from '../model-settings.ts';

/** A model of the service's catalogue, run by its provider. */
export const ProviderModelRoute = closed({
  provider: ModelProvider.exclude(['endpoint']),
  catalog_model_id: trimmedText(1, 240),
  provider_model_id: trimmedText(1, 240),
  funding: z.enum(['personal', 'workspace', 'vextal']),
  max_output_tokens: int(128, 8192),
  execution_target: closed({ kind: z.literal('cloud'), node_id: Uuid.optional() }).optional(),
});
export type ProviderModelRoute = z.output<typeof ProviderModelRoute>;

/** A model behind an approved connection of one device. */
export const EndpointModelRoute = closed({
  provider: z.literal('endpoint'),
  reasoning_effort: ReasoningEffort.optional(),
  protocol: WireProtocol,
  catalog_model_id: trimmedText(1, 240).optional(),
  provider_model_id: trimmedText(1, 240),
  funding: z.enum(['personal', 'workspace']),
  max_output_tokens: int(128, 8192),
  execution_target: closed({
    kind: z.literal('endpoint'),
    endpoint_id: Uuid,
    node_id: Uuid.optional(),
    local_model_id: text(1, 240).optional(),
  }),
});
export type EndpointModelRoute = z.output<typeof EndpointModelRoute>;

const fallbacks = {
  fallbacks: list(z.discriminatedUnion('provider', [ProviderModelRoute, EndpointModelRoute]), 0, 3).optional(),
};
const credential = {
  credential_scope: z.enum(['personal', 'workspace', 'platform']),
  credential_id: Uuid.nullable(),
  actor_id: Uuid,
};

export const ModelBinding = z.discriminatedUnion('provider', [
  ProviderModelRoute.extend(fallbacks),
  EndpointModelRoute.extend(fallbacks),
]);
export type ModelBinding = z.output<typeof ModelBinding>;

/** The model that actually ran. */
export const ModelInvocation = z.discriminatedUnion('provider', [
  ProviderModelRoute.extend({ ...fallbacks, ...credential }),
  EndpointModelRoute.extend({ ...fallbacks, ...credential }),
]);
export type ModelInvocation = z.output<typeof ModelInvocation>;

/** The coding CLI of one device's saved agent, paid by the CLI's own plan. */
export const CliBinding = closed({
  provider: CliProvider,
  funding: z.literal('subscription'),
  node_id: Uuid,
  agent_id: Uuid,
  model: CliModelName.optional(),
  effort: CliEffort.optional(),
}).refine(effortHasModel, 'Effort requires an explicit model.');
export type CliBinding = z.output<typeof CliBinding>;

/** The executor that is registered for one role approval. */
export const ExecutorBinding = closed({ executor_id: Uuid, approval_id: Uuid });
export type ExecutorBinding = z.output<typeof ExecutorBinding>;

export const WorkerBinding = closed({ executor_id: Uuid, funding: z.literal('external') });
export type WorkerBinding = z.output<typeof WorkerBinding>;
