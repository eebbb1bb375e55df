import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { send } from '../../../manager/frame/page-events.ts';
import { agentFolder, folderLoads, root } from './folder-state.ts';
import { reload } from './load-folder.ts';
import { rosterStatus, statusLines } from './status-lines.ts';

export function changeFolder(next: string): void {
  resetContext(next);
  rememberWorkspace();
  void reload();
}

/** Ends all that belongs to the present folder, and makes `next` the chosen one. */
export function resetContext(next: string, { cancelRuns = false, preserveAgentDraft = false } = {}): void {
  // First, or a draft would be saved under the new folder.
  send('vextal:context-reset', { cancelRuns, preserveAgentDraft });
  batch(() => {
    agentFolder.end();
    folderLoads.end();
    root.value = next;
    for (const line of statusLines) line.clear();
  });
}

export function rememberWorkspace(): void {
  const chosen = root.value;
  if (!chosen) return;
  bridge.nativeAgent.selectWorkspace(chosen).catch(() => {
    // Whatever keeps the folder from being used also keeps it from being saved, and is told already.
    if (root.value !== chosen || rosterStatus.status.value) return;
    rosterStatus.say('This project is selected. Tarrowind could not save it for next time.', 'warn');
  });
}
