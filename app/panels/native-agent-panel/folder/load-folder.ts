/*
 * Loads the chosen folder into the shared signals in two steps: first the readiness check, then,
 * only for the state 'ready', the connections and saved models together. After each wait the call
 * asks whether it is still the current load and otherwise stops without writing. The outcome is
 * told through every status line.
 */
import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { endpoints, folderLoads, preferences, projectAction, readiness, ready, root } from './folder-state.ts';
import { projectActionFor } from './project-context.ts';
import { statusLines } from './status-lines.ts';

/**
 * Checks the chosen folder and loads its connections and saved models. Answers whether it is ready.
 * The lists stay in sight meanwhile, so that a screen does not flicker each time it is shown.
 */
export async function reload(): Promise<boolean> {
  const isCurrent = folderLoads.next();
  const cwd = root.value;
  ready.value = false;
  if (!cwd) return false;
  try {
    const checked = await bridge.nativeAgent.readiness(cwd);
    // An overtaken call answers false too, so false does not prove that the folder was refused.
    if (!isCurrent()) return false;
    batch(() => {
      readiness.value = checked;
      projectAction.value = projectActionFor(checked.state);
    });
    if (checked.state !== 'ready') {
      emptyLists();
      for (const line of statusLines) line.say(checked.message, checked.state === 'private-mode' ? 'private' : 'warn');
      return false;
    }

    const [listed, saved] = await Promise.all([bridge.nativeAgent.endpoints(cwd), bridge.nativeAgent.preferences(cwd)]);
    if (!isCurrent()) return false;
    batch(() => {
      endpoints.value = listed.endpoints;
      preferences.value = saved.preferences;
      readiness.value = { ...checked, message: 'Project ready. Choose how your agent runs, then save it.' };
      // Set in one batch with the lists, so that no reader sees `ready` true beside the former
      // folder's models.
      ready.value = true;
      for (const line of statusLines) line.clear();
    });
    return true;
  } catch (failure) {
    // The failure of an overtaken load must not empty the lists that a newer one has filled.
    if (!isCurrent()) return false;
    emptyLists();
    for (const line of statusLines) line.fail(failure, 'Couldn’t load the models for this project.');
    return false;
  }
}

function emptyLists(): void {
  batch(() => {
    endpoints.value = [];
    preferences.value = [];
  });
}
