import { dirname } from 'node:path';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { inventoryText } from '../../inventory/lenient-json.ts';
import { type MarketplaceState, readMarketplaceState } from '../../inventory/marketplace-state.ts';
import { isReleaseOfAnyHome, type MarketplaceHostId, nativeMarketplaceRoot } from '../../releases/release-folders.ts';
import { type CommandResult, succeeded } from '../../runtime/command-runner.ts';

/** Asks the agent whose marketplace stands under our name, and leaves the answer in the session. */
export async function refreshNativeMarketplace(
  session: IntegrationSession,
  hostId: MarketplaceHostId,
): Promise<{ marketplace: MarketplaceState; failure: CommandResult | undefined }> {
  const host = session.hosts[hostId];
  const listed = await session.askForList(hostId, host.marketplaceArgs ?? []);
  const marketplace: MarketplaceState = succeeded(listed)
    ? await readMarketplaceState(host, inventoryText(listed), session.home)
    : { state: 'unknown', source: null };
  session.marketplaceStates.set(hostId, marketplace);
  return { marketplace, failure: succeeded(listed) ? undefined : listed };
}

/** Whether a marketplace is registered that is no release folder of ours, as those of a Git repository are. */
export async function isRegisteredElsewhere(home: string, hostId: MarketplaceHostId, { source }: MarketplaceState) {
  return source !== null && dirname(source) !== (await nativeMarketplaceRoot(home, hostId));
}

/**
 * The release folder of ours that the agent has registered, if it is gone, or lay in the home of another computer from
 * which the agent's settings came. Claude Code then lists the plugin as ever but cannot load it. Codex lists nothing at
 * all, and its complaint names each marketplace that it can't load.
 */
export async function lostRelease(
  hostId: MarketplaceHostId,
  { source }: MarketplaceState,
  complaint = '',
): Promise<string | undefined> {
  const [unloaded, another] = complaint.matchAll(/^- `([^`\n]*)` at (.*?): /gm);
  // An install mends ours, but Codex can't confirm it before the other is settled.
  const path = source ?? (unloaded?.[1] === 'vextal' && !another ? unloaded[2] : undefined);
  if (!path || !isReleaseOfAnyHome(path, hostId)) return undefined;
  const isGone = await linkStatus(path).then(
    (status) => !status,
    () => false,
  );
  return isGone ? path : undefined;
}
