/** What the inspections of all agents have in common. A driver adds what it learns of the plugin. */
import type { IntegrationInspection } from '@tarrowind/shared/app-records/integrations.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import type { FoundAgent, FoundCommandLine } from './find-agent.ts';
import type { IntegrationHostDefinition } from './host-table.ts';

/** What the folders of an agent say of our plugin when its program is not there to be asked. */
export interface Leftovers {
  installed: boolean | null;
  detail?: string;
}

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

export function commandLineInspection(
  { host, applicationPath }: FoundAgent,
  { executable, hostVersion, versionError }: FoundCommandLine,
  errors: readonly (string | undefined)[] = [],
): IntegrationInspection {
  const inspectionError = [versionError, ...errors].filter(Boolean).join('; ');
  return {
    ...nothingKnown(host),
    executable,
    detected: true,
    detectionKind: 'cli',
    cliAvailable: true,
    hostVersion,
    ...(applicationPath && { applicationPath }),
    ...(inspectionError && { inspectionError }),
  };
}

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

export function undetectedInspection(
  { host, applicationPath }: FoundAgent,
  { installed, detail }: Leftovers,
): IntegrationInspection {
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
      detail ?? `${host.displayName} executable was not found; no known Vextal integration state remains`,
  };
}

/** For a search for leftovers that failed. */
export function unprovenLeftovers(error: unknown): Leftovers {
  return {
    installed: null,
    detail: `The host executable was not found and Tarrowind could not safely prove that its Vextal integration is absent: ${errorMessage(error)}`,
  };
}

export function remainingLeftovers({ displayName }: IntegrationHostDefinition): Leftovers {
  return {
    installed: true,
    detail: `${displayName} executable was not found, but Vextal plugin or hook state remains. Restore ${displayName} and refresh before removing all integrations.`,
  };
}
