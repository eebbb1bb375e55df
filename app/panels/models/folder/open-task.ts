import { showView } from '../../../manager/frame/navigation.ts';
import { send, type TaskTarget } from '../../../manager/frame/page-events.ts';
import { Scope } from '../../../windows/kit/scope.ts';
import { projectAction, ready, root } from './folder-state.ts';
import { listFolders } from './list-folders.ts';
import { rosterStatus } from './status-lines.ts';

const ID = /^[0-9a-f-]{36}$/i;

const navigations = new Scope();

/** Goes to the folder of a task that the tray or a workflow names, then has the task workspace select it. */
export async function openTask(task: TaskTarget): Promise<void> {
  if (typeof task.cwd !== 'string' || !ID.test(task.agentId) || !ID.test(task.runId)) return;
  const isCurrent = navigations.next();
  showView('nativeAgents');
  await listFolders({ preferred: task.cwd });
  if (!isCurrent()) return;
  if (ready.value && root.value === task.cwd) return send('vextal:select-native-task', task);
  // Anything but the link has been told already, and is not to be blamed on it.
  const isHere = root.value === task.cwd;
  if (projectAction.value === 'sign-in' || (isHere && projectAction.value !== 'review-link')) return;
  rosterStatus.say(
    task.source === 'menu'
      ? 'This task’s project is unavailable here. Review its project link before opening the task.'
      : 'This workflow project is unavailable. Review its project link before opening the task.',
    'warn',
  );
}
