/*
 * Holds one published state and moves it through checking, available, downloading and ready, or
 * into a failure phase. A check asks the release channel and keeps what a download needs, the
 * download adds the path of the file, and the install verifies that file again before the app
 * shuts down. These steps hand over through the phase and the shared #update field, so a step
 * begun in the wrong phase is refused or just returns the present state. Failed checks and
 * downloads end up in the state, and listeners get a fresh copy whenever it is published.
 */
import { SerialQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { SingleFlight } from '@tarrowind/shared/async/single-flight.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { updateFailures } from '@tarrowind/shared/failures/updates.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { AppUpdateState } from '../../windows/bridge/records/app-updates.ts';
import type { BetaReleaseManifest } from './beta/manifest.ts';
import { classifyUpdateFailure } from './failures.ts';
import type { PlatformUpdater } from './stable/platform-updater.ts';
import {
  defaultInstallMode,
  initialState,
  type UpdateFinding,
  type UpdateTarget,
  type VerifiedUpdate,
  withinBounds,
} from './state.ts';

/**
 * 360 minutes, which is 21,600,000 ms or six hours between periodic checks.
 */
const CHECK_EVERY_MS = 360 * 60_000;
const MANIFEST_TIMEOUT_MS = 15_000;

export interface AppUpdateControllerOptions {
  target: UpdateTarget;
  supported: boolean;
  /** Only a supported stable build on macOS or Windows has one. */
  backend: PlatformUpdater | undefined;
  automaticDownloadEnabled: boolean;
  persistAutomaticDownload(enabled: boolean): Promise<void>;
  /** Has the windows save their drafts. False when the user would rather keep one open. */
  mayQuit(): Promise<boolean>;
  /** Shuts the app down; only its process remains. */
  beforeInstall(): Promise<void>;
  notify(state: AppUpdateState): void;
  log: Logger;
}

type Listener = (state: AppUpdateState) => void;

/** Knows where the app's own update stands. The code that checks and verifies is loaded when it first has work. */
export class AppUpdateController {
  readonly #options: AppUpdateControllerOptions;
  readonly #listeners = new Set<Listener>();
  /**
   * Holds keys such as "available 1.5.0" in memory, so a restarted app may announce the same
   * version again.
   */
  readonly #noticed = new Set<string>();
  readonly #check = new SingleFlight<AppUpdateState>();
  readonly #download = new SingleFlight<AppUpdateState>();
  readonly #install = new SingleFlight<void>();
  readonly #settingWrites = new SerialQueue();
  #state: AppUpdateState;
  /**
   * Without a path the release is found but not downloaded; with one, its file is on disk. It
   * stays undefined for a Linux release and for a version that only needs a relaunch, although
   * their phases are 'available' and 'ready'.
   */
  #update: (VerifiedUpdate & { path?: string }) | undefined;
  #betaCandidate: BetaReleaseManifest | undefined;
  /**
   * The choice last known to be on disk. A failed write falls back to it, and an automatic
   * download needs it to be on.
   */
  #persistedAutomaticDownload: boolean;
  #settingRequests = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: AppUpdateControllerOptions) {
    const automaticDownloadSupported = options.backend !== undefined;
    this.#options = options;
    // Without a backend nothing can be downloaded, so the setting counts as off whatever the
    // options say.
    this.#persistedAutomaticDownload = automaticDownloadSupported && options.automaticDownloadEnabled;
    this.#state = {
      ...initialState(options.target, options.supported),
      automaticDownloadSupported,
      automaticDownloadEnabled: this.#persistedAutomaticDownload,
    };
  }

  getState(): AppUpdateState {
    // A copy, so that a caller who changes it cannot change the controller's own state.
    return structuredClone(this.#state);
  }

  /** There while a newer Beta is available. */
  getBetaCandidate(): BetaReleaseManifest | undefined {
    return structuredClone(this.#betaCandidate);
  }

  /** The listener hears the present state at once. */
  subscribe(listener: Listener): () => void {
    this.#listeners.add(listener);
    this.#tell(listener);
    return () => this.#listeners.delete(listener);
  }

  start(): void {
    // A second start does nothing while the timer runs. The timer is unreferenced so that it does
    // not keep the process alive, and the first check is made here because the interval first
    // fires after six hours.
    if (!this.#options.supported || this.#timer) return;
    this.#timer = setInterval(() => this.checkForUpdates(), CHECK_EVERY_MS).unref();
    void this.checkForUpdates();
  }

  /** Ends the periodic checks. What is under way goes on. */
  stop(): void {
    clearInterval(this.#timer);
    // Cleared as well as stopped, or a later start() would take the old timer for a running one.
    this.#timer = undefined;
  }

  /** Never rejects: a failure is a phase. */
  async checkForUpdates(): Promise<AppUpdateState> {
    // A check begins by forgetting the release, which would take #update away from a running
    // download or a file that is ready to install.
    if (['unsupported', 'downloading', 'ready'].includes(this.#state.phase)) return this.getState();
    return this.#check.run(() => this.#performCheck());
  }

  async setAutomaticDownload(enabled: boolean): Promise<AppUpdateState> {
    if (!this.#state.automaticDownloadSupported) return this.getState();
    const request = ++this.#settingRequests;
    const isLatest = () => request === this.#settingRequests;
    // Shown before it is written, so that the switch reacts at once; a failed write takes it back.
    this.#publish({ ...this.#state, automaticDownloadEnabled: enabled });
    try {
      await this.#settingWrites.run(async () => {
        await this.#options.persistAutomaticDownload(enabled);
        // Set within the queued job, so it follows the order of the writes. If "on" is written and
        // a later "off" fails, the state falls back to "on", which is what the file holds.
        this.#persistedAutomaticDownload = enabled;
      });
    } catch (error) {
      // An older request that fails leaves the display alone, since a newer choice is already
      // shown. Its caller still gets the error.
      if (isLatest()) this.#publish({ ...this.#state, automaticDownloadEnabled: this.#persistedAutomaticDownload });
      throw error;
    }
    // Turning the setting on while a release is waiting starts its download now instead of at the
    // next check. With "on" and then "off" in quick succession, the first request is no longer the
    // latest and downloads nothing.
    return isLatest() && enabled && this.#state.phase === 'available' ? this.downloadUpdate() : this.getState();
  }

  /** Rejects only when there is nothing to download. */
  async downloadUpdate(): Promise<AppUpdateState> {
    // A second caller joins the running download. The phase is 'downloading' by then, so the test
    // below would reject that caller.
    if (this.#download.current) return this.#download.current;
    const { backend } = this.#options;
    const update = this.#update;
    if (this.#state.phase !== 'available' || !update || !backend) {
      throw new Failure(updateFailures.notReadyToDownload);
    }
    return this.#download.run(() => this.#performDownload(backend, update));
  }

  restartAndInstall(): Promise<void> {
    return this.#install.run(() => this.#performInstall());
  }

  async #performCheck(): Promise<AppUpdateState> {
    const { target } = this.#options;
    // Takes out what the last check or download left behind, so that an old version, progress or
    // error is not shown beside the new phase.
    const { availableVersion, progress, errorCode, downloadFailed, ...kept } = this.#state;
    const channel = target.channel === 'stable' ? 'signed stable' : 'published Beta';
    this.#forgetRelease();
    this.#publish({
      ...kept,
      phase: 'checking',
      installMode: defaultInstallMode(target),
      detail: `Checking the ${channel} release channel…`,
    });
    try {
      const { shown, update, betaCandidate } = await this.#askChannel();
      // Comes before the release is kept and inside the try, so a failure to discard counts as a
      // failed check and leaves no release to download.
      await this.#options.backend?.discardAllBut(update);
      this.#update = update;
      this.#betaCandidate = betaCandidate;
      this.#publish({ ...this.#state, ...shown, checkedAt: new Date().toISOString() });
    } catch (error) {
      this.#reportFailure(error, 'check');
    }
    // Both must be on, which leaves out a choice that is still being written. If "on" is chosen
    // during a check and not yet saved, the release is announced here, and setAutomaticDownload
    // starts the download once the write is done.
    const downloadsByItself = this.#state.automaticDownloadEnabled && this.#persistedAutomaticDownload;
    // Returns before the notice, so a release that downloads by itself is announced when it is
    // ready, not when it is found. After a failed check #update is undefined and this is skipped.
    if (this.#update && downloadsByItself) return this.downloadUpdate();
    this.#notifyOnce();
    return this.getState();
  }

  async #askChannel(): Promise<UpdateFinding> {
    const { target, backend } = this.#options;
    if (target.channel === 'beta-test') {
      // Loaded before the timeout signal is made, so the 15 seconds are not spent on loading the
      // module.
      const { performBetaCheck } = await import('./beta/check.ts');
      return performBetaCheck(target, AbortSignal.timeout(MANIFEST_TIMEOUT_MS));
    }
    const { checkStableChannel } = await import('./stable/check.ts');
    return checkStableChannel(target, backend, AbortSignal.timeout(MANIFEST_TIMEOUT_MS));
  }

  async #performDownload(backend: PlatformUpdater, update: VerifiedUpdate): Promise<AppUpdateState> {
    const version = this.#state.availableVersion;
    this.#publish({
      ...this.#state,
      phase: 'downloading',
      progress: { percent: 0, transferred: 0, total: update.artifact.size, bytesPerSecond: 0 },
      detail: `Downloading verified Tarrowind ${version}…`,
    });
    try {
      const path = await backend.downloadUpdate(update, (progress) => {
        // Progress that arrives after the phase has changed is dropped, or it would reappear in a
        // state that no longer has any.
        if (this.#state.phase === 'downloading') this.#publish({ ...this.#state, progress: withinBounds(progress) });
      });
      // The path marks the release as downloaded; the install step reads it to tell a file to
      // install from a mere relaunch.
      this.#update = { ...update, path };
      const { progress, ...kept } = this.#state;
      const detail = `Tarrowind ${version} is verified and ready. Restart to install it.`;
      this.#publish({ ...kept, phase: 'ready', detail });
      this.#notifyOnce();
    } catch (error) {
      this.#reportFailure(error, 'download');
    }
    return this.getState();
  }

  async #performInstall(): Promise<void> {
    const { backend, mayQuit, beforeInstall } = this.#options;
    if (this.#state.phase !== 'ready' || !backend) {
      throw new Failure(updateFailures.notReadyToInstall);
    }
    // Asked before the user is, so a refusal here comes before any window has been told to save
    // drafts. A relaunch replaces nothing and skips it.
    if (this.#update?.path) await backend.requireReplaceable();
    // Before the file's last check, since the user may take long over it; and saving a draft needs the engine.
    if (!(await mayQuit())) throw new Failure(updateFailures.restartCalledOff);
    const path = await this.#verifiedAgain();
    try {
      await beforeInstall();
      // The await keeps a rejection inside this try, so that the catch can start the app again.
      // Without a path the code goes on to the plain relaunch below.
      if (path) return await backend.quitAndInstall(path);
    } catch (error) {
      this.#options.log.error(`Tarrowind update could not be installed: ${errorMessage(error)}`);
      // Engine and tray are gone, so the version that we have must start again.
      backend.relaunch();
      throw error;
    }
    backend.relaunch();
  }

  /** The downloaded file; none when the newer version is on disk already. */
  async #verifiedAgain(): Promise<string | undefined> {
    if (!this.#update?.path) return undefined;
    const { path, artifact } = this.#update;
    try {
      const { verifyOrDiscard } = await import('./stable/verify-download.ts');
      return await verifyOrDiscard(path, artifact, 'Downloaded update changed before installation');
    } catch (error) {
      // This happens before beforeInstall, so the app keeps running. The phase leaves 'ready' and
      // the release is forgotten, which means a new check has to find it again.
      this.#reportFailure(error, 'download');
      throw error;
    }
  }

  #reportFailure(error: unknown, step: 'check' | 'download'): void {
    const { notDownloaded, notChecked, betaNotChecked } = updateFailures;
    const notDone = this.#state.channel === 'beta-test' ? betaNotChecked : notChecked;
    const { phase, code, detail } = classifyUpdateFailure(error, step === 'download' ? notDownloaded : notDone);
    // A channel with no release yet has still answered, so it is logged as information and gets a
    // checkedAt time, unlike a real failure.
    const isUnpublished = phase === 'unpublished';
    this.#options.log[isUnpublished ? 'info' : 'error'](`Tarrowind update ${code}: ${errorMessage(error)}`);
    this.#forgetRelease();
    const { availableVersion, progress, ...kept } = this.#state;
    const checked = isUnpublished && { checkedAt: new Date().toISOString() };
    // False spreads to nothing, so the flag is present only after a failed download or a failed
    // last verification.
    const downloadFailed = step === 'download' && ({ downloadFailed: true } as const);
    this.#publish({ ...kept, ...checked, ...downloadFailed, phase, errorCode: code, detail });
  }

  #forgetRelease(): void {
    this.#update = undefined;
    this.#betaCandidate = undefined;
  }

  #publish(state: AppUpdateState): void {
    // Stored first, because #tell reads the state through getState().
    this.#state = state;
    for (const listener of this.#listeners) this.#tell(listener);
  }

  #tell(listener: Listener): void {
    // An error is logged here, so one failing listener neither stops the others nor breaks the
    // step that published.
    try {
      listener(this.getState());
    } catch (error) {
      this.#options.log.error(`Tarrowind update state listener failed: ${errorMessage(error)}`);
    }
  }

  /** A version is announced once when it is available, and once when it is ready. */
  #notifyOnce(): void {
    const { phase, availableVersion } = this.#state;
    const key = `${phase} ${availableVersion}`;
    if ((phase !== 'available' && phase !== 'ready') || this.#noticed.has(key)) return;
    // Recorded before the notice is shown, so a notice that fails is not tried again for that
    // phase and version.
    this.#noticed.add(key);
    try {
      this.#options.notify(this.getState());
    } catch (error) {
      this.#options.log.error(`Tarrowind update notification failed: ${errorMessage(error)}`);
    }
  }
}
