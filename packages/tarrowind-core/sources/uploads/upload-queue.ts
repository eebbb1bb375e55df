import type { LocalSource, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import { documentsToReview, projectFailures } from '@tarrowind/shared/failures/projects.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { removeQuietly } from '../scans/queue-folder.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { ScanQueueEntry, SourceStore } from '../source-store.ts';
import { HeldBack, HopelessUpload, sendPayload } from './send-payload.ts';

const UPLOAD_RETRY_INTERVAL_MS = 300_000;

interface Surroundings {
  log: Logger;
  store: SourceStore;
  /** The latest status of each source, changed in place. */
  statuses: Map<string, LocalSourceScanStatus>;
  /**
   * Answers how many of the source's selected documents could not be brought in step. An upload is late if an outage or a
   * restart came between.
   */
  onUploaded(source: LocalSource, isLate: boolean): Promise<number>;
}

type Ending = Pick<LocalSourceScanStatus, 'phase' | 'message' | 'error'>;

/** Brings each payload to the service, through outages and restarts. */
export class UploadQueue {
  readonly #around: Surroundings;
  /** By job: what breaks off its upload. */
  readonly #underWay = new Map<string, AbortController>();
  readonly #stopping = new AbortController();
  #timer: NodeJS.Timeout | undefined;

  constructor(around: Surroundings) {
    this.#around = around;
  }

  start(): void {
    void this.#retryQueued();
    this.#timer = setInterval(() => void this.#retryQueued(), UPLOAD_RETRY_INTERVAL_MS).unref();
  }

  /** Breaks off what is being sent; it stays in the queue. */
  stop(): void {
    clearInterval(this.#timer);
    this.#stopping.abort();
  }

  /** Nothing more of a disconnected source is sent, even if it is linked again before the next try. */
  async forget(sourceId: string): Promise<void> {
    const { store, statuses } = this.#around;
    const entry = Object.values(store.state.queue).find((waiting) => waiting.sourceId === sourceId);
    if (!entry) return;
    this.#underWay.get(entry.id)?.abort();
    const ending = { phase: 'cancelled', message: 'Scan cancelled', finishedAt: new Date().toISOString() } as const;
    // A new record, since the upload may still write to the old one.
    statuses.set(sourceId, { ...(statuses.get(sourceId) ?? retryStatus(entry)), ...ending });
    await this.#drop(entry);
  }

  /** Never fails: the status tells how it went. */
  async uploadQueued(jobId: string, liveStatus?: LocalSourceScanStatus): Promise<void> {
    const entry = this.#around.store.state.queue[jobId];
    if (!entry || this.#underWay.has(jobId) || this.#stopping.signal.aborted) return;
    const forgetting = new AbortController();
    this.#underWay.set(jobId, forgetting);
    await this.#upload(entry, liveStatus, forgetting.signal);
    this.#underWay.delete(jobId);
  }

  /** What the last scan said of the selected documents is old news once the person has synced them. */
  noteDocuments(sourceId: string, toReview: number): void {
    const status = this.#around.statuses.get(sourceId);
    if (status?.phase !== 'completed') return;
    delete status.error;
    Object.assign(status, completed(toReview));
  }

  async #retryQueued(): Promise<void> {
    for (const jobId of Object.keys(this.#around.store.state.queue)) await this.uploadQueued(jobId);
  }

  async #upload(entry: ScanQueueEntry, liveStatus: LocalSourceScanStatus | undefined, forgotten: AbortSignal) {
    const { store, statuses, log } = this.#around;
    const status = liveStatus ?? retryStatus(entry);
    const source = store.find(entry.sourceId);
    if (!source) return this.#drop(entry);
    statuses.set(entry.sourceId, status);
    Object.assign(status, { phase: 'uploading', message: 'Uploading source-stripped structural graph' });
    try {
      await sendPayload(source, entry.payloadFile, AbortSignal.any([this.#stopping.signal, forgotten]));
    } catch (failure) {
      if (forgotten.aborted) return;
      const error = scrubLocalPathError(failure, source.root);
      log[failure instanceof HeldBack ? 'debug' : 'warn'](`local scan not uploaded: ${error}`);
      if (failure instanceof HopelessUpload) {
        if (failure.sentence === projectFailures.sourceRemoved) {
          // No later scan would arrive either, unless it was only a proxy that did not know the way.
          source.autoRefreshPaused ||= source.autoRefresh;
          source.autoRefresh = false;
        }
        await this.#drop(entry);
        const ending = { phase: 'failed', message: failure.sentence, error, finishedAt: new Date().toISOString() };
        Object.assign(status, ending);
      } else {
        const message = 'Safe scan is queued and will retry when Vextal is reachable';
        Object.assign(status, { phase: 'queued', message, error });
      }
      return;
    }
    if (!forgotten.aborted) await this.#complete(entry, status, !liveStatus);
  }

  /** The status ends only after the documents: a screen stops asking at "completed", and would miss their news. */
  async #complete(entry: ScanQueueEntry, status: LocalSourceScanStatus, isLate: boolean): Promise<void> {
    const { store } = this.#around;
    const finishedAt = new Date().toISOString();
    const scanned = store.find(entry.sourceId);
    if (scanned) {
      // Else only the first upload turns it on: a person who has turned it off since means it.
      scanned.autoRefresh ||= scanned.autoRefreshPaused || scanned.lastScanAt === null;
      delete scanned.autoRefreshPaused;
      scanned.lastScanAt = finishedAt;
    }
    await this.#drop(entry);
    const source = this.#stopping.signal.aborted ? undefined : store.find(entry.sourceId);
    const ending = source ? await this.#refreshDocuments(source, isLate) : completed(0);
    Object.assign(status, ending, { finishedAt, components: entry.components, functions: entry.functions });
  }

  #refreshDocuments(source: LocalSource, isLate: boolean): Promise<Ending> {
    return this.#around.onUploaded(source, isLate).then(completed, (failure): Ending => {
      const error = scrubLocalPathError(failure, source.root);
      this.#around.log.debug(`local knowledge refresh needs review: ${error}`);
      return { phase: 'completed', message: projectFailures.scannedWithoutDocuments, error };
    });
  }

  async #drop({ id, payloadFile }: ScanQueueEntry): Promise<void> {
    const { store } = this.#around;
    delete store.state.queue[id];
    await store.persistOrLog();
    await removeQuietly(payloadFile);
  }
}

function retryStatus({ sourceId, createdAt }: ScanQueueEntry): LocalSourceScanStatus {
  return { sourceId, phase: 'queued', message: 'Retrying safe payload upload', startedAt: createdAt, finishedAt: null };
}

function completed(toReview: number): Ending {
  const review = { count: toReview, files: toReview === 1 ? 'file' : 'files' };
  return { phase: 'completed', message: toReview > 0 ? documentsToReview.of(review) : 'Local scan completed' };
}
