/*
 * Compares what the agent reports about its plugin with the prepared release, and throws a Failure
 * when they differ. The release folder is verified first, then the agent's inventory is read, with
 * one update attempt for Claude Code if the version is off. The session's marketplace state and
 * the active release are touched only after these checks pass, so a refusal leaves both as they
 * were.
 */
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { commandFailureText, failureOf } from '../../failures.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { inventoryText, parseJsonLenient } from '../../inventory/lenient-json.ts';
import { findProductPluginRecords } from '../../inventory/plugin-records.ts';
import { type PluginInventoryState, parsePluginInventoryRecord } from '../../inventory/plugin-state.ts';
import { activateNativeRelease, verifyNativeMarketplace } from '../../releases/native-marketplace.ts';
import type { MarketplaceHostId } from '../../releases/release-folders.ts';
import { succeeded } from '../../runtime/command-runner.ts';
import { NATIVE_COMMANDS } from '../plugin-commands.ts';
import type { PreparedNativeMarketplace } from './prepared-release.ts';

/** Passes only if the agent itself lists exactly this release; only then is the user's `vextal` command led to it. */
export async function confirmNativeRelease(
  session: IntegrationSession,
  { artifact, directory }: PreparedNativeMarketplace,
): Promise<void> {
  const { host: hostId, version } = artifact;
  await verifyNativeMarketplace(directory, artifact);
  let plugin = await listedPlugin(session, hostId);
  if (hostId === 'claude-code' && plugin.version !== version) {
    // Claude Code's install reports success for a plugin that it has in another version, and keeps that one.
    const updated = await session.runHostExecutable(
      hostId,
      NATIVE_COMMANDS[hostId].update.args,
      session.applyTimeoutMs,
    );
    if (!succeeded(updated)) throw failureOf(hostId, updated, commandFailureText(updated));
    plugin = await listedPlugin(session, hostId);
  }
  // Only an explicit false counts as turned off; an enabled value the agent does not report
  // passes. A disabled plugin gets its own sentence even if the version is wrong too.
  if (!plugin.installed || plugin.version !== version || plugin.enabled === false) {
    const reason = 'The agent has not confirmed this release is installed and enabled. Recheck to resume.';
    const { turnedOff, unconfirmed } = agentFailures[hostId];
    throw new Failure(plugin.enabled === false ? turnedOff : unconfirmed, reason);
  }
  session.marketplaceStates.set(hostId, { state: 'canonical', source: directory });
  await activateNativeRelease(session.home, artifact);
}

/**
 * Reads the inventory afresh and insists on exactly one record of the plugin. With none or two of
 * them it throws instead of choosing, so the state parsed below belongs to one known installation.
 */
async function listedPlugin(session: IntegrationSession, hostId: MarketplaceHostId): Promise<PluginInventoryState> {
  const listed = await session.runHostExecutable(hostId, session.hosts[hostId].inventoryArgs);
  const text = inventoryText(listed);
  if (!succeeded(listed) || findProductPluginRecords(hostId, parseJsonLenient(text)).length !== 1) {
    const reason = 'The agent has not confirmed this release is installed. Recheck to resume.';
    throw new Failure(agentFailures[hostId].unconfirmed, reason);
  }
  return parsePluginInventoryRecord(text);
}
