import { batch, computed, signal } from '@preact/signals';
import type { LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import type { ProjectCatalog } from '@tarrowind/shared/app-records/projects.ts';
import type { RemoteControlStatus } from '@tarrowind/shared/app-records/remote-control.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { TarrowindCopy } from '../../windows/copy/tarrowind-copy.ts';
import { errorPlace } from '../../windows/kit/error-place.ts';
import { Scope } from '../../windows/kit/scope.ts';
import { bridge } from '../frame/bridge.ts';
import { projectCatalog } from '../frame/page-state.ts';
import { readAgainLater } from '../frame/read-again.ts';
import { projectTreeOf } from './model/project-tree.ts';

export const PROJECT_FAILURE = 'Tarrowind couldn’t load or update this project. Try again.';

export const projectErrors = errorPlace();
export const loadingProjects = signal(false);
export const projectTree = computed(() => (projectCatalog.value ? projectTreeOf(projectCatalog.value) : undefined));
/** By the source's id. */
export const localScanStatuses = signal<Record<string, LocalSourceScanStatus>>({});
export const remoteControlSettings = signal<RemoteControlStatus>({
  available: false,
  enabled: false,
  workspace_roots: [],
  workspace_eligibility: [],
});

/** For a catalog that lacks some accounts, since one may refuse for good, and for a scan that waits to be sent. */
const LONG_PAUSE_MS = 60_000;

const projectLoadGeneration = new Scope();

/** With `scan`, every known folder is examined again first. What is drawn stays until the answer is there. */
export function loadProjects(scan = false): Promise<void> {
  loadingProjects.value = true;
  projectErrors.clear();
  return read(scan);
}

async function read(scan = false): Promise<void> {
  const isCurrent = projectLoadGeneration.next();
  try {
    // First, since what it finds decides which folders may be opened to the phone.
    const scanned = scan ? await bridge.scanProjects() : undefined;
    const [catalog, statuses, remoteControl] = await Promise.all([
      scanned ?? bridge.getProjectCatalog(),
      bridge.getLocalSourceStatus().catch(() => []),
      bridge.getRemoteControlSettings(),
    ]);
    if (!isCurrent()) return;
    if (!Array.isArray(catalog?.accounts) || !Array.isArray(catalog.workspaces)) {
      throw new Failure(UNEXPLAINED);
    }
    batch(() => {
      projectCatalog.value = catalog;
      remoteControlSettings.value = remoteControl;
      localScanStatuses.value = Object.fromEntries(statuses.map((status) => [status.sourceId, status]));
      projectErrors.say(catalogFailure(catalog));
    });
  } catch (failure) {
    if (!isCurrent()) return;
    projectCatalog.value = null;
    projectErrors.show(failure, { fallback: PROJECT_FAILURE });
  }
  loadingProjects.value = false;
  const catalog = projectCatalog.value;
  // Nothing tells the page either when a scan that waits for the service has been sent.
  const isWaiting = Object.values(localScanStatuses.value).some(({ phase }) => phase === 'queued');
  if (!catalog || catalog.catalogError || isWaiting) {
    readAgainLater(read, isCurrent, catalog?.accounts.length ? LONG_PAUSE_MS : undefined);
  }
}

/** Empty when nothing is missing. */
function catalogFailure({ accounts, catalogError }: ProjectCatalog): string {
  if (!catalogError) return '';
  const fallback = 'Tarrowind couldn’t load your projects. Try “Scan again”.';
  const reason = TarrowindCopy.error(catalogError, { fallback });
  return accounts.length > 0 ? reason : `${reason} Your local folders are still shown below.`;
}
