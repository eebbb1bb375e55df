/** The file in which the programs chosen on the Agents screen are kept. */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { KeyedQueue } from '@tarrowind/shared/async/serial-queue.ts';
import { readBoundedFileNoFollow } from '@tarrowind/shared/files/guarded-read.ts';
import { isAbsoluteAnywhere } from '@tarrowind/shared/files/paths.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { writeJsonFileAtomically } from '@tarrowind/shared/files/writing/write-json-file.ts';
import { isRecord, parseJson } from '@tarrowind/shared/json.ts';
import { isCodingCli } from './cli-names.ts';

const MAX_FILE_BYTES = 32 * 1024;

export type CliLocations = Partial<Record<CodingCliId, string>>;

const writes = new KeyedQueue();

const usualFile = () => userConfigPath('task-cli-locations.json');

/** Never fails: a damaged file reads as empty, and an entry that is no location as absent. */
export async function readCliLocations(file = usualFile()): Promise<CliLocations> {
  const read = await readBoundedFileNoFollow(file, MAX_FILE_BYTES);
  const saved = read.kind === 'ok' ? parseJson(read.text) : undefined;
  if (!isRecord(saved) || saved.schemaVersion !== 1 || !isRecord(saved.locations)) return {};
  return Object.fromEntries(
    Object.entries(saved.locations).filter(([id, path]) => isCodingCli(id) && isAbsoluteAnywhere(path)),
  );
}

/** Sets one CLI's location or, given null, forgets it. */
export async function saveCliLocation(
  provider: CodingCliId,
  location: string | null,
  file = usualFile(),
): Promise<CliLocations> {
  if (!isCodingCli(provider)) throw new Error('Unknown coding CLI.');
  if (location !== null && !isAbsoluteAnywhere(location)) throw new Error('The CLI location must be a full path.');
  return writes.run(file, async () => {
    const locations = await readCliLocations(file);
    if (location === null) delete locations[provider];
    else locations[provider] = location;
    await writeJsonFileAtomically(file, { schemaVersion: 1, locations });
    return locations;
  });
}
