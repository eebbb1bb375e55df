/*
 * Picks one of two ways to handle the Antigravity plugin, by whether a command line or only the
 * application is found. `inspect` makes the choice and keeps it in `#installMode`; `prepare` reads
 * it later to build a plan. An inspection therefore has to come first: a driver that has not
 * inspected yet hands on `undefined`, just like one that found nothing.
 */
import type { IntegrationAction, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { findAgent, findAntigravityApplication } from '../../hosts/find-agent.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { refuseRepair } from '../../plans/blocked-plan.ts';
import type { HostDriver } from '../../plans/host-driver.ts';
import type { IssuedPlan } from '../../plans/prepared-plan.ts';
import type { ReleaseSource } from '../../releases/release-source.ts';
import { inspectAntigravityIde, inspectUndetectedAntigravity, inspectWithAgy } from './inspect.ts';
import type { InstallMode } from './plugin-roots.ts';

/** Antigravity takes the plugin through `agy` where there is one, and else in a folder that the app fills. */
export class AntigravityDriver implements HostDriver {
  readonly #session: IntegrationSession;
  readonly #releases: ReleaseSource;
  /** How the last inspection found the agent, if it did. */
  #installMode: InstallMode | undefined;

  constructor(session: IntegrationSession, releases: ReleaseSource) {
    this.#session = session;
    this.#releases = releases;
  }

  async inspect(): Promise<IntegrationInspection> {
    const session = this.#session;
    const found = await findAgent(session, 'antigravity');
    if (found.commandLine) {
      // Set before the inspection runs, so the mode stands even when that inspection reports a
      // failure.
      this.#installMode = 'agy';
      return inspectWithAgy(session, found, found.commandLine);
    }
    const application = await findAntigravityApplication(session, found);
    // Without an application this also clears the mode that an earlier inspection left.
    this.#installMode = application && 'managed-ide';
    return application
      ? inspectAntigravityIde(session.home, found, application)
      : inspectUndetectedAntigravity(session.home, found);
  }

  async prepare(action: IntegrationAction, maintenance: boolean): Promise<IssuedPlan> {
    if (action === 'repair') return refuseRepair('antigravity');
    // A removal is told only whether the agent was found, while an install gets the mode itself.
    if (action === 'uninstall') {
      const { prepareAntigravityUninstallPlan } = await import('./plans/removal-plan.ts');
      return prepareAntigravityUninstallPlan(this.#session, this.#installMode !== undefined);
    }
    const { prepareAntigravityInstallPlan } = await import('./plans/install-plan.ts');
    return prepareAntigravityInstallPlan(this.#session, this.#releases, { action, maintenance }, this.#installMode);
  }
}
