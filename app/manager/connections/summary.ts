/*
 * Derives two things from the same list of inspected agents, without changing it: a status line
 * with a tone, and the hosts for a batch update.
 */
import type { IntegrationHostId, IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { formatCount } from '../../windows/copy/format-count.ts';
import { type Line, line } from './card/agent-status.ts';

export function summaryLine(agents: readonly IntegrationInspection[]): Line {
  const detected = agents.filter((agent) => agent.detected);
  const installed = detected.filter((agent) => agent.vextalInstalled).length;
  const desktopOnly = agents.filter((agent) => !agent.detected && agent.applicationPath).length;
  const note = desktopOnly
    ? ` · ${formatCount(desktopOnly, 'desktop app')} found without a command-line connection`
    : '';
  // With no agent detected, 0 equals 0, so the first test is what keeps an empty list from showing
  // as ok.
  const tone = installed > 0 && installed === detected.length ? 'ok' : 'warn';
  return line(`${installed} of ${detected.length} detected agents have Vextal installed${note}`, tone);
}

/** The agents that "Update all" takes. A migration is always reviewed by itself. */
export function batchUpdateHosts(agents: readonly IntegrationInspection[]): IntegrationHostId[] {
  // An agent whose inspection failed is left out even when it is marked as having an update.
  return agents.filter((agent) => agent.updateAvailable && !agent.inspectionError).map(({ hostId }) => hostId);
}
