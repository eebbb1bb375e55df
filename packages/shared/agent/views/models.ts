/** Model connections and the models saved on them, as they are stored and as the windows get them. */
import type { z } from 'zod';
import { closed } from '../../contracts/fields.ts';
import type { ModelProvider, ReasoningEffort, WireProtocol } from '../../contracts/workflows/model-settings.ts';
import { plainText, StrictUuid } from '../fields.ts';

export type EndpointKind =
  'ollama' | 'vllm' | 'lmstudio' | 'llamacpp' | 'openllm' | 'mlx' | 'exo' | 'openai-compatible' | 'provider';

export type EndpointAuth = 'none' | 'bearer' | 'api_key';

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

/** What a user asks to connect. */
export interface EndpointDraft
  extends Pick<ModelEndpoint, 'id' | 'name' | 'baseUrl' | 'protocol' | 'kind' | 'auth' | 'privateNetwork'> {
  localInference?: boolean;
}

export interface EndpointHealth {
  healthy: boolean;
  models: EndpointModel[];
  checkedAt: string;
  failure?: 'unreachable' | 'unauthorized' | 'http_error' | 'invalid_response';
  status?: number;
}

export interface ProviderKeyStatus {
  configured: boolean;
  provider: WireProtocol;
  updated_at: string | null;
}

export interface ModelSpec {
  provider: ModelProvider;
  protocol: WireProtocol;
  model: string;
  endpointId?: string;
  contextWindow?: number;
  reasoningEffort?: ReasoningEffort;
  maxOutputTokens: number;
  inputUsdPerMillion: number;
  outputUsdPerMillion: number;
}

export interface RunBudget {
  maxTurns: number;
  maxTokens: number;
  maxCostUsd: number;
}

/** A saved model with the limits of its tasks. */
export interface ModelPreference {
  endpointId: string;
  model: ModelSpec;
  budget: RunBudget;
  localOnly: boolean;
}

/** Names one saved model. */
export const SavedModelRef = closed({ endpointId: StrictUuid, model: plainText(300) });
export type SavedModelRef = z.output<typeof SavedModelRef>;
