import type { LocalAgentDefinition } from '@tarrowind/shared/agent/views/agents.ts';
import type { ModelTool } from '../../run-loop/tool.ts';
import type { NativeRun, Owner, WorkflowBinding, WorkflowGuard } from '../run/run.ts';

/** Capacity that is kept for a workflow's stage, with what its run is to take along. */
export interface WorkflowSlot extends Owner {
  /** The id that the stage's run will have. */
  requestId: string;
  cwd: string;
  scope: string;
  agent: LocalAgentDefinition | undefined;
  cliRoot: string | undefined;
  /** Aborting it tells the holder that the slot is gone. */
  lifecycle: AbortController;
  tools?: readonly ModelTool[];
  guard?: WorkflowGuard;
  recovery?: { binding: WorkflowBinding; guard: WorkflowGuard };
}

export type SlotToken = symbol;

/** A stop of the run ends its stage too. Not so a guard's: as at any other limit, the stage then reports why it ended. */
export function endSlotWithRun({ lifecycle }: WorkflowSlot, attempt: NativeRun['attempt']): void {
  const { signal } = attempt.controller;
  const end = () => attempt.guardStop || lifecycle.abort();
  if (signal.aborted) end();
  else signal.addEventListener('abort', end, { once: true });
}

export class WorkflowSlots {
  readonly #slots = new Map<SlotToken, WorkflowSlot>();
  #generation = 0;

  /** Grows whenever all slots are dropped, so that a reservation begun before can tell. */
  get generation(): number {
    return this.#generation;
  }

  add(slot: WorkflowSlot): SlotToken {
    const token = Symbol('workflow slot');
    this.#slots.set(token, slot);
    return token;
  }

  /** The slot, if it is still held, and for this run. */
  get(token: SlotToken, requestId: string | undefined): WorkflowSlot | undefined {
    const slot = this.#slots.get(token);
    return slot?.requestId === requestId ? slot : undefined;
  }

  allBut(token?: SlotToken): WorkflowSlot[] {
    return [...this.#slots].filter(([other]) => other !== token).map(([, slot]) => slot);
  }

  isReserved(requestId: string): boolean {
    return this.allBut().some((slot) => slot.requestId === requestId);
  }

  release(token: SlotToken): void {
    const slot = this.#slots.get(token);
    this.#slots.delete(token);
    slot?.lifecycle.abort();
  }

  releaseAll(): void {
    this.#generation += 1;
    for (const token of [...this.#slots.keys()]) this.release(token);
  }
}
