/*
 * Turns the texts typed into the form into a preference that can be saved, or into the reason why
 * not. `readForm` builds the whole preference first, even from bad input, and then judges it: the
 * rules for credits come first, then the list from `rulesFor`, where the first broken rule
 * decides. The limits exported here also bound the inputs, so the form and this check agree.
 */
import type { ModelEndpoint, ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import type { ModelProvider } from '@tarrowind/shared/contracts/workflows/model-settings.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { creditPreferenceProblem } from '../../task-answer/credit.ts';
import type { FormDraft, ModelEntries, NumberEntry } from '../form/form-draft.ts';
import { PRESETS } from '../form/presets.ts';

export const MAX_OUTPUT_TOKENS = 65_536;
export const MAX_TURNS = 100;
export const CHECK_THE_MODEL = 'Check the model, pricing, and task limits before saving.';
export const FORMATS_WITH_EFFORT = Object.values(modelProtocols)
  .filter(({ takesEffort }) => takesEffort)
  .map(({ name }) => name)
  .join(' or ');

/**
 * `field` is missing when the problem belongs to no single entry, as with credits.
 */
type Reading =
  { preference: ModelPreference } | { problem: string; field?: { name: keyof ModelEntries; hint: string } };

/** The model that the form describes on this connection, or why it cannot be saved. */
export function readForm(draft: FormDraft, connection: ModelEndpoint): Reading {
  // A blank must not become 0, which `Number('')` would give and which would pass as a price. NaN
  // fails both `isAmount` and `isWhole`.
  const number = (name: NumberEntry) => (draft[name].trim() ? Number(draft[name]) : Number.NaN);
  // The format comes from the connection passed in, not from what the draft shows.
  const { id: endpointId, protocol } = connection;
  const preference: ModelPreference = {
    endpointId,
    model: {
      endpointId,
      provider: providerOf(connection),
      protocol,
      model: draft.model.trim(),
      maxOutputTokens: number('maxOutputTokens'),
      ...(draft.contextWindow.trim() && { contextWindow: number('contextWindow') }),
      ...(draft.effort && { reasoningEffort: draft.effort }),
      inputUsdPerMillion: number('inputPrice'),
      outputUsdPerMillion: number('outputPrice'),
    },
    budget: { maxTurns: number('maxTurns'), maxTokens: number('maxTokens'), maxCostUsd: number('maxCostUsd') },
    localOnly: draft.localOnly,
  };

  const { model, budget, localOnly } = preference;
  const problem = creditPreferenceProblem({ endpoint: connection, ...model, ...budget, localOnly });
  if (problem) return { problem };
  // With 8,192 output tokens and a total of 1,000, `maxTokens` is the first rule that fails, and
  // its hint is told.
  const broken = rulesFor(preference, connection).find(([, holds]) => !holds);
  return broken ? { problem: CHECK_THE_MODEL, field: { name: broken[0], hint: broken[2] } } : { preference };
}

function rulesFor(
  { model, budget, localOnly }: ModelPreference,
  connection: ModelEndpoint,
): [name: keyof ModelEntries, holds: boolean, hint: string][] {
  const output = model.maxOutputTokens;
  const anAmount = 'Enter an amount of 0 or more.';
  const roomForOutput = 'Enter at least as many as the output tokens per turn.';
  // The output limit stands before the two rules that measure against it, so a bad output limit is
  // reported itself. A missing context window is replaced by the output limit and so passes.
  return [
    ['model', model.model !== '', 'Choose or enter a model.'],
    ['maxCostUsd', isAmount(budget.maxCostUsd), anAmount],
    ['maxOutputTokens', isWhole(output, 1, MAX_OUTPUT_TOKENS), 'Enter a whole number from 1 to 65,536.'],
    ['maxTokens', isWhole(budget.maxTokens, output), roomForOutput],
    ['maxTurns', isWhole(budget.maxTurns, 1, MAX_TURNS), 'Enter a whole number from 1 to 100.'],
    ['contextWindow', isWhole(model.contextWindow ?? output, output), roomForOutput],
    [
      'effort',
      !model.reasoningEffort || modelProtocols[model.protocol].takesEffort,
      `Review the connection as ${FORMATS_WITH_EFFORT} first.`,
    ],
    ['inputPrice', isAmount(model.inputUsdPerMillion), anAmount],
    ['outputPrice', isAmount(model.outputUsdPerMillion), anAmount],
    [
      'localOnly',
      !localOnly || connection.localInference,
      'This needs a connection that was reviewed as running all models locally.',
    ],
  ];
}

/**
 * A server that isn't a provider's is saved as a plain endpoint.
 */
function providerOf({ kind, protocol, baseUrl }: ModelEndpoint): ModelProvider {
  if (kind !== 'provider') return 'endpoint';
  // Chat Completions is what everybody speaks.
  const isXai = URL.parse(baseUrl)?.hostname === new URL(PRESETS.xai.baseUrl).hostname;
  // Many servers speak this format, so it names a provider only on xAI's own host. Path and port
  // don't count, and an unreadable address counts as another host.
  return protocol === 'openai-chat' && !isXai ? 'endpoint' : modelProtocols[protocol].provider;
}

function isAmount(value: number): boolean {
  return Number.isFinite(value) && value >= 0;
}

/**
 * Fractions and NaN fail. Without `most`, the bound is the largest integer that a number holds
 * exactly.
 */
function isWhole(value: number, least: number, most = Number.MAX_SAFE_INTEGER): boolean {
  return Number.isInteger(value) && value >= least && value <= most;
}
