import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/replace-file.ts';
import { type StandInAddress, serveStandIn } from '@tarrowind/stand-ins/service/stand-in.ts';
import { trialPath } from './trial-folder.ts';

export const STAND_IN_FILE = trialPath('stand-in.json');

/** The checkout's stand-in: the one that an earlier start still serves, else a new one that ends with this process. */
export async function ensureStandIn(): Promise<StandInAddress> {
  const earlier = (await readJsonFile(STAND_IN_FILE)) as StandInAddress | undefined;
  if (earlier && (await isServing(earlier))) return earlier;
  const { address } = await serveStandIn(trialPath('service'));
  await replaceFile(STAND_IN_FILE, JSON.stringify(address));
  return address;
}

function isServing({ control }: StandInAddress): Promise<boolean> {
  return fetch(`${control}/switches`, { signal: AbortSignal.timeout(2000) }).then(
    ({ ok }) => ok,
    () => false,
  );
}
