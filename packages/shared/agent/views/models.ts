/** Model connections and the models saved on them, as they are stored and as the windows get them. */
import { z } from 'zod';
import { closed, int, open, text, trimmedText } from '../../contracts/fields.ts';
import {
  ModelProvider,
  ReasoningEffort,
  reasoningEfforts,
  WireProtocol,
} from '../../contracts/workflows/model-settings.ts';
import { isFilled } from '../../json.ts';
import { modelProtocols } from '../../model-protocols.ts';
import { optional, plainText, StrictUuid } from '../fields.ts';

export const EndpointKind = z.enum([
  'ollama',
  'vllm',
  'lmstudio',
  'llamacpp',
  'openllm',
  'mlx',
  'exo',
  'openai-compatible',
  'provider',
]);
export type EndpointKind = z.output<typeof EndpointKind>;

const EndpointAuth = z.enum(['none', 'bearer', 'api_key']);
export type EndpointAuth = z.output<typeof EndpointAuth>;

export type ToolSupport = 'supported' | 'unsupported' | 'unknown';

export interface EndpointModel {
  id: string;
  tools: ToolSupport;
  toolsSource?: 'server' | 'probe';
  contextWindow: number | null;
  /** Whether the window is the model's largest, or the one that its server has loaded. */
  contextWindowSource?: 'maximum' | 'active';
  /** Only models that are paid with credits have a label and prices. */
  label?: string;
  inputUsdPerMillion?: number;
  outputUsdPerMillion?: number;
}

export interface ModelEndpoint {
  id: string;
  name: string;
  baseUrl: string;
  protocol: WireProtocol;
  kind: EndpointKind;
  auth: EndpointAuth;
  /** Approved as an address of a private network; only then may it be plain HTTP. */
  privateNetwork: boolean;
  /** The user has declared that nothing sent there is passed on to a cloud. */
  localInference: boolean;
  models: EndpointModel[];
  funding?: 'credits';
  creditConsent?: boolean;
}

export interface ListedEndpoint extends ModelEndpoint {
  approved: boolean;
}

/** What a user asks to connect. Other members are dropped: models and funding are not the caller's to claim. */
export const EndpointDraft = open({
  id: StrictUuid,
  name: text(1, 100).refine(isFilled),
  baseUrl: z.string(),
  protocol: WireProtocol,
  kind: EndpointKind,
  auth: EndpointAuth,
  privateNetwork: z.boolean(),
  localInference: z.boolean().default(false),
});
export type EndpointDraft = z.input<typeof EndpointDraft>;

export interface EndpointHealth {
  healthy: boolean;
  models: EndpointModel[];
  checkedAt: string;
  failure?: 'unreachable' | 'unauthorized' | 'http_error' | 'invalid_response';
  status?: number;
}

export const ProviderKeyStatus = open({
  configured: z.boolean(),
  provider: WireProtocol,
  updated_at: z.string().nullable(),
});
export type ProviderKeyStatus = z.output<typeof ProviderKeyStatus>;

const Dollars = z.number().min(0);

export const ModelSpec = closed({
  provider: ModelProvider,
  protocol: WireProtocol,
  model: trimmedText(1, 300),
  endpointId: optional(text(1, 300)),
  contextWindow: optional(int(1)),
  reasoningEffort: optional(ReasoningEffort),
  maxOutputTokens: int(1),
  inputUsdPerMillion: Dollars,
  outputUsdPerMillion: Dollars,
});
export type ModelSpec = z.output<typeof ModelSpec>;

export function effortAllowedForProtocol({ protocol, reasoningEffort }: ModelSpec): boolean {
  if (reasoningEffort === undefined) return true;
  return modelProtocols[protocol].takesEffort && reasoningEfforts.includes(reasoningEffort);
}

export const RunBudget = closed({ maxTurns: int(1), maxTokens: int(1), maxCostUsd: Dollars });
export type RunBudget = z.output<typeof RunBudget>;

/** A saved model with the limits of its tasks. */
export const ModelPreference = closed({
  endpointId: StrictUuid,
  model: ModelSpec.extend({ model: plainText(300), maxOutputTokens: int(1, 1_000_000) }).refine(
    effortAllowedForProtocol,
  ),
  budget: RunBudget.extend({ maxTurns: int(1, 100) }),
  /** The model may only run where its inference is local. */
  localOnly: z.boolean(),
});
export type ModelPreference = z.output<typeof ModelPreference>;

/** Names one saved model. */
export const SavedModelRef = closed({ endpointId: StrictUuid, model: plainText(300) });
export type SavedModelRef = z.output<typeof SavedModelRef>;
