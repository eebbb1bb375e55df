/** From the composer's text to a task that the host has confirmed. */

import { batch, effect, untracked } from '@preact/signals';
import type { LocalStartRequest } from '@tarrowind/core/agent/service/requests/table.ts';
import type { ListedAgent } from '@tarrowind/shared/agent/views/agents.ts';
import type { SavedModelRef } from '@tarrowind/shared/agent/views/models.ts';
import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import { agentFolder, ready, referenceTo, root } from '../../models/folder/folder-state.ts';
import { persistView, viewChanged } from '../drafts/save-view.ts';
import { refreshRoster } from '../workspace/refresh-roster.ts';
import {
  continueFromRunId,
  draft,
  selectedAgent,
  selectedFeatureId,
  selectedRunId,
  signIn,
  taskCli,
  taskId,
  taskModel,
  unsentId,
} from '../workspace/workspace-state.ts';
import { readAfresh } from './read.ts';
import { note, whileDoing } from './run-facts.ts';
import { holdersText, isStartConflict, type StartConflict } from './start-conflict.ts';
import { stopUnasked } from './stop-and-resume.ts';
import { addRun, knownRuns, runs, type TaskOutline, type TaskRunEntry } from './task-run.ts';

const UNCONFIRMED = 'Couldn’t confirm the start. Retry checks this same task, without creating a duplicate.';

/** The caller has made sure that a task may start. The text stays in the composer until the start is confirmed. */
export function submitTask(): void {
  const [agent, submitted] = [selectedAgent.value, draft.value];
  const model = taskModel.value && referenceTo(taskModel.value);
  if (!agent || !submitted.trim()) return;

  const request = startRequest(agent, submitted.trim(), model);
  const outline: TaskOutline = {
    runId: request.clientRequestId,
    state: 'starting',
    label: request.task,
    ...(model && { model }),
    ...(agent.execution && { execution: { kind: 'cli', provider: agent.execution.provider, ...taskCli.value } }),
  };
  batch(() => {
    const run = addRun(agent.id, request.cwd, outline, request);
    selectedRunId.value = run.id;
    taskId.value = run.id;
    unsentId.value = null;
    viewChanged();
    void dispatchStart(run);
  });
}

/** Empties the composer once its text is a task, whether the start is answered or the roster lists it. */
export function followSentTask(): void {
  effect(() => {
    if (!runs.value.get(taskId.value ?? '')?.confirmed.value) return;
    untracked(() =>
      batch(() => {
        draft.value = '';
        taskId.value = null;
        continueFromRunId.value = null;
        viewChanged();
      }),
    );
  });
}

/** Sends the task's request, again if need be: the host starts nothing for an id that it knows. Never rejects. */
export async function dispatchStart(run: TaskRunEntry): Promise<void> {
  const { request } = run;
  if (!request || !ready.value || run.doing.value.has('start')) return;
  const isCurrent = agentFolder.ask();
  await whileDoing(run, 'start', () => send(run, request));
  if (!isCurrent() || !run.confirmed.value) return;
  await readAfresh(run);
  await refreshRoster();
}

function startRequest(agent: ListedAgent, task: string, model: SavedModelRef | undefined): LocalStartRequest {
  const usual = agent.defaultModel;
  const isUsual = model?.endpointId === usual?.endpointId && model?.model === usual?.model;
  return {
    cwd: root.value,
    agentId: agent.id,
    task,
    // A window that closed before the answer may have sent it. The host starts nothing twice for one id.
    clientRequestId: taskId.value ?? crypto.randomUUID(),
    ...(continueFromRunId.value && { continueFromRunId: continueFromRunId.value }),
    ...(model && !isUsual && { modelOverride: model }),
    ...(selectedFeatureId.value && { featureId: selectedFeatureId.value }),
    ...(agent.execution && { cliOverride: taskCli.value }),
  };
}

async function send(run: TaskRunEntry, request: LocalStartRequest): Promise<void> {
  const [isCurrent, isSameUser] = [agentFolder.ask(), signIn.ask()];
  run.state.value = 'starting';
  run.notes.value = {};
  try {
    const { runId } = await bridge.nativeAgent.startLocalAgent(request);
    if (!isSameUser()) return stopUnasked(runId);
    knownRuns.add(runId);
    if (!isCurrent()) return;
    run.confirmed.value = true;
    persistView();
  } catch (failure) {
    // The roster may have confirmed the task meanwhile.
    if (isCurrent() && !run.confirmed.value) batch(() => leaveUnconfirmed(run, failure));
  }
}

function leaveUnconfirmed(run: TaskRunEntry, failure: unknown): void {
  const code = TarrowindCopy.hostCode(failure);
  run.state.value = 'uncertain';
  note(run, { error: TarrowindCopy.error(failure, { fallback: UNCONFIRMED }), startRefused: isStartConflict(code) });
  if (isStartConflict(code)) void nameStartConflict(run, code);
}

async function nameStartConflict(run: TaskRunEntry, code: StartConflict): Promise<void> {
  const refusal = run.notes.value;
  const active = await bridge.nativeAgent.activeTasks().catch(() => null);
  // A retry or a status has replaced the notes, and the names would explain something that is no longer shown.
  if (!active || run.notes.value !== refusal) return;
  note(run, { error: `${refusal.error} ${holdersText(code, run, active.tasks)}` });
}
