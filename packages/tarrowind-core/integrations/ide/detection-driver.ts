/*
 * Answers an inspection from what is found on the machine, and a request for a change with a
 * refusal or a blocked plan. Both paths start from the session and the host id that the
 * constructor stores. Neither needs the other, so `prepare` may be called without an `inspect`
 * before it.
 */
import type { IntegrationAction, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { findAgent, findAntigravityApplication } from '../hosts/find-agent.ts';
import type { HostSession } from '../hosts/host-session.ts';
import { applicationInspection, commandLineInspection, undetectedInspection } from '../hosts/inspection.ts';
import { issueBlockedPlan, refuseRepair } from '../plans/blocked-plan.ts';
import type { HostDriver } from '../plans/host-driver.ts';
import type { IssuedPlan } from '../plans/prepared-plan.ts';

/** Cursor and Antigravity: finds the agent and its version, but neither reads nor changes its plugin. */
export class DetectionDriver implements HostDriver {
  readonly #session: HostSession;
  readonly #hostId: 'cursor' | 'antigravity';

  constructor(session: HostSession, hostId: 'cursor' | 'antigravity') {
    this.#session = session;
    this.#hostId = hostId;
  }

  async inspect(): Promise<IntegrationInspection> {
    const found = await findAgent(this.#session, this.#hostId);
    if (found.commandLine) return commandLineInspection(found, found.commandLine);
    // Only Antigravity is also looked for as an application, and only after no command line was
    // found. For Cursor this is false at once, which leads to the undetected answer below.
    const application = this.#hostId === 'antigravity' && (await findAntigravityApplication(this.#session, found));
    if (application) return applicationInspection(found, application);
    return undetectedInspection(found, {
      installed: null,
      detail: `${found.host.displayName} executable was not found`,
    });
  }

  async prepare(action: IntegrationAction): Promise<IssuedPlan> {
    const { hostId, displayName } = this.#session.hosts[this.#hostId];
    // Of the two hosts only Antigravity has its repair refused here; for Cursor a repair gets the
    // same blocked plan as other actions.
    if (action === 'repair' && hostId !== 'cursor') return refuseRepair(hostId);
    return issueBlockedPlan(hostId, action, `This version of Tarrowind cannot manage Vextal for ${displayName}.`, null);
  }
}
