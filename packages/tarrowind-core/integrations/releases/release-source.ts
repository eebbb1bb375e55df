import type { PreparedNativeArtifact } from './prepare-artifact.ts';
import type { NativeHostId } from './release-folders.ts';

/** The releases that are published for this computer. What downloads and checks them is loaded at the first request. */
export class ReleaseSource {
  readonly #base: string | undefined;
  readonly #runtimePlatform: NodeJS.Platform | undefined;

  /** Without a `base`, the releases for the included runtime on `runtimePlatform`; without that, those for any Node. */
  constructor(base: string | undefined, runtimePlatform: NodeJS.Platform | undefined) {
    this.#base = base;
    this.#runtimePlatform = runtimePlatform;
  }

  async nativeVersion(hostId: NativeHostId): Promise<string> {
    const { readPublishedNativeVersion } = await import('./catalog-download.ts');
    return readPublishedNativeVersion(hostId, { catalogUrl: (await this.#catalogs()).native });
  }

  async integrationCatalog() {
    const { fetchIntegrationCatalog } = await import('./catalog-download.ts');
    return fetchIntegrationCatalog((await this.#catalogs()).integration);
  }

  async nativeArtifact(hostId: NativeHostId): Promise<PreparedNativeArtifact> {
    const { prepareNativeArtifact } = await import('./prepare-artifact.ts');
    return prepareNativeArtifact(hostId, { catalogUrl: (await this.#catalogs()).native });
  }

  async #catalogs() {
    const { catalogAddresses, managedCatalogBase } = await import('./catalog-download.ts');
    return catalogAddresses(this.#base ?? (this.#runtimePlatform && managedCatalogBase(this.#runtimePlatform)));
  }
}
