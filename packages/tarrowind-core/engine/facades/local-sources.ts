/*
 * Gives the Projects screen the source coordinator for its calls about local sources, and wraps
 * linking so that the workspace registry also hears of the newly linked folders.
 */
import type { LocalSourceLinkRequest, LocalSourceLinkResult } from '@tarrowind/shared/app-records/local-sources.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import type { EngineServices } from '../modules.ts';
import type { SourceCoordinator } from '../services/sources.ts';

/** The local sources, for the Projects screen. Only linking concerns another service too. */
export class LocalSourcesFacade {
  readonly #log: Logger;
  readonly #services: Pick<EngineServices, 'sources' | 'workspaces'>;

  constructor(log: Logger, services: Pick<EngineServices, 'sources' | 'workspaces'>) {
    this.#log = log;
    this.#services = services;
  }

  /**
   * The type leaves out `confirmLink`, so that callers link through `linkLocalSources` and the
   * registry is told.
   */
  get coordinator(): Omit<SourceCoordinator, 'start' | 'stop' | 'confirmLink'> {
    return this.#services.sources.coordinator;
  }

  async linkLocalSources(request: LocalSourceLinkRequest): Promise<LocalSourceLinkResult> {
    const linked = await this.#services.sources.coordinator.confirmLink(request);
    // The link is already confirmed here. A folder whose report fails is logged and passed over,
    // and the caller still gets the result.
    for (const { root } of linked.sources) {
      await this.#services.workspaces.registry.reportSession(root, 'tarrowind').catch((error) => {
        this.#log.debug(`local source registry refresh failed: ${errorMessage(error)}`);
      });
    }
    return linked;
  }
}
