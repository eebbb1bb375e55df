/*
 * Builds the inspection of Claude Code or Codex from what the agent's program says. For Codex,
 * interrupted work is settled first, because it could change what is read afterwards. Without a
 * command line the files in the home are judged instead; otherwise the marketplaces are asked,
 * then the plugins, then legacy Codex wiring is looked for, and the answers are merged into one
 * record. What could not be learned becomes null there, with a message beside it, so that unknown
 * is not mistaken for absent.
 */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import type { Failure } from '@tarrowind/shared/failures/failure.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import { commandFailureText, failureOf } from '../../failures.ts';
import { attentionFor } from '../../hosts/attention-path.ts';
import { findAgent } from '../../hosts/find-agent.ts';
import { commandLineInspection, undetectedInspection } from '../../hosts/inspection.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { inventoryText } from '../../inventory/lenient-json.ts';
import type { MarketplaceState } from '../../inventory/marketplace-state.ts';
import { type PluginInventoryState, parsePluginInventoryRecord } from '../../inventory/plugin-state.ts';
import type { MarketplaceHostId } from '../../releases/release-folders.ts';
import { succeeded } from '../../runtime/command-runner.ts';
import { codexFields, inspectLegacyWiring, settleCodex } from './codex-state.ts';
import { inspectUndetectedIntegration } from './leftovers.ts';
import { isRegisteredElsewhere, lostRelease, refreshNativeMarketplace } from './marketplace.ts';

/** What the agent's two lists said. */
interface Listed {
  marketplace: MarketplaceState;
  /** Absent when the list of plugins failed. */
  plugin?: PluginInventoryState;
  marketplaceFailure?: Failure | undefined;
  inventoryFailure?: Failure;
}

export async function inspectMarketplaceHost(
  session: IntegrationSession,
  hostId: MarketplaceHostId,
): Promise<IntegrationInspection> {
  const isCodex = hostId === 'codex';
  const recoveryFailure = isCodex ? await settleCodex(session) : undefined;
  const found = await findAgent(session, hostId);
  if (!found.commandLine) {
    const leftovers = await inspectUndetectedIntegration(session, found);
    // A failed recovery takes the place of whatever failure the leftovers brought.
    const known = { ...leftovers, ...(recoveryFailure && { failure: recoveryFailure }) };
    return undetectedInspection(found, known, session.home);
  }

  const { marketplace, plugin, marketplaceFailure, inventoryFailure } = await askLists(session, hostId);
  // An approved migration is resumed only when the list of plugins could be read. After a failed
  // recovery the wiring is not looked at, since it may be half changed.
  const legacy = isCodex && !recoveryFailure ? await inspectLegacyWiring(session, plugin !== undefined) : {};
  if (legacy.failure) session.log?.debug(`legacy Codex wiring: ${redactForLog(legacy.failure.message)}`);
  // With a capture in hand the wiring is known, so its failure is logged and told by `codexFields`
  // but not passed to `attentionFor`.
  const inTheWay = recoveryFailure ?? (legacy.capture ? undefined : legacy.failure);
  // Null stands for unknown: the list failed and no legacy wiring was captured.
  const installed = legacy.capture ? true : (plugin?.installed ?? null);
  const inspection: IntegrationInspection = {
    ...commandLineInspection(found, found.commandLine, [marketplaceFailure, recoveryFailure, inventoryFailure]),
    vextalInstalled: installed,
    vextalVersion: plugin?.version ?? null,
    vextalEnabled: legacy.capture && !plugin?.installed ? true : (plugin?.enabled ?? null),
    marketplaceConfigured: marketplace.state === 'unknown' ? null : marketplace.state !== 'missing',
    marketplaceSource: marketplace.source,
    ...(isCodex && codexFields(legacy)),
    ...(inTheWay && (await attentionFor(hostId, inTheWay, session.home))),
  };
  if (!plugin) delete inspection.detectionKind;
  else if (installed && (await isRegisteredElsewhere(session.home, hostId, marketplace))) {
    inspection.nativeMarketplaceMigrationAvailable = true;
  }
  return inspection;
}

async function askLists(session: IntegrationSession, hostId: MarketplaceHostId): Promise<Listed> {
  const { marketplace, failure } = await refreshNativeMarketplace(session, hostId);
  const complaint = failure && commandFailureText(failure);
  // Asked before the list of plugins, which is skipped when our own release has gone.
  const lost = await lostRelease(hostId, marketplace, complaint);
  if (lost) {
    // Told as a plugin that is not installed, because an install is what mends it: that replaces the registration.
    const ours = { state: 'canonical', source: lost } as const;
    // The session gets the same state as the caller, so the two cannot differ.
    session.marketplaceStates.set(hostId, ours);
    return { marketplace: ours, plugin: { installed: false, version: null, enabled: false } };
  }
  const known = {
    marketplace,
    marketplaceFailure: failure && failureOf(hostId, failure, `Marketplace check failed: ${complaint}`),
  };
  const listed = await session.askForList(hostId, session.hosts[hostId].inventoryArgs);
  // The absence of `plugin` is what tells the caller that the list failed; the marketplace's
  // answer is kept either way.
  return succeeded(listed)
    ? { ...known, plugin: parsePluginInventoryRecord(inventoryText(listed)) }
    : {
        ...known,
        inventoryFailure: failureOf(hostId, listed, `Vextal inventory check failed: ${commandFailureText(listed)}`),
      };
}
