/*
 * Compares a stored handoff record with what the caller expects of it, and writes nothing. A
 * missing or foreign record and an unfinished output are turned down first. Then the sealed result
 * and the host evidence must both name the expected run and device, and the evidence must carry
 * the digests of that same result and its checks.
 */
import { sameRecord } from '../../agent/records/digests.ts';
import type { Persistence } from '../../devices/sealed/crypto-context.ts';
import { checkResultsDigest, evidenceDigest } from '../results/host-evidence.ts';
import { type HandoffRecord, handoffKey } from './record.ts';

interface ExpectedReceipt {
  accountId: string;
  projectId: string;
  nodeId: string;
  nodeEpoch: number;
  workflowRunId: string;
  handoffId: string;
  clientRequestId: string;
  approvalId: string;
  approvalDigest: string;
}

/** Whether this computer's record proves that it completed this very stage. Never fails. */
export async function verifyDeliveredReceipt(
  store: Pick<Persistence, 'read'>,
  expected: ExpectedReceipt,
): Promise<boolean> {
  const { accountId, projectId, nodeId, nodeEpoch, workflowRunId, handoffId } = expected;
  // A failed read counts as no record, and so ends in false.
  const record = await store.read<HandoffRecord>(handoffKey(accountId, projectId, handoffId)).catch(() => null);
  const output = record?.receipt?.output;
  // Of any status: a kill during the delivery leaves "completing", and the service may have the receipt all the same.
  if (record?.version !== 1 || record.clientRequestId !== expected.clientRequestId) return false;
  if (output?.execution_status !== 'completed' || !output.protected_result || !output.host_evidence) return false;
  const { protected_result, host_evidence } = output;
  // The expected values are laid over a copy of the stored envelope, so only these fields can make
  // the two differ. A stored senderEpoch of 2 against an expected 3 gives false.
  const isSealedHere = sameRecord(protected_result, {
    ...protected_result,
    accountId,
    runId: workflowRunId,
    senderDeviceId: nodeId,
    senderEpoch: nodeEpoch,
  });
  // Both digests are computed anew from the stored output. The lease id comes from the record, as
  // the caller does not supply one.
  return (
    isSealedHere &&
    sameRecord(host_evidence, {
      ...host_evidence,
      account_id: accountId,
      project_id: projectId,
      node_id: nodeId,
      node_epoch: nodeEpoch,
      workflow_run_id: workflowRunId,
      handoff_id: handoffId,
      lease_id: record.leaseId,
      approval_id: expected.approvalId,
      approval_digest: expected.approvalDigest,
      result_envelope_digest: evidenceDigest(protected_result),
      check_results_digest: checkResultsDigest(output),
    })
  );
}
