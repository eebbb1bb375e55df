import { visit } from '../../../manager/frame/navigation.ts';
import { pollInSight } from '../../../manager/frame/poll-in-sight.ts';
import { ready } from '../../models/folder/folder-state.ts';
import { pollRoster } from '../workspace/refresh-roster.ts';
import { isLive } from '../workspace/run-states.ts';
import { readRun } from './read.ts';
import { runs } from './task-run.ts';

const POLL_MS = 1_800;

/** Follows the unfinished tasks and the roster, for as long as someone can see them. */
export function startPolling(): void {
  pollInSight(POLL_MS, isWatched, tick);
}

function isWatched(): boolean {
  const shown = visit.value.view?.key;
  return ready.value && (shown === 'nativeAgents' || shown === 'nativeAgent');
}

async function tick(): Promise<void> {
  // Until a resume is answered, the host would still tell of the interruption.
  const followed = [...runs.value.values()].filter((run) => isLive(run.state.value) && !run.doing.value.has('resume'));
  await Promise.all(followed.map(readRun));
  await pollRoster();
}
