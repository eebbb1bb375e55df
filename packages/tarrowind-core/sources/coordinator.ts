import type {
  DocumentSelectionResult,
  LocalSource,
  LocalSourceLinkRequest,
  LocalSourceLinkResult,
  LocalSourcePlan,
  LocalSourceScanStatus,
} from '@tarrowind/shared/app-records/local-sources.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { EngineStartOptions } from '../engine/start-options.ts';
import { SelectedDocuments } from './documents/selected-documents.ts';
import { isLinkedElsewhere, unbindSource } from './linking/folder-link.ts';
import { SourceLinker } from './linking/source-linker.ts';
import { prepareQueueFolder } from './scans/queue-folder.ts';
import { RunningScans } from './scans/running-scans.ts';
import { scrubLocalPathError } from './scrub-local-path.ts';
import { SourceStore } from './source-store.ts';
import { UploadQueue } from './uploads/upload-queue.ts';
import { AutomaticScans } from './watching/automatic-scans.ts';
import { WatchedFolders } from './watching/watched-folders.ts';

/** Joins the life of a local source: linked, scanned, uploaded, watched, scanned again. Callers get copies. */
export class LocalSourceCoordinator {
  readonly #log: Logger;
  readonly #store: SourceStore;
  readonly #statuses = new Map<string, LocalSourceScanStatus>();
  readonly #linker: SourceLinker;
  readonly #scans: RunningScans;
  readonly #uploads: UploadQueue;
  readonly #documents: SelectedDocuments;
  readonly #watched: WatchedFolders;
  readonly #automatic: AutomaticScans;

  constructor(log: Logger, options: EngineStartOptions['localSources']) {
    const store = new SourceStore(log);
    const common = { log, store, statuses: this.#statuses };
    this.#log = log;
    this.#store = store;
    this.#linker = new SourceLinker(store, async (source, isNewThere) => {
      if (isNewThere) await this.#leaveOldFolder(source.sourceId);
      this.#watched.watch(source);
    });
    this.#scans = new RunningScans({
      ...common,
      workerPath: options?.workerPath,
      onQueued: (jobId, status) => this.#uploads.uploadQueued(jobId, status),
      onSpoiled: (sourceId) => this.#automatic.noteChange(sourceId),
    });
    this.#uploads = new UploadQueue({
      ...common,
      onUploaded: async (source, isLate) => {
        this.#watched.watch(source);
        // Since its scan the folder may have been linked to another project.
        if (isLate && (await isLinkedElsewhere(source))) return 0;
        return this.#documents.refresh(source.sourceId);
      },
    });
    this.#documents = new SelectedDocuments(log, store);
    this.#watched = new WatchedFolders(log, (sourceId) => this.#automatic.noteChange(sourceId));
    this.#automatic = new AutomaticScans({ log, store, scans: this.#scans, power: options });
  }

  async start(): Promise<void> {
    await this.#store.load();
    const { sources, queue } = this.#store.state;
    // A folder that cannot be made fails each scan, which says so; it must not keep the app from starting.
    await prepareQueueFolder(Object.values(queue).map(({ payloadFile }) => payloadFile)).catch((error) => {
      this.#log.warn(`local scan queue unavailable: ${scrubLocalPathError(error)}`);
    });
    for (const source of Object.values(sources)) this.#watched.watch(source);
    await this.#scans.resumeInterruptedJobs();
    this.#uploads.start();
  }

  async stop(): Promise<void> {
    this.#uploads.stop();
    this.#automatic.stop();
    this.#scans.stopAll();
    await this.#watched.close();
    await this.#store.settled();
  }

  list(): LocalSource[] {
    return structuredClone(Object.values(this.#store.state.sources));
  }

  /** The latest scan of one source, or of all, since the app started. */
  status(sourceId?: string): LocalSourceScanStatus[] {
    return structuredClone([...this.#statuses.values()].filter((status) => !sourceId || status.sourceId === sourceId));
  }

  /** A preview of what linking the folder would do. It can be confirmed for five minutes. */
  discover(folder: string): Promise<LocalSourcePlan> {
    return this.#linker.discover(folder);
  }

  async confirmLink(request: LocalSourceLinkRequest): Promise<LocalSourceLinkResult> {
    const result = await this.#linker.confirmLink(request);
    // The service knows a folder again by its fingerprint. Where it now gives another id, it has removed the earlier
    // source, and no card shows that any more, to disconnect it by.
    const isReplaced = (other: LocalSource) =>
      result.sources.some(
        ({ sourceId, projectId, root, fingerprint }) =>
          other.sourceId !== sourceId &&
          other.projectId === projectId &&
          other.root === root &&
          other.fingerprint === fingerprint,
      );
    for (const { sourceId } of this.list().filter(isReplaced)) await this.#forget(sourceId);
    return result;
  }

  /** Answers once the scan has started. */
  scan(sourceId: string): Promise<LocalSourceScanStatus> {
    return this.#scans.scan(sourceId, 'manual');
  }

  cancel(sourceId: string): Promise<LocalSourceScanStatus> {
    return this.#scans.cancel(sourceId);
  }

  async setDocumentSelection(sourceId: string, paths: readonly string[]): Promise<DocumentSelectionResult> {
    const result = await this.#documents.setDocumentSelection(sourceId, paths);
    this.#uploads.noteDocuments(sourceId, result.failed.length);
    return result;
  }

  async setAutoRefresh(sourceId: string, enabled: boolean): Promise<LocalSource> {
    const source = this.#store.requireSource(sourceId);
    source.autoRefresh = enabled;
    delete source.autoRefreshPaused;
    if (!enabled) this.#automatic.forget(sourceId);
    await this.#store.persist();
    return structuredClone(source);
  }

  /** On this computer only: the service keeps the source. */
  async disconnect(sourceId: string): Promise<void> {
    // First what can fail; from the removal on, no work under way finds the source again.
    await unbindSource(this.#store.requireSource(sourceId));
    await this.#forget(sourceId);
  }

  /** What became of a source in another folder, or before it was disconnected, is not its state now. */
  async #leaveOldFolder(sourceId: string): Promise<void> {
    if (this.#scans.isScanning(sourceId)) {
      await this.#scans.cancel(sourceId);
      this.#automatic.noteChange(sourceId);
    }
    // What waits to be sent still does.
    if (this.#statuses.get(sourceId)?.finishedAt) this.#statuses.delete(sourceId);
  }

  async #forget(sourceId: string): Promise<void> {
    delete this.#store.state.sources[sourceId];
    this.#automatic.forget(sourceId);
    await Promise.all([
      this.#scans.isScanning(sourceId) && this.#scans.cancel(sourceId),
      this.#uploads.forget(sourceId),
      this.#watched.forget(sourceId),
      this.#store.persist(),
    ]);
  }
}
