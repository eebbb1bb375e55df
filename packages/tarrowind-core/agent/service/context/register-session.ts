/** Opens a run's session at the service, and binds the chosen document versions to it. */

import type { ContextProvenance } from '@tarrowind/shared/agent/views/run-status.ts';
import { fieldsOf, isFilled, isRecord } from '@tarrowind/shared/json.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { invocationUuid } from '../../records/digests.ts';
import type { ContextDocument } from '../../run-context/context-document.ts';
import type { InventoryDigests } from '../../run-context/context-inventory.ts';
import type { ContextReader } from './context-reader.ts';

export interface Session {
  id: string;
  /** The project's context when the session was opened, as the service sent it. */
  manifestHash: unknown;
}

export interface ContextReceipt extends Omit<ContextProvenance, 'source'> {
  sessionId: string;
}

/**
 * Needs to come before `bindContext`, which uses the session's id in its path and its manifest
 * hash in its body.
 */
export async function openSession(reader: ContextReader): Promise<Session> {
  const { projectId, request } = reader.run;
  const reply = await reader.send('session', '/agent/sessions', {
    mode: 'sidecar',
    agent_kind: 'vextal-agent',
    project_id: projectId,
    feature_id: request.featureId,
    metadata: { native: true },
  });
  // Advanced before the reply is checked, so that a throw below is marked as a bad receipt and not
  // as a failed request.
  reader.marker.stage = 'sessionReceipt';
  if (!isRecord(reply) || !isUuid(reply.id)) throw new Error('Invalid native session receipt');
  // Passed on unchecked, hence `unknown` in the type; `bindContext` sends it back as it came.
  return { id: reply.id, manifestHash: reply.context_manifest_hash };
}

/** Documents that were chosen here come with their inventory's digests, which the receipt must repeat. */
export async function bindContext(
  reader: ContextReader,
  session: Session,
  documents: ContextDocument[],
  inventory?: InventoryDigests,
): Promise<ContextReceipt> {
  // The keys are the service's field names, because the same object is spread into the request and
  // then compared with the receipt.
  const digests = inventory && {
    context_manifest_hash: inventory.manifestHash,
    inventory_revision: inventory.inventoryRevision,
    inventory_policy_hash: inventory.inventoryPolicyHash,
  };
  // The inventory's digests are spread after the session's manifest hash and so replace it.
  // Without an inventory the spread adds nothing, and the session's hash is sent.
  const reply = await reader.send('registration', `/agent/native/sessions/${session.id}/context`, {
    receipt_id: invocationUuid(`${reader.run.snapshot.id}:context`),
    context_manifest_hash: session.manifestHash,
    ...digests,
    document_versions: documents.map(({ id, versionId }) => ({ document_id: id, version_id: versionId })),
  });
  reader.marker.stage = 'contextReceipt';
  const receipt = fieldsOf(reply);
  const { audit_id: auditId, context_bundle_id: bundleId, context_manifest_hash: manifestHash } = receipt;
  // Without an inventory there is nothing to compare, and `every` on an empty list is true.
  const agrees = Object.entries(digests ?? {}).every(([name, digest]) => receipt[name] === digest);
  const isWhole = isUuid(auditId) && isUuid(bundleId) && isFilled(manifestHash);
  // The generation has to arrive as a number: a text such as '3' is not a safe integer and fails
  // here, so `Number` below converts nothing and only satisfies the type.
  if (!agrees || !isWhole || !Number.isSafeInteger(receipt.context_generation)) {
    throw new Error('Invalid native context receipt');
  }
  return { sessionId: session.id, auditId, bundleId, manifestHash, generation: Number(receipt.context_generation) };
}
