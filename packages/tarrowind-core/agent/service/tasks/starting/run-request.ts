/** The checks of a run's request that need nothing but the request and its endpoints. */

import { optional, parseOrRefuse, StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import {
  effortAllowedForProtocol,
  type ModelEndpoint,
  ModelSpec,
  type RunBudget,
} from '@tarrowind/shared/agent/views/models.ts';
import { int, list, open, text } from '@tarrowind/shared/contracts/fields.ts';
import { z } from 'zod';
import { defaultBudget } from '../../../records/model-run.ts';
import type { NativeRunRequest } from '../../run/run.ts';

const INVALID = 'Invalid native agent request';

/** Folder, budget and models have refusals of their own, at their turn. */
const Shape = open({
  cwd: z.custom<string>(),
  task: text(1, 32_000).refine((task) => task.trim() !== ''),
  models: list(open({ endpointId: z.string(), model: z.custom<ModelSpec>() }), 0, 4),
  routingMode: optional(z.enum(['compare', 'fallback'])),
  budget: z.custom<RunBudget>(),
  featureId: optional(StrictUuid),
  clientRequestId: optional(StrictUuid),
  localOnly: optional(z.boolean()),
  allowMemoryWrites: optional(z.boolean()),
});

/**
 * Stricter than the shape above, which takes a model unchecked. It is applied once the endpoint is
 * known.
 */
const AdmittedModel = ModelSpec.extend({ model: text(1, 300).regex(/\S/), maxOutputTokens: int(1, 1_000_000) }).refine(
  effortAllowedForProtocol,
);

export function checkedRunRequest(value: unknown, isCli: boolean): NativeRunRequest {
  const request = parseOrRefuse(Shape, value, INVALID);
  // A CLI's run must name no models and any other run at least one; both mismatches fail here.
  if (isCli !== (request.models.length === 0)) throw new Error(INVALID);
  // Admission later overwrites the folder and the budget, and the copy keeps those changes away
  // from the caller's value.
  return structuredClone(request);
}

export function checkedBudget(given: RunBudget): RunBudget {
  try {
    const budget = defaultBudget(given);
    // 100 turns pass. 101 fall through to the same error as a budget that `defaultBudget` throws
    // on.
    if (budget.maxTurns <= 100) return budget;
  } catch {
    // Refused below, in words that a person can read.
  }
  throw new Error('Finite token, dollar and turn limits are required');
}

export function assertModelFits(given: unknown, endpoint: ModelEndpoint): void {
  const model = AdmittedModel.safeParse(given).data;
  // A model that fails the schema leaves `model` undefined, so it is refused here as a mismatch
  // too. A model that names no endpoint is taken to mean the given one.
  if (model?.protocol !== endpoint.protocol || (model.endpointId ?? endpoint.id) !== endpoint.id) {
    throw new Error('Model protocol does not match the approved endpoint');
  }
}
