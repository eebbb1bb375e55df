/** A plugin's hooks and server run on Node: no plan installs one where it could not start. */
import type { IntegrationAction, IntegrationHostId } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { pluginFailures } from '@tarrowind/shared/failures/plugins.ts';
import { minimumNodeMajor } from '../hosts/host-table.ts';
import type { IntegrationSession } from '../hosts/integration-session.ts';
import { bareNodeCommand, nodeRuntimeCandidates, resolveNodeRuntime } from '../hosts/node-runtime.ts';
import { isMarketplaceHost } from '../releases/release-folders.ts';
import { issueBlockedPlan } from './blocked-plan.ts';
import type { IssuedPlan } from './prepared-plan.ts';

/**
 * Undefined means that nothing is missing. A session with an included runtime is judged by that
 * runtime's status alone; the machine's own Node is looked for only without one.
 */
export async function findMissingPrerequisite(
  session: IntegrationSession,
  hostId: IntegrationHostId,
): Promise<Failure | undefined> {
  if (session.includedRuntime) {
    const status = await session.includedRuntime.status();
    if (status.state === 'ready') return undefined;
    const needsRepair = status.state === 'repair-required';
    // A runtime in need of repair gets the fixed sentence. Any other state that is not ready is
    // told in the status's own words.
    return new Failure(needsRepair ? pluginFailures.runtimeRepair : status.message, status.message);
  }
  const major = minimumNodeMajor[hostId];
  if (await resolveNodeRuntime(session, major, nodesThatCount(session, hostId))) return undefined;
  const { displayName } = session.hosts[hostId];
  // Editors on Linux get a text of their own because only the bare command counts for them there,
  // so a Node found elsewhere would not help.
  const reason =
    isEditor(hostId) && session.platform === 'linux'
      ? `Vextal for ${displayName} requires the bare node command at Node.js ${major} or newer on the PATH inherited by Linux desktop applications. Shell-only Volta/NVM paths are not sufficient for this plugin's MCP server and hooks. Add Node.js ${major}+ to the desktop session PATH, sign out and back in if needed, restart Tarrowind, and try again.`
      : `Vextal for ${displayName} requires Node.js ${major} or newer. Its hooks and MCP server need Node.js on the PATH visible to desktop applications. Install Node.js ${major}+, return here and recheck. Restart Tarrowind and the agent if it is still unavailable.`;
  return new Failure(pluginFailures.nodeRequired, reason);
}

/** The blocked plan to give in place of the one asked for, if the prerequisite is not met. */
export async function refuseWithoutPrerequisite(
  session: IntegrationSession,
  hostId: IntegrationHostId,
  action: IntegrationAction,
): Promise<IssuedPlan | undefined> {
  const refusal = await findMissingPrerequisite(session, hostId);
  // The code is chosen even when nothing is refused, and then goes unused. 'NODE_REQUIRED' also
  // makes the blocked plan carry the minimum version and the download page.
  const code = session.includedRuntime ? 'RUNTIME_REPAIR_REQUIRED' : 'NODE_REQUIRED';
  return refusal && issueBlockedPlan(hostId, action, refusal, code);
}

const isEditor = (hostId: IntegrationHostId) => !isMarketplaceHost(hostId);

function nodesThatCount(session: IntegrationSession, hostId: IntegrationHostId): string[] {
  const program = session.programs.get(hostId);
  // A program started through a command prefix, with no `env` of its own, is judged by its own
  // executable and nothing else.
  if (program?.commandPrefix.length && !program.env) return [program.executable];
  // Marketplace agents on every platform, and editors on Linux, have to find Node by its bare
  // name. Editors elsewhere may use any of the candidates, so Cursor on macOS gets the longer
  // list.
  if (!isEditor(hostId) || session.platform === 'linux') return [bareNodeCommand(session.platform)];
  return nodeRuntimeCandidates(session);
}
