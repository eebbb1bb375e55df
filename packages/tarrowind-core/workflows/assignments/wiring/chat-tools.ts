/** What connects a stage's agent with the person who asked, the other agents of its flow, and its workers. */

import { failureFacts, isStatusBetween } from '@tarrowind/shared/agent/errors.ts';
import type { ChannelMembership } from '@tarrowind/shared/contracts/workflows/chats/flow-chat.ts';
import type { GrantedChildClaim } from '@tarrowind/shared/contracts/workflows/children/grants.ts';
import { traceForLog } from '@tarrowind/shared/logging/trace-for-log.ts';
import { between } from '@tarrowind/shared/refusal.ts';
import { SOON_MS, throughOutage } from '../../../agent/outages.ts';
import { type ModelTool, ToolRefusal } from '../../../agent/run-loop/tool.ts';
import { publicDeviceIdentity } from '../../../devices/sealed/identity.ts';
import { PeerExchangeMonitor } from '../../chats/exchange-monitor.ts';
import { FlowChatChannel } from '../../chats/flow/channel.ts';
import { chatHistoryBinding } from '../../chats/flow/conversation-file.ts';
import { guardPeerTools } from '../../chats/guard-tools.ts';
import { workerChatTools } from '../../chats/worker-tools.ts';
import { unavailable } from '../../refusals.ts';
import type { StepExecutionContext } from '../../results/execution.ts';
import { hasCapability } from '../../role-approval.ts';
import { TaskFileTools } from '../../task-files/tools.ts';
import type { ActiveHandoff } from '../active-handoff.ts';

export function connectTask(active: ActiveHandoff, stage: StepExecutionContext): ModelTool[] {
  // An input without `task_connection` 1 gets no file tools, and neither does a child of either
  // kind. `active.taskFiles` is then not set here, and `executeStage` asks for its files only if
  // it is there.
  if (stage.input.task_connection !== 1 || stage.nativeChild || stage.nativeGrantChild) return [];
  const { approval, session } = active.host;
  // Kept on `active` because `executeStage` collects the files from this same object once the run
  // is over.
  active.taskFiles = new TaskFileTools({
    accountId: approval.accountId,
    projectId: approval.projectId,
    runId: stage.runId,
    handoffId: stage.handoffId,
    stepId: stage.step.id,
    peer: approval.inputSender,
    persistence: session.crypto.persistence,
    signal: stage.signal,
    authorize: stage.assertCurrent,
  });
  return active.taskFiles.tools();
}

export function connectChats(active: ActiveHandoff, stage: StepExecutionContext): ModelTool[] {
  const { approval } = active.host;
  // A child whose result is private gets no chat at all, even when its role has the capability.
  if (!hasCapability(approval, 'agent_chat') || stage.nativeChild?.privateResult) return [];
  // The service can read the workers' chat, and nothing of a granted task may reach it.
  const mayBeUnderGrant = stage.nativeGrantChild || (approval.reviewedChildPolicy && !approval.allowMemoryWrites);
  // The flow chat stays in both cases; only the worker chat is left out. A role with a reviewed
  // child policy and no memory writes gets just the flow chat, even while nobody has granted it
  // anything yet.
  return [...flowChat(active, stage), ...(mayBeUnderGrant ? [] : workerChat(active, stage))];
}

function flowChat(active: ActiveHandoff, stage: StepExecutionContext): ModelTool[] {
  const { approval, client, session, log } = active.host;
  const { accountId, projectId, nodeId } = approval;
  const { identity, persistence, registry } = session.crypto;
  const { handoffId, leaseId, signal, nativeGrantChild } = stage;
  // Unlike the stage itself, a chat does not wait out an outage: the relay and the person's window wait for it.
  const soon = <T>(call: () => Promise<T>) => throughOutage(call, { signal, patienceMs: SOON_MS });
  // Used inside `soon`, so a repeated lookup of the channel goes through the standing check again
  // instead of relying on an earlier answer.
  const whileAllowed = between(() => active.standing.allowed());
  active.conversation = new FlowChatChannel({
    accountId,
    projectId,
    handoffId,
    nodeId,
    historyBinding: chatHistoryBinding(approval, identity.epoch),
    signal,
    store: persistence,
    async current() {
      const membership = await soon(() => whileAllowed(() => client.grantedChannel(handoffId, leaseId)));
      // For a granted child the membership itself must show its one grant. For other stages this
      // passes whatever the membership says.
      unavailable.need(!nativeGrantChild || holdsOnlyItsGrant(membership, stage, nativeGrantChild));
      return membership;
    },
    async peer(deviceId) {
      const device = await soon(() => registry.resolve(accountId, deviceId));
      // An unknown device and a revoked one look the same to the channel: both give undefined.
      return device && !device.revoked ? publicDeviceIdentity(device) : undefined;
    },
    send: (...message) => soon(() => session.sendMessage(...message)),
    // A failed step of the chat is only logged here, at debug level; this callback does not end
    // the stage.
    onFailure: (failure) => log.debug(`workflows: a step of a chat failed (${traceForLog(failure)})`),
  });
  // Names the account, device, epoch, project and handoff, so the exchanges of two handoffs, or of
  // one handoff under two epochs, come under different scopes.
  const scope = `native-chat:${accountId}:${nodeId}:${identity.epoch}:${projectId}:${handoffId}`;
  return guardPeerTools(active.conversation.tools(), {
    monitor: new PeerExchangeMonitor({ persistence, scope }),
    onStop: (notice) => active.noteGuard(stage, notice),
  });
}

function workerChat(active: ActiveHandoff, { handoffId, leaseId, signal }: StepExecutionContext): ModelTool[] {
  const { approval, client, session } = active.host;
  return workerChatTools({
    accountId: approval.accountId,
    projectId: approval.projectId,
    nodeId: approval.nodeId,
    nodeEpoch: session.crypto.identity.epoch,
    handoffId,
    leaseId,
    signal,
    authorize: () => active.recheck(),
    async request(body) {
      // The channel is looked up anew for each request, so a handoff that has come under a grant
      // since its tools were chosen is refused. The catch below covers only the chat call itself:
      // a failed lookup is not turned into a refusal for the model.
      unavailable.need(!(await active.retried(() => client.grantedChannel(handoffId, leaseId))).granted);
      return active.retried(() => client.workerChat(handoffId, body)).catch(tellModelIfRefused);
    },
  });
}

/** A message to a worker that has left is the model's to deal with, not the end of its stage. */
function tellModelIfRefused(failure: Error): never {
  // A failure without a status counts as 0 and so is thrown on unchanged, as a 503 is. A 404
  // becomes a `ToolRefusal` with the same message.
  const { status = 0 } = failureFacts(failure);
  throw isStatusBetween(status, 400, 499) ? new ToolRefusal(failure.message) : failure;
}

/** A granted child talks to its parent alone, within the very grant that it was claimed under. */
function holdsOnlyItsGrant(
  { granted }: ChannelMembership,
  { handoffId, leaseId }: StepExecutionContext,
  claim: GrantedChildClaim,
): boolean {
  // Exactly one relation may exist. With none, `relation` is undefined and its grant id cannot
  // match; with two, `others` holds one and the first test fails.
  const [relation, ...others] = granted?.relations ?? [];
  const { max_task_bytes, max_result_bytes } = claim.policy.task_scope;
  // The relation may end before the claim does but not after it, and a date that cannot be parsed
  // fails the comparison. Sizes must match exactly: if the policy allows a result of 4000 bytes
  // and the claim 1000, `maxChildBytes` has to be 1000.
  return (
    others.length === 0 &&
    relation?.grantId === claim.grant_id &&
    relation.requestId === claim.request_id &&
    relation.policyDigest === claim.policy_digest &&
    relation.parentHandoffId === claim.parent_handoff_id &&
    relation.parentLeaseId === claim.parent_lease_id &&
    relation.childHandoffId === handoffId &&
    relation.childLeaseId === leaseId &&
    Date.parse(relation.expiresAt) <= Date.parse(claim.expires_at) &&
    relation.maxParentBytes === max_task_bytes &&
    relation.maxChildBytes === Math.min(max_result_bytes, claim.max_result_bytes)
  );
}
