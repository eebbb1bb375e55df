/** What a source's card does, and the following of its scan. */
import { computed, effect, signal } from '@preact/signals';
import { ageOf } from '@tarrowind/shared/age.ts';
import type { LocalSource, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { action } from '../../../windows/kit/action.ts';
import { errorPlace } from '../../../windows/kit/error-place.ts';
import { askToConfirm } from '../../../windows/look/overlays/ask-to-confirm.tsx';
import { bridge } from '../../frame/bridge.ts';
import { projectCatalog } from '../../frame/page-state.ts';
import { keptFor } from '../kept-for.ts';
import { loadProjects, localScanStatuses } from '../load-projects.ts';
import { DISCONNECT, FIRST_SCAN, isScanning, syncLine } from './texts.ts';

const POLL_MS = 750;
/** For so long, what an action had to tell outlasts every reload of the list. */
const READING_MS = 10_000;
const SOURCE_FAILURE = 'Tarrowind couldn’t update this folder. Try again.';

const localSourcePollers = new Set<string>();

export const sourceStateOf = keptFor((sourceId) => {
  /**
   * Stands in the status line until the card's next action or news of a scan: a failure, or what a sync did. Once it could
   * be read, a reload ends it too, for it may hide that a scan still waits to be sent.
   */
  const note = errorPlace();
  let notedAt = 0;
  note.text.subscribe(() => (notedAt = Date.now()));
  computed(() => {
    const status = localScanStatuses.value[sourceId];
    return `${status?.startedAt} ${status?.phase}`;
  }).subscribe(note.clear);
  /** What is newer than the catalog: asked for by the person, or ended by the service. */
  const autoRefresh = signal<boolean | undefined>();
  projectCatalog.subscribe(() => {
    autoRefresh.value = undefined;
    if (ageOf(notedAt) >= READING_MS) note.clear();
  });
  /** The boxes that were changed since the last sync, by path. */
  const ticks = signal<Record<string, boolean>>({});

  async function scanOrCancel({ lastScanAt }: LocalSource): Promise<void> {
    if (isScanning(localScanStatuses.value[sourceId])) keep(await bridge.cancelLocalSourceScan(sourceId));
    else if (lastScanAt || (await askToConfirm(FIRST_SCAN))) keep(await bridge.scanLocalSource(sourceId));
  }

  async function setAutoRefresh(enabled: boolean): Promise<void> {
    autoRefresh.value = enabled;
    try {
      await bridge.setLocalSourceAutoRefresh(sourceId, enabled);
      await loadProjects();
    } finally {
      autoRefresh.value = undefined;
    }
  }

  async function disconnect(): Promise<void> {
    if (!(await askToConfirm(DISCONNECT))) return;
    await bridge.disconnectLocalSource(sourceId);
    await loadProjects();
  }

  async function sync({ documents }: LocalSource): Promise<void> {
    const paths = documents.filter(({ path, selected }) => ticks.value[path] ?? selected).map(({ path }) => path);
    note.say(syncLine(await bridge.syncLocalSourceDocuments(sourceId, paths)));
    await loadProjects();
    ticks.value = {};
  }

  return {
    note,
    autoRefresh,
    ticks,
    scanOrCancel: action(scanOrCancel, note, SOURCE_FAILURE),
    setAutoRefresh: action(setAutoRefresh, note, SOURCE_FAILURE),
    disconnect: action(disconnect, note, SOURCE_FAILURE),
    sync: action(sync, note, SOURCE_FAILURE),
  };
});

/** Also one that the app began by itself: its card would otherwise say "Finding files…" for ever. */
export function followRunningScans(): void {
  effect(() => {
    for (const status of Object.values(localScanStatuses.value)) {
      if (isScanning(status)) void pollLocalSource(status.sourceId);
    }
  });
}

async function pollLocalSource(sourceId: string): Promise<void> {
  if (localSourcePollers.has(sourceId)) return;
  localSourcePollers.add(sourceId);
  try {
    do {
      await new Promise((resolve) => setTimeout(resolve, POLL_MS));
      (await bridge.getLocalSourceStatus(sourceId)).forEach(keep);
    } while (isScanning(localScanStatuses.peek()[sourceId]));
    // Reloaded, the card would be gone, and with it the reason.
    if (localScanStatuses.peek()[sourceId]?.message === projectFailures.sourceRemoved) {
      sourceStateOf(sourceId).autoRefresh.value = false;
    } else void loadProjects();
  } catch (failure) {
    sourceStateOf(sourceId).note.show(failure, { fallback: SOURCE_FAILURE });
  } finally {
    localSourcePollers.delete(sourceId);
  }
}

function keep(status: LocalSourceScanStatus): void {
  localScanStatuses.value = { ...localScanStatuses.peek(), [status.sourceId]: status };
}
