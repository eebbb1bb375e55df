import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { dropDelayedSave, persistView } from '../drafts/save-view.ts';
import { knownRuns } from '../runs/task-run.ts';
import { openedAgent, signIn, unchangedView } from '../workspace/workspace-state.ts';

/** The folder is about to change. Its tasks go on, unless the sign-in ends too. */
export function leaveFolder({ cancelRuns }: { cancelRuns: boolean }): void {
  if (cancelRuns) dropDelayedSave();
  else persistView();
  batch(() => {
    openedAgent.end();
    unchangedView.end();
    if (cancelRuns) signIn.end();
  });
  if (!cancelRuns) return;
  for (const runId of knownRuns) bridge.nativeAgent.cancel(runId).catch(() => {});
  knownRuns.clear();
}
