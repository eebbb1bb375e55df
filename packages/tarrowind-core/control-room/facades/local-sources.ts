/*
 * Connects and disconnects local sources through the coordinator, then tells the links facade
 * which folders are affected. The order matters: if the coordinator fails, nothing is announced.
 */
import type { LocalSourceLinkRequest, LocalSourceLinkResult } from '@tarrowind/shared/app-records/local-sources.ts';
import type { LocalSourceCoordinator } from '../../sources/coordinator.ts';
import type { LinksFacade } from './projects/links.ts';

/** The local sources, for the Projects screen. To connect one is to link its folder, and to disconnect it to unlink it. */
export class LocalSourcesFacade {
  readonly #coordinator: LocalSourceCoordinator;
  readonly #links: LinksFacade;

  constructor(coordinator: LocalSourceCoordinator, links: LinksFacade) {
    this.#coordinator = coordinator;
    this.#links = links;
  }

  /**
   * Leaves out linking and disconnecting, which must go through the methods below to be announced,
   * and starting and stopping. The limit exists in the types alone; the object is the same.
   */
  get coordinator(): Omit<LocalSourceCoordinator, 'start' | 'stop' | 'confirmLink' | 'disconnect'> {
    return this.#coordinator;
  }

  async linkLocalSources(request: LocalSourceLinkRequest): Promise<LocalSourceLinkResult> {
    const linked = await this.#coordinator.confirmLink(request);
    await this.#links.bindingsChanged(linked.sources.map(({ root }) => root));
    return linked;
  }

  async disconnectLocalSource(sourceId: string): Promise<void> {
    // Looked up first, as the list may no longer have the root afterwards. An unknown id still
    // reaches the coordinator but announces no folder.
    const source = this.#coordinator.list().find((candidate) => candidate.sourceId === sourceId);
    await this.#coordinator.disconnect(sourceId);
    if (source) await this.#links.bindingsChanged([source.root]);
  }
}
