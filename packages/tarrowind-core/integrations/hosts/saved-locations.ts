/** The file in which the user's choices of an agent's program are kept. */
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { IntegrationLocations } from '@tarrowind/shared/app-records/integrations.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { errorMessage } from '@tarrowind/shared/errors.ts';
import { linkStatus } from '@tarrowind/shared/files/link-status.ts';
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { hasExactKeys, isKeyOf, isRecord } from '@tarrowind/shared/json.ts';
import type { Logger } from '@tarrowind/shared/logging/logger.ts';
import { readTextWithIdentity } from '../files/bounded-reads.ts';

const MAX_FILE_BYTES = 32 * 1024;

export function defaultIntegrationLocationsPath(home = homedir()): string {
  return join(home, '.config', 'vextal', 'integration-locations.json');
}

/**
 * Accepts the settings whole or throws. Reading and writing both pass through here, so no shape is
 * written that the next read would refuse.
 */
export function parseIntegrationLocations(value: unknown): IntegrationLocations {
  if (!isRecord(value)) throw new Error('location settings must be an object');
  const { schemaVersion, locations } = value;
  // A further key or another schema version is refused rather than ignored.
  if (!hasExactKeys(value, ['schemaVersion', 'locations']) || schemaVersion !== 1 || !isRecord(locations)) {
    throw new Error('location settings have an unsupported shape');
  }
  // A path may be absolute by the rules of another system than this one, such as
  // `C:\Cursor\Cursor.exe` on a Mac.
  if (
    !Object.entries(locations).every(([hostId, path]) => isKeyOf(codingAgentNames, hostId) && isAbsoluteAnywhere(path))
  ) {
    throw new Error('location settings contain an invalid agent path');
  }
  // A frozen copy, so that a caller can neither change the result nor reach the parsed input
  // through it.
  return Object.freeze({ ...locations });
}

/** Never fails: a file that cannot be trusted as a whole counts as none. */
export async function readIntegrationLocations(
  path = defaultIntegrationLocationsPath(),
  log?: Pick<Logger, 'debug'>,
): Promise<IntegrationLocations> {
  try {
    // An absent file is the normal state before any choice is saved, so it returns without the
    // debug line.
    if (!(await linkStatus(path))) return {};
    const text = (await readTextWithIdentity(path, MAX_FILE_BYTES))?.text;
    // An empty file ends here too, with this reason instead of a JSON syntax error.
    if (!text) throw new Error('location settings have an invalid type or size');
    return parseIntegrationLocations(JSON.parse(text));
  } catch (error) {
    log?.debug(`integration location settings ignored: ${errorMessage(error)}`);
    return {};
  }
}

export async function writeIntegrationLocations(
  locations: IntegrationLocations,
  path = defaultIntegrationLocationsPath(),
): Promise<void> {
  const settings = { schemaVersion: 1, locations };
  // Checked before the disk is touched: a bad path rejects the call and the saved file stays as it
  // was. Unlike the read, a write does tell its caller of a failure.
  parseIntegrationLocations(settings);
  await writeJsonFileAtomically(path, settings);
}
