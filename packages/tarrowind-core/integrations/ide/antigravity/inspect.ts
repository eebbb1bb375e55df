/** The state of our plugin in Antigravity, by how the agent was found. Each first settles what is unfinished. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { because, commandFailureText, failureOf, toldOf } from '../../failures.ts';
import { attentionFor } from '../../hosts/attention-path.ts';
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
import { pinAntigravityInstalledGuards } from './installed-guard.ts';
import { readAntigravityInstalledPlugin } from './installed-plugin.ts';
import { recoverAntigravityOuterTransaction } from './settle-all.ts';
import { prepareAntigravityLegacyWiring } from './wiring/snapshot.ts';

const { blocked: BLOCKED, notFound } = agentFailures.antigravity;
const REMAINS = new Failure(
  notFound,
  'Antigravity executable and application were not found, but Vextal plugin or hook state remains. Restore Antigravity and refresh before removing all integrations.',
);

/**
 * Shared by the callers below, so that a refused guard and a failed read are told with the same
 * text and code.
 */
const unsafeMetadata = (error: unknown) => because('Vextal installation metadata is unsafe', error, BLOCKED);

/** A folder in the plugin's place that is not ours is no error of the inspection, yet every plan will refuse it. */
function whatStopsPlans(home: string): Promise<Pick<IntegrationInspection, 'attentionPath' | 'sentence'>> {
  // The guards themselves are dropped; only whether they could be pinned counts. A refusal becomes
  // a `sentence` plus what `attentionFor` gives, and `{}` leaves the record it is spread over as
  // it was.
  return pinAntigravityInstalledGuards(home).then(
    () => ({}),
    async (error) => ({ sentence: toldOf(unsafeMetadata(error)), ...(await attentionFor('antigravity', error, home)) }),
  );
}

/**
 * Settles, asks `agy` for its list, then reads the disk. The order matters: a list or a folder
 * read before the recovery could show a half-finished change as the present state.
 */
export async function inspectWithAgy(
  session: IntegrationSession,
  found: FoundAgent,
  commandLine: FoundCommandLine,
): Promise<IntegrationInspection> {
  const record = (failure?: Failure) => commandLineInspection(found, commandLine, [failure]);
  // Has its own `try`, so that a failed recovery is told apart from unsafe metadata and `agy` is
  // not asked at all.
  try {
    await recoverAntigravityOuterTransaction(session.home);
  } catch (error) {
    const failure = because('Vextal transaction recovery failed', error, BLOCKED);
    return { ...record(failure), ...(await attentionFor('antigravity', error, session.home)) };
  }
  const answer = await session.askForList('antigravity', found.host.inventoryArgs);
  if (!succeeded(answer)) {
    const text = `Vextal inventory check failed: ${commandFailureText(answer)}`;
    // Without a list the record goes out with no `detectionKind`; the other failures here keep
    // what the base record has.
    const { detectionKind, ...unlisted } = record(failureOf('antigravity', answer, text));
    return unlisted;
  }
  try {
    const listed = parsePluginInventoryRecord(inventoryText(answer));
    // A copy that the app has put into its own root need not be in agy's list.
    const copy = await readAntigravityInstalledPlugin(session.home);
    // The copy on disk goes before the list. A copy whose version is null, with 1.2.0 in the list,
    // gives 1.2.0. A copy that the list lacks is installed with `vextalEnabled` null, since
    // nothing here tells whether it is on. With no copy, all three values are the list's.
    return {
      ...record(),
      ...(await whatStopsPlans(session.home)),
      vextalInstalled: copy ? true : listed.installed,
      vextalVersion: copy?.version ?? listed.version,
      vextalEnabled: copy && !listed.installed ? null : listed.enabled,
    };
  } catch (error) {
    return { ...record(unsafeMetadata(error)), ...(await attentionFor('antigravity', error, session.home)) };
  }
}

export async function inspectAntigravityIde(
  home: string,
  found: FoundAgent,
  application: { path: string; version: string | null },
): Promise<IntegrationInspection> {
  // Built outside the `try`, because the failure's record is spread from it too.
  const record = applicationInspection(found, application);
  try {
    await recoverAntigravityOuterTransaction(home);
    const copy = await readAntigravityInstalledPlugin(home);
    // There is no list to ask in this mode, so the disk alone decides. A found copy leaves
    // `vextalEnabled` as the base record has it; no copy makes it false.
    const plugin = copy
      ? { vextalInstalled: true, vextalVersion: copy.version }
      : { vextalInstalled: false, vextalEnabled: false };
    return { ...record, ...plugin, ...(await whatStopsPlans(home)) };
  } catch (error) {
    // The recovery shares this `try`, so its failure is told as unsafe metadata as well, unlike in
    // `inspectWithAgy`.
    const failure = unsafeMetadata(error);
    return {
      ...record,
      inspectionError: failure.message,
      sentence: toldOf(failure),
      ...(await attentionFor('antigravity', error, home)),
    };
  }
}

export async function inspectUndetectedAntigravity(home: string, found: FoundAgent): Promise<IntegrationInspection> {
  try {
    await recoverAntigravityOuterTransaction(home);
    // The legacy wiring is looked at only when neither root has a copy. One of the two is enough
    // for `REMAINS`; a copy in both roots throws instead and ends in the `catch`.
    const remains = (await readAntigravityInstalledPlugin(home)) ?? (await prepareAntigravityLegacyWiring(home));
    return undetectedInspection(found, remains ? { installed: true, failure: REMAINS } : { installed: false }, home);
  } catch (error) {
    return undetectedInspection(found, unprovenLeftovers(error), home);
  }
}
