/** The state of our plugin in Antigravity, by how the agent was found. Each first settles what is unfinished. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { commandFailureText } from '../../files/failure-text.ts';
import type { FoundAgent, FoundCommandLine } from '../../hosts/find-agent.ts';
import {
  applicationInspection,
  commandLineInspection,
  undetectedInspection,
  unprovenLeftovers,
} from '../../hosts/inspection.ts';
import type { IntegrationSession } from '../../hosts/integration-session.ts';
import { inventoryText } from '../../inventory/lenient-json.ts';
import { parsePluginInventoryRecord } from '../../inventory/plugin-state.ts';
import { succeeded } from '../../runtime/command-runner.ts';
import { attentionPathOf } from '../attention-path.ts';
import { pinAntigravityInstalledGuards } from './installed-guard.ts';
import { readAntigravityInstalledPlugin } from './installed-plugin.ts';
import { recoverAntigravityOuterTransaction } from './settle-all.ts';
import { prepareAntigravityLegacyWiring } from './wiring/snapshot.ts';

const REMAINS =
  'Antigravity executable and application were not found, but Vextal plugin or hook state remains. Restore Antigravity and refresh before removing all integrations.';

const unsafeMetadata = (error: unknown) => `Vextal installation metadata is unsafe: ${errorMessage(error)}`;

async function pathNamedBy(error: unknown, home: string) {
  return { attentionPath: await attentionPathOf(errorMessage(error), home, '.gemini') };
}

/** A folder in the plugin's place that is not ours is no error of the inspection, yet every plan will refuse it. */
function pathThatStopsPlans(home: string): Promise<{ attentionPath?: string }> {
  return pinAntigravityInstalledGuards(home).then(
    () => ({}),
    (error) => pathNamedBy(error, home),
  );
}

export async function inspectWithAgy(
  session: IntegrationSession,
  found: FoundAgent,
  commandLine: FoundCommandLine,
): Promise<IntegrationInspection> {
  const record = (error?: string) => commandLineInspection(found, commandLine, [error]);
  try {
    await recoverAntigravityOuterTransaction(session.home);
  } catch (error) {
    const problem = `Vextal transaction recovery failed: ${errorMessage(error)}`;
    return { ...record(problem), ...(await pathNamedBy(error, session.home)) };
  }
  const answer = await session.askForList('antigravity', found.host.inventoryArgs);
  if (!succeeded(answer)) {
    const { detectionKind, ...unlisted } = record(`Vextal inventory check failed: ${commandFailureText(answer)}`);
    return unlisted;
  }
  try {
    const listed = parsePluginInventoryRecord(inventoryText(answer));
    // A copy in the app's own root is one that agy does not list.
    const copy = await readAntigravityInstalledPlugin(session.home);
    return {
      ...record(),
      ...(await pathThatStopsPlans(session.home)),
      vextalInstalled: copy ? true : listed.installed,
      vextalVersion: copy?.version ?? listed.version,
      vextalEnabled: copy && !listed.installed ? null : listed.enabled,
    };
  } catch (error) {
    return { ...record(unsafeMetadata(error)), ...(await pathNamedBy(error, session.home)) };
  }
}

export async function inspectAntigravityIde(
  home: string,
  found: FoundAgent,
  application: { path: string; version: string | null },
): Promise<IntegrationInspection> {
  const record = applicationInspection(found, application);
  try {
    await recoverAntigravityOuterTransaction(home);
    const copy = await readAntigravityInstalledPlugin(home);
    const plugin = copy
      ? { vextalInstalled: true, vextalVersion: copy.version }
      : { vextalInstalled: false, vextalEnabled: false };
    return { ...record, ...plugin, ...(await pathThatStopsPlans(home)) };
  } catch (error) {
    return { ...record, inspectionError: unsafeMetadata(error), ...(await pathNamedBy(error, home)) };
  }
}

export async function inspectUndetectedAntigravity(home: string, found: FoundAgent): Promise<IntegrationInspection> {
  try {
    await recoverAntigravityOuterTransaction(home);
    const remains = (await readAntigravityInstalledPlugin(home)) ?? (await prepareAntigravityLegacyWiring(home));
    return undetectedInspection(found, remains ? { installed: true, detail: REMAINS } : { installed: false });
  } catch (error) {
    return undetectedInspection(found, unprovenLeftovers(error));
  }
}
