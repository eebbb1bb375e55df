import type { IntegrationAction, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import type { HostDriver } from '../../plans/host-driver.ts';
import type { IssuedPlan } from '../../plans/prepared-plan.ts';
import type { ReleaseSource } from '../../releases/release-source.ts';
import { inspectCursorHost } from './inspect.ts';
import type { CursorOwnership } from './ownership-fields.ts';

/** Cursor, into whose folders the app writes the plugin itself. The app inspects all day and seldom plans. */
export class CursorDriver implements HostDriver {
  readonly #session: IntegrationSession;
  readonly #releases: ReleaseSource;
  /** What the user was last shown, which decides the kind of plan that they get. */
  #ownership: CursorOwnership | undefined;

  constructor(session: IntegrationSession, releases: ReleaseSource) {
    this.#session = session;
    this.#releases = releases;
  }

  async inspect(): Promise<IntegrationInspection> {
    const { inspection, ownership } = await inspectCursorHost(this.#session);
    this.#ownership = ownership;
    return inspection;
  }

  async prepare(action: IntegrationAction, maintenance: boolean): Promise<IssuedPlan> {
    const { prepareCursorPlan } = await import('./plans/choose-plan.ts');
    return prepareCursorPlan(this.#session, this.#releases, { action, maintenance }, this.#ownership);
  }
}
