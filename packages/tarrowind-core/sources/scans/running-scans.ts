/*
 * Takes a folder scan from the request to a payload in the queue, with the analysis done by a
 * worker process. A scan claims its slot without waiting, notes the state of the folder, writes a
 * job file and a pending record, and only then starts the worker. When the worker ends, the folder
 * is compared with what was noted, and the outcome becomes either a queue entry or a failed
 * status. Cancelling or stopping takes the scan out of the running map, so later steps compare it
 * with that map before they act on shared state.
 */
import type { LocalSource, LocalSourceScanStatus } from '@tarrowind/shared/app-records/local-sources.ts';
import { restWhenDue } from '@tarrowind/shared/async/rest.ts';
import { appVersion } from '@tarrowind/shared/build-settings.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { isOwnSentence } from '@tarrowind/shared/failures/catalogue.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { projectFailures } from '@tarrowind/shared/failures/projects.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { assertCheckoutAnswers, checkoutAnswers } from '@tarrowind/shared/workspace/git-identity.ts';
import type { ScanJob, ScanResult, ScanTrigger } from '../../scan-worker/records.ts';
import { readGitMetadata } from '../identity/git-metadata.ts';
import { isLinkedElsewhere } from '../linking/folder-link.ts';
import { scrubLocalPathError } from '../scrub-local-path.ts';
import type { PendingScanJob, SourceStore } from '../source-store.ts';
import { newJob, removeJobFiles, removeQuietly } from './queue-folder.ts';
import { readScanResult, takeScannedDocuments } from './scan-result.ts';
import { noteFolder, type ScannedFolder, whatSpoiled } from './scanned-folder.ts';
import { startWorker, type WorkerProcess } from './worker-process.ts';

/**
 * Scans whose job is still being written count too, since the slot is taken before the worker
 * starts.
 */
const MAX_CONCURRENT_SCANS = 2;
/** After these, the folder is there to be scanned. */
const SPOILED: readonly string[] = [projectFailures.movedInScan, projectFailures.switchedInScan];

/**
 * The object itself is the identity of a scan: a later scan of the same source has the same key in
 * the map but is another object.
 */
interface RunningScan {
  job: PendingScanJob;
  root: string;
  status: LocalSourceScanStatus;
  /** Absent, like the worker, while the job is being written. */
  before?: ScannedFolder;
  worker?: WorkerProcess;
}

interface Surroundings {
  log: Logger;
  store: SourceStore;
  /** The latest status of each source, changed in place. */
  statuses: Map<string, LocalSourceScanStatus>;
  workerPath: string | undefined;
  /**
   * Called when the scan has left the running map and its entry is in the queue. The status is the
   * live object, not a copy.
   */
  onQueued(jobId: string, status: LocalSourceScanStatus): Promise<void>;
  /** The folder became another one during its scan, so that it is still to be scanned. */
  onSpoiled(sourceId: string): void;
}

/** The scans from their start until their payload waits in the queue. */
export class RunningScans {
  readonly #around: Surroundings;
  /**
   * Keyed by source id, which gives one scan a source; its size is the number of slots in use.
   */
  readonly #running = new Map<string, RunningScan>();

  constructor(around: Surroundings) {
    this.#around = around;
  }

  /**
   * Stays true while the result is being checked after the worker's end, and turns false as the
   * payload enters the queue.
   */
  isScanning(sourceId: string): boolean {
    return this.#running.has(sourceId);
  }

  async scan(sourceId: string, trigger: ScanTrigger): Promise<LocalSourceScanStatus> {
    const { log, store, statuses, workerPath } = this.#around;
    // A manual scan skips this check, so it goes ahead even where the link has changed.
    if (trigger !== 'manual' && (await isLinkedElsewhere(store.requireSource(sourceId)))) {
      throw new Failure(UNEXPLAINED, 'The folder is linked to another project now.');
    }
    // Only now: it may have been disconnected meanwhile.
    const source = store.requireSource(sourceId);
    if (!workerPath) throw new Failure(projectFailures.scanUnavailable);
    // From here on the slot is taken, so a failure has to pass through the catch below, which
    // frees it again.
    const scan = this.#takeSlot(source);
    const { job, status } = scan;
    try {
      // On a silent drive, it would keep its slot until that is back.
      await assertCheckoutAnswers(source.root);
      scan.before = await noteFolder(source.root);
      await writeJob(job, source, trigger);
      // A cancel during the waits above has already deleted the record; adding it now would bring
      // the cancelled scan back at the next start. For a current scan it is saved before the
      // worker starts, so that an interruption can be made good.
      if (this.#isCurrent(scan)) {
        store.state.pendingJobs[job.id] = job;
        await store.persist();
      }
      // Starting a process holds up the whole app for some milliseconds.
      await restWhenDue();
      // A cancel or stop up to here found no worker to end, so none may be started now. The files
      // are removed again because the job may have been written after the cancel cleared them.
      if (!this.#isCurrent(scan)) {
        await removeJobFiles(job);
        return { ...status };
      }
      scan.worker = startWorker(workerPath, job.jobFile, ({ phase, message }) => {
        // An absent or empty field spreads nothing, since Object.assign skips it, and the earlier
        // phase or message stays.
        if (this.#isCurrent(scan)) Object.assign(status, phase && { phase }, message && { message });
      });
    } catch (error) {
      await this.#drop(scan);
      throw error;
    }
    log.info(`local scan of ${sourceId} started (${trigger})`);
    statuses.set(sourceId, status);
    // Not awaited: the caller gets a copy of the status as soon as the worker runs, and later
    // changes reach only the live object.
    void scan.worker.failure.then((failure) => this.#finishWorker(scan, failure));
    return { ...status };
  }

  async cancel(sourceId: string): Promise<LocalSourceScanStatus> {
    const scan = this.#running.get(sourceId);
    if (!scan) throw new Failure(projectFailures.notScanning);
    scan.worker?.stop();
    this.#around.log.info(`local scan of ${sourceId} cancelled`);
    // The slot is free before the first wait in here, so a new scan of this source can be asked
    // for in the same moment.
    await this.#end(scan, { phase: 'cancelled', message: 'Scan cancelled' });
    return { ...scan.status };
  }

  /** Their jobs stay on record, so that the next start takes them up again. */
  stopAll(): void {
    for (const { worker } of this.#running.values()) worker?.stop();
    // With the map empty, the stopped workers' ends count as outdated: they remove their files but
    // leave the pending records alone.
    this.#running.clear();
  }

  async resumeInterruptedJobs(): Promise<void> {
    const { store, log } = this.#around;
    const jobs = Object.values(store.state.pendingJobs);
    if (jobs.length === 0) return;
    // A set, so that several leftover jobs that lead to the same source object cause one scan.
    const sources = new Set<LocalSource>();
    for (const { id, sourceId } of jobs) {
      const source = store.find(sourceId);
      // The next start tries again.
      if (source && !(await checkoutAnswers(source.root))) continue;
      // The new scan makes a job and a record of its own. If the source is no longer known, its
      // record goes without a scan.
      delete store.state.pendingJobs[id];
      if (source) sources.add(source);
    }
    await store.persistOrLog();
    for (const { sourceId, root } of sources) {
      // As `retry` is not `manual`, a folder linked to another project meanwhile is refused here.
      // One failure does not keep the remaining sources from being tried.
      await this.scan(sourceId, 'retry').catch((error) => {
        log.debug(`interrupted local scan could not resume: ${scrubLocalPathError(error, root)}`);
      });
    }
  }

  /** Without any wait, so that requests that arrive together cannot both pass. */
  #takeSlot({ sourceId, root }: LocalSource): RunningScan {
    if (this.isScanning(sourceId)) throw new Failure(projectFailures.scanRunning);
    if (Object.values(this.#around.store.state.queue).some((entry) => entry.sourceId === sourceId)) {
      throw new Failure(
        UNEXPLAINED,
        'A safe scan payload is already queued for this source and will upload when Tarrowind is online.',
      );
    }
    if (this.#running.size >= MAX_CONCURRENT_SCANS) {
      throw new Failure(projectFailures.scansBusy);
    }
    const job = newJob(sourceId);
    const scan: RunningScan = {
      job,
      root,
      status: {
        sourceId,
        phase: 'discovering',
        message: 'Starting local analysis',
        startedAt: job.createdAt,
        finishedAt: null,
      },
    };
    this.#running.set(sourceId, scan);
    return scan;
  }

  async #finishWorker(scan: RunningScan, workerFailure: string | undefined): Promise<void> {
    // An error thrown here, as by a result file that is not JSON, becomes an outcome like the
    // others, so that the scan still ends as failed and gives up its slot.
    const outcome = await this.#outcomeOf(scan, workerFailure).catch((error) => ({
      message: 'Local analysis could not be finalized',
      error,
    }));
    // A worker that was told to stop may have been writing just then.
    if (!this.#isCurrent(scan)) return removeJobFiles(scan.job);
    if ('documents' in outcome) return this.#queue(scan, outcome);

    const error = scrubLocalPathError(outcome.error, scan.root);
    this.#around.log.warn(`local scan of ${scan.job.sourceId} failed: ${error}`);
    // A folder that is gone is not in this list, as there would be nothing to scan again.
    if (SPOILED.includes(outcome.message)) this.#around.onSpoiled(scan.job.sourceId);
    await this.#end(scan, { phase: 'failed', message: outcome.message, error });
  }

  async #outcomeOf({ job, status, before }: RunningScan, workerFailure: string | undefined) {
    // Before all that the worker says: it may have failed for just this.
    const spoiled = before && (await whatSpoiled(before));
    if (spoiled) return { message: spoiled, error: workerFailure ?? spoiled };
    if (workerFailure === undefined) return readScanResult(job.resultFile);
    // A worker killed at once leaves 'Starting local analysis' as the message, which is no failure
    // sentence, so the status says 'Local analysis failed' and the worker's own text goes into
    // `error`.
    return { message: isOwnSentence(status.message) ? status.message : 'Local analysis failed', error: workerFailure };
  }

  async #queue({ job, status }: RunningScan, { components, functions, documents }: ScanResult): Promise<void> {
    const { log, store, onQueued } = this.#around;
    const { id, sourceId, payloadFile } = job;
    log.info(`local scan of ${sourceId} ended: ${components} component(s), ${functions} function(s)`);
    // No wait may come between this and the queue entry: the source would then be in neither, and
    // #takeSlot would let a second scan in.
    this.#running.delete(sourceId);
    delete store.state.pendingJobs[id];
    store.state.queue[id] = { id, sourceId, payloadFile, components, functions, createdAt: new Date().toISOString() };
    const source = store.find(sourceId);
    if (source) takeScannedDocuments(source, documents);
    Object.assign(status, { components, functions });
    // The payload file stays, because the queue entry points to it.
    await removeQuietly(job.jobFile, job.resultFile);
    await store.persistOrLog();
    await onQueued(id, status);
  }

  #end(scan: RunningScan, ending: Pick<LocalSourceScanStatus, 'phase' | 'message' | 'error'>): Promise<void> {
    Object.assign(scan.status, ending, { finishedAt: new Date().toISOString() });
    // Needed for a scan cancelled before its worker started, whose status is not in the map yet.
    this.#around.statuses.set(scan.job.sourceId, scan.status);
    return this.#drop(scan);
  }

  async #drop(scan: RunningScan): Promise<void> {
    const { store } = this.#around;
    // This can run twice for one scan, once by a cancel and once by the catch in `scan`. The check
    // keeps the second run from evicting a newer scan of the source.
    if (this.#isCurrent(scan)) this.#running.delete(scan.job.sourceId);
    delete store.state.pendingJobs[scan.job.id];
    await removeJobFiles(scan.job);
    await store.persistOrLog();
  }

  /** False once it was cancelled or stopped; the source may have a newer scan by then. */
  #isCurrent(scan: RunningScan): boolean {
    return this.#running.get(scan.job.sourceId) === scan;
  }
}

async function writeJob(job: PendingScanJob, source: LocalSource, trigger: ScanTrigger): Promise<void> {
  const { root, sourceId, projectId, displayName } = source;
  const { sha, branch } = await readGitMetadata(root);
  const order: ScanJob = {
    root,
    sourceId,
    projectId,
    displayName,
    payloadFile: job.payloadFile,
    resultFile: job.resultFile,
    trigger,
    tarrowindVersion: process.env.VEXTAL_AGENT_VERSION ?? appVersion,
    git: { sha, branch },
  };
  // A job file lost in a crash does no harm, as an interrupted scan is made again with a new job.
  await replaceFile(job.jobFile, JSON.stringify(order), { flush: false });
}
