/** The words in which steps, roles and paired devices name a model or a coding CLI. */
import { z } from 'zod';
import { codingCliIds } from '../../coding-agents.ts';
import { modelProtocols } from '../../model-protocols.ts';

/** From the least effort to the most. */
export const reasoningEfforts = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export const ReasoningEffort = z.enum(reasoningEfforts);
export type ReasoningEffort = z.output<typeof ReasoningEffort>;

export const WireProtocol = z.enum(Object.keys(modelProtocols) as (keyof typeof modelProtocols)[]);
export type WireProtocol = z.output<typeof WireProtocol>;

/** Whose model it is, or "endpoint" for any other that a connection leads to. */
export const ModelProvider = z.enum([...Object.values(modelProtocols).map(({ provider }) => provider), 'endpoint']);
export type ModelProvider = z.output<typeof ModelProvider>;

export const CliProvider = z.enum(codingCliIds);
export type CliProvider = z.output<typeof CliProvider>;

// Both become arguments of a command, so neither may begin like an option.
export const CliModelName = z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._:/[\],=-]{0,199}$/);
export const CliEffort = z.string().regex(/^[a-z][a-z0-9_-]{0,29}$/);

export function effortHasModel(choice: { model?: string | undefined; effort?: string | undefined }): boolean {
  return choice.effort === undefined || choice.model !== undefined;
}
