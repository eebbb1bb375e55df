/** One of a task's models, and the destination that was approved for it when the task was admitted. */

import { codedError, hasKnownMessage } from '@tarrowind/shared/agent/errors.ts';
import type { ModelEndpoint, ModelSpec } from '@tarrowind/shared/agent/views/models.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import type { FolderIdentity } from '../../../../engine/identity/folder-identity.ts';
import { endpointFingerprint } from '../../../connections/approval.ts';
import type { NativeRun } from '../../run/run.ts';
import type { ModelRunServices } from './model-run-services.ts';

const CHANGED = 'NATIVE_CONNECTION_CHANGED';

export interface ModelRoute {
  modelRunId: string;
  endpointId: string;
  model: ModelSpec;
  /** The endpoint's fingerprint at admission. */
  destination: string;
}

export function routesOf({ request, childIds, destinations }: NativeRun): ModelRoute[] {
  return request.models.map((selection, index) => {
    const [modelRunId, destination] = [childIds[index], destinations[index]];
    if (!modelRunId || !destination) throw new Failure(UNEXPLAINED, 'Saved routing selection is invalid');
    return { ...selection, modelRunId, destination };
  });
}

/** Fails unless the run may go on and the route still leads where it did; in the latter case with these words. */
export async function checkRoute(
  { authority, connections }: ModelRunServices,
  run: NativeRun,
  route: ModelRoute,
  refusal: string,
): Promise<{ identity: FolderIdentity; endpoint: ModelEndpoint }> {
  const identity = await authority.current(run);
  const { endpoint } = await connections.endpoint(identity, route.endpointId).catch((failure) => {
    throw hasKnownMessage(failure) ? failure : codedError(CHANGED, errorMessage(failure));
  });
  if (endpointFingerprint(endpoint) !== route.destination) throw codedError(CHANGED, refusal);
  return { identity, endpoint };
}
