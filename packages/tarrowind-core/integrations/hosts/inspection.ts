/** What the inspections of all agents have in common. A driver adds what it learns of the plugin. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { agentFailures } from '@tarrowind/shared/failures/plugins.ts';
import { because, toldOf } from '../failures.ts';
import { attentionFor } from './attention-path.ts';
import type { FoundAgent, FoundCommandLine } from './find-agent.ts';
import type { IntegrationHostDefinition } from './host-table.ts';

/** What the folders of an agent say of our plugin when its program is not there to be asked. */
export interface Leftovers {
  /**
   * True when something of the plugin remains, false when nothing does, null when that could not
   * be found out.
   */
  installed: boolean | null;
  failure?: Failure;
}

/**
 * Has to be spread first, so that what an inspection does know overrides it. Null means unknown
 * and is not to be read as false.
 */
function nothingKnown({ hostId, displayName }: IntegrationHostDefinition) {
  return {
    hostId,
    displayName,
    authentication: 'unknown',
    vextalInstalled: null,
    vextalVersion: null,
    vextalEnabled: null,
    marketplaceConfigured: null,
    marketplaceSource: null,
  } as const;
}

/**
 * The agent counts as detected even when its version check failed, as can happen with a batch file
 * of npm's; the failure is then reported beside it.
 */
export function commandLineInspection(
  { host, applicationPath }: FoundAgent,
  { executable, hostVersion, versionFailure }: FoundCommandLine,
  failures: readonly (Failure | undefined)[] = [],
): IntegrationInspection {
  // The version failure goes first because only the first failure supplies the sentence, while the
  // messages of all are joined. With no version failure and `[undefined, A, B]`, the sentence is
  // A's and the error reads `A; B`.
  const [first, ...others] = [versionFailure, ...failures].filter((failure) => failure !== undefined);
  return {
    ...nothingKnown(host),
    executable,
    detected: true,
    detectionKind: 'cli',
    cliAvailable: true,
    hostVersion,
    ...(applicationPath && { applicationPath }),
    ...(first && {
      inspectionError: [first, ...others].map(({ message }) => message).join('; '),
      sentence: toldOf(first),
    }),
  };
}

/**
 * For an agent known by its application alone: it is detected, but `cliAvailable` is false and the
 * application's path stands in for the executable.
 */
export function applicationInspection(
  { host }: FoundAgent,
  { path, version }: { path: string; version: string | null },
): IntegrationInspection {
  return {
    ...nothingKnown(host),
    executable: path,
    applicationPath: path,
    detected: true,
    detectionKind: 'application',
    cliAvailable: false,
    hostVersion: version,
  };
}

/**
 * An application may have been found and is then passed on, yet `detected` stays false. A caller
 * must give a `failure` unless `installed` is false, or the fallback message would claim that
 * nothing remains. A plugin known to be absent is also known not to be enabled; in the other cases
 * `vextalEnabled` stays null.
 */
export async function undetectedInspection(
  { host, applicationPath }: FoundAgent,
  { installed, failure }: Leftovers,
  home: string,
): Promise<IntegrationInspection> {
  const { blocked, heldUp } = agentFailures[host.hostId];
  const sentence = failure && toldOf(failure);
  // The path is looked up only for these two sentences; without a failure there is no sentence,
  // and nothing is looked up.
  const speaksOfPath = sentence === blocked || sentence === heldUp;
  return {
    ...nothingKnown(host),
    executable: host.executableCandidates[0] ?? '',
    detected: false,
    ...(applicationPath && { applicationPath, detectionKind: 'application' }),
    cliAvailable: false,
    hostVersion: null,
    vextalInstalled: installed,
    vextalEnabled: installed === false ? false : null,
    inspectionError:
      failure?.message ?? `${host.displayName} executable was not found; no known Vextal integration state remains`,
    ...(sentence && { sentence }),
    ...(speaksOfPath && (await attentionFor(host.hostId, failure, home))),
  };
}

/** For a search for leftovers that failed. */
export function unprovenLeftovers(error: unknown): Leftovers {
  // Null rather than false, so that a failed search is never taken as proof that the plugin is
  // gone.
  return {
    installed: null,
    failure: because(
      'The host executable was not found and Tarrowind could not safely prove that its Vextal integration is absent',
      error,
    ),
  };
}

/**
 * For a search that did find something: `installed` is true although the agent cannot be asked,
 * and the text tells the user to restore it first.
 */
export function remainingLeftovers({ hostId, displayName }: IntegrationHostDefinition): Leftovers {
  const text = `${displayName} executable was not found, but Vextal plugin or hook state remains. Restore ${displayName} and refresh before removing all integrations.`;
  return { installed: true, failure: new Failure(agentFailures[hostId].notFound, text) };
}
