/** The window's record of each task that it shows. */

import { computed, type Signal, signal } from '@preact/signals';
import type { LocalStartRequest } from '@tarrowind/core/agent/service/requests/table.ts';
import type { CliExecution, TaskModel } from '@tarrowind/shared/agent/views/agents.ts';
import type { RunStatus } from '@tarrowind/shared/agent/views/run-status.ts';
import { agentFolder } from '../../models/folder/folder-state.ts';
import type { TaskState } from '../workspace/run-states.ts';
import { selectedRunId } from '../workspace/workspace-state.ts';

export type RunWork = 'start' | 'stop' | 'resume' | 'answer';

/** What is known of a task before its status has been read. A task summary is one. */
export interface TaskOutline {
  runId: string;
  state: TaskState;
  label?: string;
  model?: TaskModel;
  execution?: CliExecution;
  /** Only its id is known, from the saved view or from the turn after it. It may be gone by now. */
  recalled?: true;
}

interface Refusal {
  text: string;
  /** Of the approval that was to be answered. */
  approvalId?: string | undefined;
}

export interface RunNotes {
  error?: string | undefined;
  /** Why the user's last action failed. It stays until the next one, whatever the host tells of the task meanwhile. */
  refusal?: Refusal | undefined;
  /** Why the last status could not be read, or a note after "Stop". */
  connectionMessage?: string | undefined;
  /** The decision on the waiting approval has been sent. */
  approvalAnswered?: boolean;
  /** The host refused the start outright, so the task is known not to have run. */
  startRefused?: boolean;
  stopRequested?: boolean;
  /** When the status was last read, in milliseconds. */
  lastUpdated?: number;
}

export interface TaskRunEntry {
  /** The run's id, which is also the id of the request that starts it. */
  readonly id: string;
  readonly agentId: string;
  readonly root: string;
  readonly outline: TaskOutline;
  /** Only of a task that this window started. A retry sends it again as it is. */
  readonly request?: LocalStartRequest;
  /** False until the host has confirmed the start. */
  readonly confirmed: Signal<boolean>;
  readonly state: Signal<TaskState>;
  /** The host's last word, replaced whole. */
  readonly said: Signal<RunStatus | undefined>;
  readonly doing: Signal<ReadonlySet<RunWork>>;
  readonly notes: Signal<RunNotes>;
}

/** By id, of the present folder only. */
export const runs = agentFolder.state<ReadonlyMap<string, TaskRunEntry>>(() => new Map());

/** The recalled tasks that the host no longer has. */
export const goneRuns = agentFolder.state<ReadonlySet<string>>(() => new Set());

export const selectedRun = computed(() => runs.value.get(selectedRunId.value ?? ''));

/** The ids of the unfinished tasks that this window has seen, in whichever folder. They are stopped at sign-out. */
export const knownRuns = new Set<string>();

export function addRun(agentId: string, root: string, outline: TaskOutline, request?: LocalStartRequest): TaskRunEntry {
  const run: TaskRunEntry = {
    id: outline.runId,
    agentId,
    root,
    outline,
    ...(request && { request }),
    confirmed: signal(!request),
    state: signal(outline.state),
    said: signal(),
    doing: signal(new Set()),
    notes: signal({}),
  };
  runs.value = new Map(runs.value).set(run.id, run);
  return run;
}

export function dropRun({ id }: TaskRunEntry): void {
  runs.value = new Map([...runs.value].filter(([key]) => key !== id));
  goneRuns.value = new Set(goneRuns.value).add(id);
}
