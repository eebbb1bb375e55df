/*
 * Answers for one agent, fixed at construction, by handing the work to the marketplace modules. An
 * inspection goes straight to `inspectMarketplaceHost`; a plan goes by its action, to the refusal
 * of a repair, to the uninstall plan, or to the release plan for what is left. Both kinds of work
 * share the one session, so what an inspection stores in it is at hand for a plan.
 */
import type { IntegrationAction, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { IntegrationSession } from '../hosts/integration-session.ts';
import { refuseRepair } from '../plans/blocked-plan.ts';
import type { HostDriver } from '../plans/host-driver.ts';
import type { IssuedPlan } from '../plans/prepared-plan.ts';
import type { MarketplaceHostId } from '../releases/release-folders.ts';
import type { ReleaseSource } from '../releases/release-source.ts';
import { inspectMarketplaceHost } from './inspect/inspect-host.ts';

/** Claude Code and Codex, which have a plugin manager of their own. The app inspects all day and seldom plans. */
export class MarketplaceDriver implements HostDriver {
  readonly #session: IntegrationSession;
  readonly #releases: ReleaseSource;
  readonly #hostId: MarketplaceHostId;

  constructor(session: IntegrationSession, releases: ReleaseSource, hostId: MarketplaceHostId) {
    this.#session = session;
    this.#releases = releases;
    this.#hostId = hostId;
  }

  inspect(): Promise<IntegrationInspection> {
    return inspectMarketplaceHost(this.#session, this.#hostId);
  }

  async prepare(action: IntegrationAction, maintenance: boolean): Promise<IssuedPlan> {
    const hostId = this.#hostId;
    if (action === 'repair') return refuseRepair(hostId);
    if (action === 'uninstall') {
      const { prepareNativeUninstallPlan } = await import('./uninstall.ts');
      return prepareNativeUninstallPlan(this.#session, hostId);
    }
    // What is left, such as install and update, arrives here. This is the one branch that needs
    // the release source and heeds `maintenance`.
    const { prepareNativeMarketplacePlan } = await import('./release/release-plan.ts');
    return prepareNativeMarketplacePlan(this.#session, this.#releases, { hostId, action, maintenance });
  }
}
