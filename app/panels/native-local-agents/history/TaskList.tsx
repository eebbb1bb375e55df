/*
 * Draws the task history section, whose button leaves starting a new task to the caller.
 */
import { PLACES } from '../workspace/task-screen.ts';

export function TaskList({ onNewTask }: { onNewTask(): void }) {
  return (
    <section id={PLACES.taskList} class="task-list" aria-label="Task history">
      <button type="button" onClick={onNewTask}>
        New task
      </button>
    </section>
  );
}
