/*
 * Lists the selected agent's tasks and lets the user search them, load older ones and open one.
 * The computed list joins what the host reports and the history loaded so far with rows made from
 * the runs held in this window. TaskList narrows that list by the search text, and a click on a
 * row hands it to selectTask.
 */
import { computed } from '@preact/signals';
import { moveFocusByArrows } from '../../../windows/look/arrow-keys.ts';
import { Button } from '../../../windows/look/controls/Button.tsx';
import { TextInput } from '../../../windows/look/controls/Field.tsx';
import { StatusDot } from '../../../windows/look/feedback/Badge.tsx';
import { ErrorLine } from '../../../windows/look/feedback/ErrorLine.tsx';
import { leavesFocusTo } from '../runs/left-focus.ts';
import { labelOf, waitingApproval } from '../runs/run-facts.ts';
import { runs, type TaskRunEntry } from '../runs/task-run.ts';
import { stateLabel, stateTone } from '../workspace/run-states.ts';
import { closeTaskList, narrow, PLACES } from '../workspace/task-screen.ts';
import { selectedAgent, selectedId, selectedRunId } from '../workspace/workspace-state.ts';
import { history, historyCursor, historyError, historyLoading, loadHistory, taskSearch } from './load-history.ts';
import { selectTask } from './select-task.ts';
import { mergeTasks, rowLabel, searchTasks, type TaskRow } from './task-rows.ts';
import './task-list.css';

/**
 * Made once, outside the components: a ref made during a render would be new each time, and Preact
 * would detach and attach it again.
 */
const leavesFocusToSearch = leavesFocusTo('taskSearch');

/**
 * The signals that rowOfRun reads count as dependencies too, so a run that changes its state
 * renews the list without a reload.
 */
const tasks = computed(() => {
  const agent = selectedAgent.value;
  if (!agent) return [];
  // The window holds runs of other agents as well, and these must not show up here.
  const held = [...runs.value.values()].filter(({ agentId }) => agentId === agent.id);
  // A history that is still null adds no rows. The rows are keyed by runId below, so the merged
  // list must hold each id only once.
  return mergeTasks([...agent.activeTasks, ...agent.recentTasks, ...(history.value ?? [])], held.map(rowOfRun));
});

export function TaskList({ onNewTask }: { onNewTask(): void }) {
  // Blanks alone do not count as a search here, though searchTasks still gets the text as it was
  // typed.
  const searching = taskSearch.value.trim() !== '';
  const rows = searchTasks(tasks.value, taskSearch.value);
  // The list is one stop of the Tab key, and the arrows move inside it.
  const tabStop = rows.find(({ runId }) => runId === selectedRunId.value) ?? rows[0];
  // When a search hides the selected task, the first row left becomes the tab stop. It is taken
  // out of rows itself, so comparing by identity finds it again.
  return (
    <section id={PLACES.taskList} class="task-list" aria-label="Task history">
      <header>
        <h2>Tasks</h2>
        <Button size="small" icon="plus" onClick={onNewTask}>
          New task
        </Button>
        {narrow.value && (
          <Button kind="quiet" size="small" aria-label="Close task list" onClick={closeTaskList}>
            Close
          </Button>
        )}
      </header>
      <label class="task-search" for={PLACES.taskSearch}>
        <span class="caption">Search tasks</span>
        <TextInput
          id={PLACES.taskSearch}
          placeholder="Title or status"
          value={taskSearch.value}
          onChange={(text) => (taskSearch.value = text)}
        />
      </label>
      <div class="task-rows">
        {searching && (
          <p class="caption">
            Searches loaded titles and status. Running tasks and tasks needing attention stay visible.
          </p>
        )}
        <ul onKeyDown={moveFocusByArrows}>
          {rows.map((row) => (
            <Row key={row.runId} row={row} isTabStop={row === tabStop} />
          ))}
        </ul>
        {rows.length === 0 && (
          <p class="muted" role="status">
            {searching
              ? 'No matching loaded tasks. Clear the search or load older tasks.'
              : 'Your tasks will appear here.'}
          </p>
        )}
        <ErrorLine place={{ text: historyError }} plain />
        {historyCursor.value && (
          <Button
            ref={leavesFocusToSearch}
            size="small"
            busy={historyLoading.value}
            onClick={() => loadHistory('older')}
          >
            Load older tasks
          </Button>
        )}
      </div>
    </section>
  );
}

function Row({ row, isTabStop }: { row: TaskRow; isTabStop: boolean }) {
  const { runId, state, awaitingApproval } = row;
  // Undefined leaves the attribute out, where Preact would write a false as aria-current="false".
  const current = runId === selectedRunId.value || undefined;
  // A waiting approval goes before the state, in the text here and in the tone of the dot: a
  // running task that waits reads "Needs approval".
  const [label, status] = [rowLabel(row), awaitingApproval ? 'Needs approval' : stateLabel(state)];
  return (
    <li ref={leavesFocusToSearch} aria-current={current} title={label}>
      <strong class="truncate">{label}</strong>
      <StatusDot tone={awaitingApproval ? 'warn' : stateTone(state)}>{status}</StatusDot>
      <button
        type="button"
        tabIndex={isTabStop ? 0 : -1}
        aria-description={`${label}. ${status}`}
        onClick={() => selectedId.value && selectTask(selectedId.value, row)}
      >
        <span>View result</span>
      </button>
    </li>
  );
}

/** Until its status has been read, the host's summary knows more of a task than its entry does. */
function rowOfRun(run: TaskRunEntry): TaskRow {
  const row = { runId: run.id, state: run.state.value };
  // Here awaitingApproval is set even when it is false. The results below leave it out, as the run
  // cannot tell yet.
  if (run.said.value) return { ...row, label: labelOf(run), awaitingApproval: waitingApproval(run) !== undefined };
  // A run without its request gives no label either, just its id and state.
  return run.request ? { ...row, label: labelOf(run) } : row;
}
