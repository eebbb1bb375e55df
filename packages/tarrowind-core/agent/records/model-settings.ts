/** A saved model with the limits of its tasks. */

import { parseOrRefuse, plainText, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import type * as models from '@tarrowind/shared/agent/views/models.ts';
import { closed, int } from '@tarrowind/shared/contracts/fields.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';
import { z } from 'zod';
import { effortAllowedForProtocol, ModelSpec, RunBudget } from './model-run.ts';

const INVALID = 'Invalid model settings';

const ModelPreference = closed({
  endpointId: StrictUuid,
  model: ModelSpec.extend({ model: plainText(300), maxOutputTokens: int(1, 1_000_000) }).refine(
    effortAllowedForProtocol,
  ),
  budget: RunBudget.extend({ maxTurns: int(1, 100) }),
  /** The model may only run where its inference is local. */
  localOnly: z.boolean(),
});
export type ModelPreference = models.ModelPreference;

export function parseModelSettings(value: unknown): ModelPreference {
  return parseOrRefuse(ModelPreference, value, INVALID);
}

/** The settings, if they also fit the endpoint that they name. */
export function checkModelSettings(
  value: unknown,
  endpoint: { id: string; protocol: string; localInference: boolean },
): ModelPreference {
  const preference = parseModelSettings(value);
  const { endpointId, model, localOnly } = preference;
  const isThere = endpointId === endpoint.id && model.endpointId === endpointId && model.protocol === endpoint.protocol;
  const speaksOwn = model.provider === 'endpoint' || model.provider === modelProtocols[model.protocol].provider;
  if (!isThere || !speaksOwn || (localOnly && !endpoint.localInference)) throw new Error(INVALID);
  return preference;
}
