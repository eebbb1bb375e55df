/*
 * Reserves a slot for a workflow stage before its run starts, and hands the holder a token. With
 * that token the holder puts tools, a guard and a recovery binding on the slot, each at most once,
 * and later reports what the guards found. The request id a slot is reserved under is also the id
 * of the stage's run, which is how a finding gets from the slot to the run. These calls share one
 * lookup by token and id, and it finds nothing once the queue has stopped.
 */
import { StrictUuid } from '@tarrowind/shared/agent/fields.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { GuardNotice } from '@tarrowind/shared/agent/views/run-status.ts';
import { areDistinct, closed, passing } from '@tarrowind/shared/contracts/fields.ts';
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { z } from 'zod';
import { sameRecord } from '../../records/digests.ts';
import { parseLocalAgentDefinition } from '../../records/local-agent.ts';
import { recordGuardNotice } from '../../records/run-display.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import type { Ground } from '../access/ground.ts';
import { savedAgent } from '../agents/saved-agents.ts';
import type { RunRecords } from '../records/run-records.ts';
import { isStopped, ownerOf, type WorkflowBinding, type WorkflowGuard } from '../run/run.ts';
import { type Capacity, cliWorkingRoot } from '../tasks/capacity.ts';
import type { SlotToken, WorkflowSlot, WorkflowSlots } from '../tasks/slots.ts';

const TOOL_NAMES = [
  'read_workflow_page',
  'return_workflow_file',
  'list_agents',
  'read_channel',
  'send_message',
  'ask_agent',
  'list_worker_agents',
  'read_worker_channel',
  'send_worker_message',
];
/**
 * Allowed only when a child policy comes with the tools; without one, either name makes
 * bindWorkflowTools throw.
 */
const CHILD_TOOL_NAMES = ['list_native_child_agents', 'delegate_native_task'];

/**
 * The limits are literals, not upper bounds: maxChildren 7 fails just as 9 does.
 */
const ReviewedChildPolicy = closed({
  version: z.literal(1),
  mode: z.literal('paired_browser_review'),
  maxChildren: z.literal(8),
  maxDepth: z.literal(1),
  approvalId: StrictUuid,
});
/**
 * Checks the shape only. Whether the ids belong to the parked run is settled when that run is
 * restored.
 */
const Binding = passing({
  version: z.literal(1),
  handoffId: StrictUuid,
  leaseId: StrictUuid,
  workflowRunId: StrictUuid,
  deviceId: StrictUuid,
  approvalId: StrictUuid,
});

export interface WorkflowCapacityReservation {
  token: SlotToken;
  /** Fires when the slot is gone. */
  signal: AbortSignal;
  release(): void;
}

/** Keeps room on this device for a workflow's stage, and lets its holder say, once each, what the stage's run gets. */
export class SlotReservations {
  readonly #ground: Ground;
  readonly #workflowSlots: WorkflowSlots;
  readonly #capacity: Capacity;
  readonly #records: RunRecords;

  constructor(ground: Ground, workflowSlots: WorkflowSlots, capacity: Capacity, records: RunRecords) {
    this.#ground = ground;
    this.#workflowSlots = workflowSlots;
    this.#capacity = capacity;
    this.#records = records;
  }

  /**
   * Tells the concurrency figure, not whether a slot is free; only a reservation answers that.
   */
  async workflowDeviceCapacity(cwd: string): Promise<number> {
    await (await this.#ground.folders.open(cwd)).check();
    return this.#capacity.concurrency;
  }

  /** Undefined when there is no room. */
  async reserveWorkflowCapacity(
    cwd: string,
    reviewed: LocalAgentDefinition | undefined,
    requestId: string,
  ): Promise<WorkflowCapacityReservation | undefined> {
    const { folders, queue } = this.#ground;
    if (!isUuid(requestId)) throw new Error('Invalid workflow task identifier');
    // Read before the first await, so that a session change while the folder opens or the queue is
    // busy shows up in the comparison below.
    const { generation } = this.#workflowSlots;
    const folder = await folders.open(cwd);
    const agent = reviewed && parseLocalAgentDefinition(reviewed);

    return queue.admitted(async () => {
      await folder.check();
      // The reviewed definition must still equal the saved one. A difference throws, because
      // undefined is kept for a reservation that finds no place.
      if (agent && (agent.paused || !sameRecord(agent, await savedAgent(folder, agent.id))))
        throw new Error('Workflow agent changed or is paused');
      const cliRoot = agent?.execution && (await cliWorkingRoot(folder.cwd));
      const lifecycle = new AbortController();
      const slot = {
        ...ownerOf(folder.identity),
        requestId,
        cwd: folder.cwd,
        scope: folder.scope,
        agent,
        cliRoot,
        lifecycle,
      };
      // An id that already has a slot gets the same answer as a full device, so a repeated request
      // cannot take two places.
      if (this.#workflowSlots.isReserved(requestId) || this.#capacity.capacityBlock(slot)) return undefined;

      await folder.check();
      // Nothing is awaited between this comparison and the add, so the session cannot change in
      // between.
      if (queue.stopped || this.#workflowSlots.generation !== generation)
        throw new Error('Workflow session changed before capacity reservation');
      const token = this.#workflowSlots.add(slot);
      return { token, signal: lifecycle.signal, release: () => this.#workflowSlots.release(token) };
    });
  }

  /**
   * Takes the whole set in one call and stores nothing unless every check passes. An empty list
   * counts as bound too, since an empty array is truthy, and a second call then throws.
   */
  bindWorkflowTools(token: SlotToken, requestId: string, tools: readonly ModelTool[], childPolicy?: unknown): void {
    if (childPolicy !== undefined && !ReviewedChildPolicy.safeParse(childPolicy).success)
      throw new Error('Reviewed Workflow child policy changed.');
    const allowed = childPolicy ? [...TOOL_NAMES, ...CHILD_TOOL_NAMES] : TOOL_NAMES;
    const names = tools.map(({ name }) => name);
    const slot = this.#held(token, requestId);
    if (!slot || slot.tools || !areDistinct(names) || !names.every((name) => allowed.includes(name))) {
      throw new Error('Workflow conversation admission changed.');
    }
    // The array is copied so that names added to the caller's list later do not get past the
    // check; the tool objects stay shared.
    slot.tools = [...tools];
  }

  bindWorkflowGuard(token: SlotToken, requestId: string, guard: WorkflowGuard): void {
    const slot = this.#held(token, requestId);
    if (!slot || slot.guard) throw new Error('Original workflow live authority unavailable');
    slot.guard = guard;
  }

  /** Only a model agent's run can be parked and restored. */
  bindWorkflowRecovery(token: SlotToken, requestId: string, binding: WorkflowBinding, guard: WorkflowGuard): void {
    const slot = this.#held(token, requestId);
    if (!slot?.agent?.defaultModel || slot.recovery || !Binding.safeParse(binding).success) {
      throw new Error('Original workflow recovery binding unavailable');
    }
    // The binding is cloned to keep it as it was checked. The guard stays a reference, because
    // structuredClone throws on functions.
    slot.recovery = { binding: structuredClone(binding), guard };
  }

  /** Shows in the slot's run what the workflow's guards found; going round in circles also stops it. False: not taken. */
  noteWorkflowGuard(
    token: SlotToken,
    runId: string,
    { kind, limit, count }: { kind: string; limit?: string; count?: number },
  ): boolean {
    const run = this.#held(token, runId) && this.#ground.runs.get(runId);
    const notice = noticeOf(kind, limit);
    if (!run?.attempt.execution || isStopped(run) || !notice) return false;
    // A missing, negative or fractional count is dropped while the notice is still recorded. A
    // count of 7 stays 7, and 2,000,000 is stored as 1,000,000.
    const isCount = count !== undefined && Number.isSafeInteger(count) && count >= 0;
    recordGuardNotice(run.snapshot, { ...notice, ...(isCount && { count: Math.min(count, 1_000_000) }) });
    // The stop reason is set before the abort, because abort listeners run synchronously and would
    // otherwise find no reason.
    if (kind === 'repeated_steps') {
      run.attempt.guardStop = { reason: 'guard_limit', limit: 'repeated_steps' };
      run.usageStopRequested = true;
      run.attempt.controller.abort();
    } else {
      // The run's next save holds it too.
      this.#records.save(run).catch(() => {});
    }
    return true;
  }

  #held(token: SlotToken, requestId: string): WorkflowSlot | undefined {
    return this.#ground.queue.stopped ? undefined : this.#workflowSlots.get(token, requestId);
  }
}

/**
 * Accepts only fitting pairs: delegation_refused with cost gives a notice, delegation_refused with
 * repeated_steps gives undefined, and the caller then returns false.
 */
function noticeOf(kind: string, limit: string | undefined): Omit<GuardNotice, 'at'> | undefined {
  if (kind === 'repeated_steps' && limit === 'repeated_steps') return { kind, limit };
  if (kind === 'delegation_refused' && (limit === 'turns' || limit === 'tokens' || limit === 'cost'))
    return { kind, limit };
  return undefined;
}
