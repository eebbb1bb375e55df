import { sentenceOfSilence } from '../../engine/api/errors.ts';
import { telling } from '../failures.ts';
import type { IdeHostId } from './artifact-allowlist.ts';
import type { PreparedArtifact, PreparedNativeArtifact } from './prepare-artifact.ts';
import type { MarketplaceHostId } from './release-folders.ts';

export type IdeArtifactPreparer = (hostId: IdeHostId) => Promise<PreparedArtifact>;

/** For `catch`: a request that gets no answer, or only a part of one, fails as a `TypeError` with a cause. */
function explainNoAnswer(error: unknown): never {
  if (error instanceof TypeError && error.cause) telling(sentenceOfSilence(error))(error);
  throw error;
}

/** The releases that are published for this computer. What downloads and checks them is loaded at the first request. */
export class ReleaseSource {
  readonly #base: string | undefined;
  readonly #runtimePlatform: NodeJS.Platform | undefined;
  /** The plugin for Cursor or Antigravity: verified, fit for this computer, and the caller's to clean up. */
  readonly ideArtifact: IdeArtifactPreparer;

  /** Without a `base`, the releases for the included runtime on `runtimePlatform`; without that, those for any Node. */
  constructor(
    base: string | undefined,
    runtimePlatform: NodeJS.Platform | undefined,
    ideArtifact?: IdeArtifactPreparer,
  ) {
    this.#base = base;
    this.#runtimePlatform = runtimePlatform;
    this.ideArtifact = ideArtifact ?? ((hostId) => this.#downloadIdeArtifact(hostId));
  }

  async marketplaceVersion(hostId: MarketplaceHostId): Promise<string> {
    const { readPublishedNativeVersion } = await import('./catalog-download.ts');
    return readPublishedNativeVersion(hostId, { catalogUrl: (await this.#catalogs()).native });
  }

  async integrationCatalog() {
    const { fetchIntegrationCatalog } = await import('./catalog-download.ts');
    return fetchIntegrationCatalog((await this.#catalogs()).integration).catch(explainNoAnswer);
  }

  async marketplaceArtifact(hostId: MarketplaceHostId): Promise<PreparedNativeArtifact> {
    const { prepareNativeArtifact } = await import('./prepare-artifact.ts');
    return prepareNativeArtifact(hostId, { catalogUrl: (await this.#catalogs()).native }).catch(explainNoAnswer);
  }

  async #downloadIdeArtifact(hostId: IdeHostId): Promise<PreparedArtifact> {
    const artifacts = await import('./prepare-artifact.ts');
    const { prepareCursorArtifact: cursor, prepareAntigravityArtifact: antigravity } = artifacts;
    const prepare = { cursor, antigravity }[hostId];
    const artifact = await prepare({ catalogUrl: (await this.#catalogs()).integration }).catch(explainNoAnswer);
    try {
      if (this.#runtimePlatform) await artifacts.requireManagedArtifact(artifact, this.#runtimePlatform);
      return artifact;
    } catch (error) {
      await artifact.cleanup().catch(() => {});
      throw error;
    }
  }

  async #catalogs() {
    const { catalogAddresses, managedCatalogBase } = await import('./catalog-download.ts');
    return catalogAddresses(this.#base ?? (this.#runtimePlatform && managedCatalogBase(this.#runtimePlatform)));
  }
}
