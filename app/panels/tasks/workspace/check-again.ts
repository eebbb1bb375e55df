import { computed, effect, signal, untracked } from '@preact/signals';
import { visit } from '../../../manager/frame/navigation.ts';
import { privateMode } from '../../../manager/settings/private-mode/mode-state.ts';
import { troublePasses } from '../../models/folder/folder-state.ts';
import { foldersListed, listFolders } from '../../models/folder/list-folders.ts';
import { isRosterInSight } from './task-screen.ts';
import { agents } from './workspace-state.ts';

const FIRST_PAUSE_MS = 5_000;
const LONGEST_PAUSE_MS = 60_000;

/**
 * An outage and private mode lock the folder, and nothing tells the page when they end elsewhere. So it is checked again,
 * ever less often, for as long as someone can see what is locked; and at once when this window learns of another mode,
 * of which a folder that is not locked tells too.
 */
export function startCheckingAgain(): void {
  const hidden = signal(document.hidden);
  document.addEventListener('visibilitychange', () => {
    hidden.value = document.hidden;
  });
  const isInSight = computed(() => !hidden.value && isMissed());
  const isWanted = computed(() => troublePasses.value && isInSight.value);
  const check = () => listFolders({ quiet: true, preserveAgentDraft: true });
  const mode = computed(() => [privateMode.value.state?.until, privateMode.value.state?.level].join());
  effect(() => {
    void mode.value;
    if (untracked(() => foldersListed.value && isInSight.value)) void check();
  });

  let pauseMs = FIRST_PAUSE_MS;
  effect(() => {
    if (!isWanted.value) pauseMs = FIRST_PAUSE_MS;
    // Each pause begins when the check before it has ended, whoever asked for that.
    if (!isWanted.value || !foldersListed.value) return undefined;
    const timer = setTimeout(check, pauseMs);
    pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS);
    return () => clearTimeout(timer);
  });
}

/** The sidebar's link to a working task is gone too while the folder is locked. */
function isMissed(): boolean {
  const hasTasks = agents.value.some(({ activeTasks }) => activeTasks.length > 0);
  return isRosterInSight() || visit.value.view?.key === 'nativeModels' || hasTasks;
}
