import type { LocalTaskView, RecoveryView, RunResult, RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { RESULT_PIECE_CHARACTERS } from '@tarrowind/shared/contracts/workflows/roles/task-reads.ts';
import { jsonBytes } from '@tarrowind/shared/json.ts';
import { MAX_PAYLOAD_BYTES } from '../../relay/send.ts';

const MAX_SUMMARISED = 16;
/** Leaves room for the reply around it. */
const MAX_STATUS_BYTES = MAX_PAYLOAD_BYTES - 1024;
/** A peer may be of an earlier version, and know no others. */
const REASONS_OF_PEERS = ['interrupted', 'cli_not_started', 'uncertain_operation', 'unknown_usage', 'context_expired'];

/** A run's status for a peer: one piece of its text, and its results only as figures. */
export function remoteStatusOf(status: RunStatus, wanted = 0) {
  const { localTask, results, text, savedFiles, savedFilesOmitted, recovery, ...rest } = status;
  const after = Math.min(wanted, text.length);
  const next = Math.min(after + RESULT_PIECE_CHARACTERS, text.length);
  const shown = {
    ...rest,
    ...(results.length > 0 && { resultSummary: summarizeResultUsage(results) }),
    text: text.slice(after, next),
    after,
    next,
    total: text.length,
    ...(localTask && { localTask: taskOf(localTask) }),
    ...(recovery && { recovery: recoveryOf(recovery) }),
  };
  if (jsonBytes(shown) <= MAX_STATUS_BYTES) return shown;
  // A talkative command must not keep the peer from seeing the task, and what waits for approval. Its output is an artifact.
  const codingCommands = rest.codingCommands?.map((command) => ({
    ...command,
    stdout: '',
    stderr: '',
    truncated: true,
  }));
  return { ...shown, codingCommands };
}

function recoveryOf(recovery: RecoveryView): RecoveryView {
  if (REASONS_OF_PEERS.includes(recovery.reason)) return recovery;
  return { state: 'review_required', reason: 'uncertain_operation' };
}

function summarizeResultUsage(results: RunResult[]) {
  const items = results.slice(0, MAX_SUMMARISED).map(({ status, turns, inputTokens, outputTokens, costUsd }) => ({
    status,
    turns,
    inputTokens,
    outputTokens,
    costUsd,
  }));
  return { total: results.length, items };
}

function taskOf({
  agentId,
  agentName,
  task,
  model,
  execution,
  canContinue,
  featureId,
  conversationRootId,
}: LocalTaskView) {
  return { agentId, agentName, task, model, execution, canContinue, featureId, conversationRootId };
}
