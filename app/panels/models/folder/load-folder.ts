import { batch } from '@preact/signals';
import { bridge } from '../../../manager/frame/bridge.ts';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import {
  endpoints,
  folderLoads,
  preferences,
  projectAction,
  readiness,
  ready,
  root,
  timesLoaded,
} from './folder-state.ts';
import { projectActionFor } from './project-context.ts';
import { statusLines } from './status-lines.ts';

/**
 * Checks the chosen folder and loads its connections and saved models. Answers whether it is ready.
 * The lists stay in sight meanwhile, so that a screen does not flicker each time it is shown.
 * @param quiet a folder that is ready stays so until the check says otherwise
 */
export async function reload({ quiet = false } = {}): Promise<boolean> {
  const isCurrent = folderLoads.next();
  const cwd = root.value;
  if (!quiet) ready.value = false;
  if (!cwd) return false;
  try {
    const checked = await bridge.nativeAgent.readiness(cwd);
    if (!isCurrent()) return false;
    batch(() => {
      readiness.value = checked;
      projectAction.value = projectActionFor(checked.state);
    });
    if (checked.state !== 'ready') {
      markNotReady();
      for (const line of statusLines) line.say(checked.message, checked.state === 'private-mode' ? 'private' : 'warn');
      return false;
    }

    const [listed, saved] = await Promise.all([bridge.nativeAgent.endpoints(cwd), bridge.nativeAgent.preferences(cwd)]);
    if (!isCurrent()) return false;
    batch(() => {
      endpoints.value = listed.endpoints;
      preferences.value = saved.preferences;
      readiness.value = { ...checked, message: 'Project ready. Choose how your agent runs, then save it.' };
      ready.value = true;
      timesLoaded.value++;
      for (const line of statusLines) line.clear();
    });
    return true;
  } catch (failure) {
    if (!isCurrent()) return false;
    markNotReady();
    tellFailedCheck(failure, 'Couldn’t load the models for this project.');
    return false;
  }
}

/** It says nothing of the folder, of which all that is known stays. */
export function tellFailedCheck(failure: unknown, fallback: string): void {
  batch(() => {
    const message = TarrowindCopy.error(failure, { fallback });
    readiness.value = { ...readiness.value, state: 'server-unavailable', message };
    for (const line of statusLines) line.fail(failure, fallback);
  });
}

function markNotReady(): void {
  batch(() => {
    ready.value = false;
    endpoints.value = [];
    preferences.value = [];
  });
}
