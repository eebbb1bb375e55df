/*
 * Decides whether one more task may start, by counting the runs that execute and the slots held
 * for workflows. `capacityBlock` names the first limit in the way, and `checkCapacity` turns that
 * name into an error. Nothing is reserved here: the answer holds only for the moment, so a caller
 * must take its place before other code can run in between.
 */
import { join } from 'node:path';
import { AgentRefusal } from '@tarrowind/shared/agent/agent-refusal.ts';
import { nativeCodeError } from '@tarrowind/shared/agent/errors.ts';
import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isSameOrInside } from '@tarrowind/shared/files/paths.ts';
import { foldersUpward } from '@tarrowind/shared/workspace/folders-upward.ts';
import type { LiveRuns } from '../run/live-runs.ts';
import type { Owner } from '../run/run.ts';
import type { SlotToken, WorkflowSlots } from './slots.ts';

/** What a run takes, or would take. */
export interface Demand extends Pick<Owner, 'accountId' | 'subject'> {
  scope?: string | undefined;
  agent?: LocalAgentDefinition | undefined;
  /** The working tree that a CLI would edit. */
  cliRoot?: string | undefined;
}

/**
 * Functions, so that each refusal is a new error with its own stack.
 */
const REFUSALS = {
  workspace: () => nativeCodeError('NATIVE_CLI_WORKSPACE_BUSY'),
  device: () => new AgentRefusal('NATIVE_TASK_SLOTS_BUSY', 'This device is busy; try again when a task finishes'),
  agent: () => new AgentRefusal('NATIVE_AGENT_BUSY', 'This local agent is busy; try again when its task finishes'),
};

/** How much may run at once: on the device, for one agent, and in one working tree. */
export class Capacity {
  readonly concurrency: number;
  readonly #runs: LiveRuns;
  readonly #workflowSlots: WorkflowSlots;

  constructor(runs: LiveRuns, workflowSlots: WorkflowSlots, concurrency = 3) {
    // Zero, fractions and NaN fail here too, at construction, and not at the first task.
    if (!Number.isSafeInteger(concurrency) || concurrency < 1 || concurrency > 8)
      throw new Error('Invalid device concurrency limit');
    this.concurrency = concurrency;
    this.#runs = runs;
    this.#workflowSlots = workflowSlots;
  }

  /** `ownSlot` is the one that was kept for this very demand. */
  capacityBlock(
    { accountId, subject, scope, agent, cliRoot }: Demand,
    ownSlot?: SlotToken,
  ): keyof typeof REFUSALS | undefined {
    // A slot whose request already executes is left out, or the same task would count twice. The
    // three members set after the spread bring a run into the shape of a demand.
    const taken: Demand[] = [
      ...this.#runs.active().map((run) => ({
        ...run,
        scope: run.localAgent?.scope,
        agent: run.localAgent?.definition,
        cliRoot: run.cli?.workspaceRoot,
      })),
      ...this.#workflowSlots.allBut(ownSlot).filter(({ requestId }) => !this.#runs.isExecuting(requestId)),
    ];
    // Asked first, so a shared working tree is reported even when the device is full as well. /a
    // and /a/b collide, /a/b and /a/c do not.
    if (cliRoot && taken.some((other) => other.cliRoot && overlap(other.cliRoot, cliRoot))) return 'workspace';
    if (taken.length >= this.concurrency) return 'device';
    // The same agent in another scope, or of another account or subject, has a count of its own.
    const ofAgent = taken.filter(
      (other) =>
        other.agent?.id === agent?.id &&
        other.scope === scope &&
        other.accountId === accountId &&
        other.subject === subject,
    );
    // The limit is that of the demand's own definition, not of those that the running tasks
    // started with. Without an agent only the two limits above apply.
    return agent && ofAgent.length >= agent.maxConcurrentRuns ? 'agent' : undefined;
  }

  checkCapacity(demand: Demand, ownSlot?: SlotToken): void {
    const block = this.capacityBlock(demand, ownSlot);
    if (block) throw REFUSALS[block]();
  }
}

/** The checkout that holds a folder, else the folder. */
export async function cliWorkingRoot(cwd: string): Promise<string> {
  // Any kind of .git entry counts, since in a linked worktree it is a file and not a folder.
  for (const folder of foldersUpward(cwd, Infinity)) if (await linkStatus(join(folder, '.git'))) return folder;
  return cwd;
}

function overlap(a: string, b: string): boolean {
  return isSameOrInside(a, b) || isSameOrInside(b, a);
}
