/*
 * Draws the bar above a conversation and the line that reports trouble with it. Both follow
 * selectedRun: with a run they show its context, actions and notes, and without one the bar
 * describes what a new task would use. The buttons hand their work to the run functions and the
 * composer, and their busy states come from the run's signals, so nothing is stored here.
 */
import { thisComputer } from '../../../windows/copy/this-computer.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { Banner } from '../../../windows/look/feedback/Banner.tsx';
import { endpoints, readiness, ready, root } from '../../models/folder/folder-state.ts';
import { showApproval } from '../runs/approval.ts';
import { isStopping, refusalOfDecision, waitingApproval } from '../runs/run-facts.ts';
import { cancelRun } from '../runs/stop-and-resume.ts';
import { selectedRun, type TaskRunEntry } from '../runs/task-run.ts';
import { isLive } from '../workspace/run-states.ts';
import { closeTaskList, narrow, openTaskList, PLACES, taskListOpen } from '../workspace/task-screen.ts';
import { findAgent, selectedAgent, selectedModel, taskModel } from '../workspace/workspace-state.ts';
import { contextLabel } from './captured-context.ts';
import { canContinue, continueTask, newTask } from './composer-state.ts';

/**
 * The task list toggle and "New task" stand here only in a narrow window. The caption repeats its
 * text as a title, so that a shortened line can be read in full.
 */
export function Toolbar() {
  const run = selectedRun.value;
  const context = capturedContext(run);
  return (
    <div class="task-toolbar">
      {narrow.value && (
        <>
          <Button
            id={PLACES.tasksToggle}
            size="small"
            icon="clock"
            aria-expanded={taskListOpen.value}
            aria-controls={PLACES.taskList}
            onClick={taskListOpen.value ? closeTaskList : openTaskList}
          >
            Tasks
          </Button>
          <Button size="small" icon="plus" onClick={newTask}>
            New task
          </Button>
        </>
      )}
      <p class="caption" title={context}>
        {context}
      </p>
      {run && <TaskButtons run={run} />}
    </div>
  );
}

/** Says why the last action failed, and that what the conversation shows may be out of date. */
export function ConnectionLine() {
  // Without a run the notes fall back to an empty record, so each field is undefined and neither
  // banner appears.
  const run = selectedRun.value;
  const { refusal, connectionMessage, lastUpdated } = run?.notes.value ?? {};
  // The time is added only to the connection message, and a missing time adds nothing. The leading
  // space separates the two sentences.
  const since = lastUpdated ? ` Last updated ${new Date(lastUpdated).toLocaleTimeString()}.` : '';
  // The status element is drawn even when empty, because screen readers announce changes more
  // reliably in a region that already exists. A refusal that refusalOfDecision claims is left out
  // here.
  return (
    <div class="status-line" role="status">
      {run && refusal && !refusalOfDecision(run) && <Banner tone="danger">{refusal.text}</Banner>}
      {connectionMessage && <Banner tone="warn">{connectionMessage + since}</Banner>}
    </div>
  );
}

/**
 * Each button has its own condition, so several can stand side by side. Stop also needs a
 * confirmed run, and its label changes once a stop is under way.
 */
function TaskButtons({ run }: { run: TaskRunEntry }) {
  const stopping = isStopping(run);
  // Holds back continuing and reviewing while the folder is not ready or the connection has a
  // message. Stop does not depend on it, so a run can still be asked to stop then.
  const outOfTouch = !ready.value || Boolean(run.notes.value.connectionMessage);
  return (
    <>
      {canContinue(run) && (
        <Button size="small" busy={outOfTouch} onClick={() => continueTask(run)}>
          {run.state.value === 'limited' ? 'Continue partial answer' : 'Continue conversation'}
        </Button>
      )}
      {waitingApproval(run) && (
        <Button
          size="small"
          icon="warn"
          busy={outOfTouch || stopping || run.doing.value.has('answer')}
          onClick={() => showApproval(run, 'start')}
        >
          Review action
        </Button>
      )}
      {isLive(run.state.value) && run.confirmed.value && (
        <Button size="small" busy={stopping} onClick={() => cancelRun(run)}>
          {stopping ? 'Stop requested' : 'Stop'}
        </Button>
      )}
    </>
  );
}

/**
 * A run is described by its own agent and outline, so selecting another agent does not change the
 * caption of an existing task. Without an outline the runtime is put together from the agent's
 * execution and the selected model, the latter only if a task model is set. A null task marks that
 * there is no run, as distinct from a run whose record is still undefined.
 */
function capturedContext(run: TaskRunEntry | undefined): string {
  const agent = run ? findAgent(run.agentId) : selectedAgent.value;
  return contextLabel({
    device: thisComputer(),
    root: root.value,
    folder: readiness.value.context,
    connections: endpoints.value,
    agentName: agent?.name,
    runtime: run?.outline ?? { execution: agent?.execution, model: taskModel.value && selectedModel.value },
    task: run ? { record: run.said.value?.localTask } : null,
  });
}
