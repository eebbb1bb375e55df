import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { AutoUpdateResult } from '@tarrowind/shared/app-records/plugin-auto-updates.ts';
import { waitAtMost } from '@tarrowind/shared/async/wait-at-most.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures, pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { isComparableVersion, versionAtLeast } from '../../engine/release/plugin-versions.ts';
import { because } from '../failures.ts';
import { isMarketplaceHost } from '../releases/release-folders.ts';
import { notDetected, reasonToLeaveAlone } from './hands-off.ts';
import { cursorInstalledTreeFingerprint } from './installed-cursor-tree.ts';
import type { AutoUpdateSettings, Outcome } from './settings.ts';
import { failed, needsProofOfFiles, type Updater, updateInstalledHost, upToDate } from './update-attempt.ts';

const RETRY_DELAY_MS = 3000;
const HOPELESS = /wrong host or action|mismatched update result|is stopping|interrupted before completion/i;

/** One round of checks. All its hosts share one inspection and one reading of the catalog, or their failure. */
export class CheckRun {
  readonly #manager: Updater;
  readonly #settings: AutoUpdateSettings;
  readonly #stopping: AbortSignal;
  #inspection: ReturnType<Updater['inspectAll']> | undefined;
  #catalog: ReturnType<Updater['publishedIntegrationCatalog']> | undefined;

  constructor(manager: Updater, settings: AutoUpdateSettings, stopping: AbortSignal) {
    this.#manager = manager;
    this.#settings = settings;
    this.#stopping = stopping;
  }

  /** Updates the host's plugin if that is due and safe, and records what came of it. */
  async check(hostId: IntegrationHostId): Promise<AutoUpdateResult> {
    const record = (outcome: Outcome) => this.#settings.recordResult(hostId, outcome);
    let agent: IntegrationInspection | undefined;
    try {
      this.#inspection ??= this.#manager.inspectAll();
      agent = (await this.#inspection).find((found) => found.hostId === hostId);
    } catch (error) {
      const failure = because('Integration inspection failed', error);
      return record({ ...failed(failure), kind: 'skipped-inspection-unavailable' });
    }
    if (!agent) return record(notDetected(hostId));
    const reason = reasonToLeaveAlone(agent);
    if (reason) return record(reason);
    if (agent.cursorDuplicateRecoveryAvailable) return updateInstalledHost(this.#manager, this.#settings, agent);
    const verdict = (await this.#currentPublishedResult(agent)) ?? (await this.#byCatalog(agent));
    return verdict ? record(verdict) : this.#updateWithRetry(agent);
  }

  async #updateWithRetry(agent: IntegrationInspection): Promise<AutoUpdateResult> {
    const first = await updateInstalledHost(this.#manager, this.#settings, agent);
    if (first.kind !== 'failed' || HOPELESS.test(first.detail ?? '') || !(await this.#pause())) return first;
    const verdict = await this.#currentPublishedResult(agent);
    return verdict
      ? this.#settings.recordResult(agent.hostId, verdict)
      : updateInstalledHost(this.#manager, this.#settings, agent);
  }

  /** Tells whether to go on. A stop does not wait for the pause to end. */
  async #pause(): Promise<boolean> {
    if (this.#stopping.aborted) return false;
    const stopped = Promise.withResolvers();
    this.#stopping.addEventListener('abort', stopped.resolve);
    await waitAtMost(RETRY_DELAY_MS, stopped.promise);
    this.#stopping.removeEventListener('abort', stopped.resolve);
    return !this.#stopping.aborted;
  }

  /** For Claude Code and Codex. When the version cannot be read, the plan decides. */
  async #currentPublishedResult({
    hostId,
    vextalVersion: installed,
  }: IntegrationInspection): Promise<Outcome | undefined> {
    if (!isMarketplaceHost(hostId) || !installed) return undefined;
    const published = await this.#manager.publishedNativeVersion(hostId).catch(() => undefined);
    if (!published || !versionAtLeast(installed, published)) return undefined;
    return upToDate(`Vextal ${installed} is already current (published ${published})`);
  }

  /** For Cursor and Antigravity. */
  async #byCatalog(agent: IntegrationInspection): Promise<Outcome | undefined> {
    const { hostId, vextalVersion: installed } = agent;
    if (isMarketplaceHost(hostId)) return undefined;
    if (!isComparableVersion(installed)) {
      const detail =
        'The installed Vextal version could not be verified; auto-update will not replace an unknown build';
      return { kind: 'skipped-inspection-unavailable', detail, sentence: agentFailures[hostId].otherCopy };
    }
    try {
      this.#catalog ??= this.#manager.publishedIntegrationCatalog();
      const artifact = (await this.#catalog).artifacts.find(({ host }) => host === hostId);
      if (!artifact) {
        throw new Failure(pluginFailures.releaseMissing, `signed integration catalog has no ${hostId} artifact`);
      }
      if (agent.cursorBackendOverlayStale || !versionAtLeast(installed, artifact.version)) return undefined;
      if (!needsProofOfFiles(hostId, installed, artifact.version)) {
        return upToDate(`Vextal ${installed} is already current (catalog ${artifact.version})`);
      }
      if (!(await this.#cachedCursorVerificationStillMatches(artifact))) return undefined;
      return upToDate(
        `Vextal ${installed} is already current and its installed tree still matches the verified signed artifact`,
      );
    } catch (error) {
      return failed(because('Could not check signed integration catalog', error));
    }
  }

  async #cachedCursorVerificationStillMatches({
    version,
    sha256,
  }: {
    version: string;
    sha256: string;
  }): Promise<boolean> {
    const verified = this.#settings.of('cursor').verifiedArtifact;
    if (verified?.version !== version || verified.artifactSha256 !== sha256) return false;
    return (await cursorInstalledTreeFingerprint()) === verified.treeFingerprint;
  }
}
