import { computed } from '@preact/signals';
import { pollInSight } from '../../../manager/frame/poll-in-sight.ts';
import { ready } from '../../models/folder/folder-state.ts';
import { activeTasks } from '../agents/ActiveTaskLink.tsx';
import { pollRoster, readAgents } from '../workspace/refresh-roster.ts';
import { isLive } from '../workspace/run-states.ts';
import { isRosterInSight, isTaskScreenShown } from '../workspace/task-screen.ts';
import { readRun } from './read.ts';
import { runs, selectedRun } from './task-run.ts';

const POLL_MS = 1_800;
const SLOW_POLL_MS = 60_000;

// Until a resume is answered, the host would still tell of the interruption.
const followed = computed(() =>
  [...runs.value.values()].filter((run) => isLive(run.state.value) && !run.doing.value.has('resume')),
);

/**
 * Follows the unfinished tasks and the roster, for as long as someone can see them or the sidebar's link to them. The
 * task in view is followed until its usage is reported, which may be long after its end.
 */
export function startPolling(): void {
  // Private mode closes the folder and ends its tasks, which is to be learned all the same.
  pollInSight(POLL_MS, () => (ready.value || followed.value.length > 0) && isRosterInSight(), tick);
  const isUnreported = () => selectedRun.value?.said.value?.cliUsage?.reporting === 'unconfirmed';
  pollInSight(
    SLOW_POLL_MS,
    () => ready.value && isTaskScreenShown() && isUnreported(),
    () => selectedRun.value && readRun(selectedRun.value),
  );
  pollInSight(SLOW_POLL_MS, () => activeTasks.value.length > 0 && !isRosterInSight(), readAgents);
}

async function tick(): Promise<void> {
  await Promise.all(followed.value.map(readRun));
  await pollRoster();
}
