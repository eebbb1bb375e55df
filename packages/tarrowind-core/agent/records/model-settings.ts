/** A saved model with the limits of its tasks. */

import { parseOrRefuse } from '@tarrowind/shared/agent/fields.ts';
import { ModelPreference } from '@tarrowind/shared/agent/views/models.ts';
import { modelProtocols } from '@tarrowind/shared/model-protocols.ts';

const INVALID = 'Invalid model settings';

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
