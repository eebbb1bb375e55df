/** Lends image operations the connections, keys and store of a folder. They are loaded with their first request. */
import type { ImageContext, ImageOperations } from '../../images/image-operations.ts';
import type { Ground } from '../access/ground.ts';
import { ownerOf } from '../run/run.ts';
import type { Endpoints } from './endpoints.ts';
import type { ProviderKeys } from './provider-keys.ts';

/**
 * Keeps at most one ImageOperations and gives it callbacks instead of fixed values, so ownership,
 * endpoint and key are looked up when an operation asks for them.
 */
export class ImageHost {
  readonly #ground: Ground;
  readonly #endpoints: Endpoints;
  readonly #keys: ProviderKeys;
  readonly #assertProcessOwnership: () => unknown;
  #operations: ImageOperations | undefined;

  constructor(ground: Ground, endpoints: Endpoints, keys: ProviderKeys, assertProcessOwnership: () => unknown) {
    this.#ground = ground;
    this.#endpoints = endpoints;
    this.#keys = keys;
    this.#assertProcessOwnership = assertProcessOwnership;
  }

  async imageOperations(): Promise<ImageOperations> {
    const { ImageOperations } = await import('../../images/image-operations.ts');
    // There is no await between the test and the assignment, so two first requests at once still
    // share one instance.
    this.#operations ??= new ImageOperations({
      assertOwnership: () => this.#assertOwnership(),
      context: (cwd) => this.#context(cwd),
    });
    return this.#operations;
  }

  /**
   * Before the first request there is nothing to abort, and the call does nothing.
   */
  abortActive(): void {
    this.#operations?.abortActive();
  }

  async stop(): Promise<void> {
    await this.#operations?.stop();
  }

  #assertOwnership(): unknown {
    // A stopped queue refuses first, without asking about the process.
    if (this.#ground.queue.stopped) throw new Error('Image host is unavailable');
    return this.#assertProcessOwnership();
  }

  async #context(path: string): Promise<ImageContext> {
    // The check is taken off the folder and later called on its own, so it must not depend on its
    // this.
    const { cwd, identity, store, check } = await this.#ground.folders.open(path);
    return {
      ...ownerOf(identity),
      cwd,
      store,
      api: identity.api,
      endpoint: async (id) => (await this.#endpoints.endpoint(identity, id)).endpoint,
      key: (endpoint) => this.#keys.read(identity, endpoint),
      // The policy judges the identity that check returns now, not the one from when the folder
      // was opened.
      assertCurrent: async (allowWrites) => this.#ground.policy.assertCapturePolicy(await check(), allowWrites),
    };
  }
}
