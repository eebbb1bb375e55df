/** The offer to turn start at login back on, and the record of the offers that the user dismissed. */
import { join } from 'node:path';
import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';
import { settingsFailures } from '@tarrowind/shared/failures/settings.ts';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';

const FILE_NAME = 'autostart-nudge.json';
const OF_SYSTEM: Partial<Record<NodeJS.Platform, Sentence>> = {
  win32: settingsFailures.startTurnedOffByWindows,
  darwin: settingsFailures.startTurnedOffByMac,
};

interface AutostartNudgeState {
  schemaVersion: 1;
  /** The time of each dismissal, by the nudge's signature. */
  dismissed: Record<string, unknown>;
}

/**
 * Only Windows and macOS have a sentence of their own; any other platform, such as Linux, gets the
 * one for desktops.
 */
export function nudgeMessage(platform: NodeJS.Platform): Sentence {
  return OF_SYSTEM[platform] ?? settingsFailures.startTurnedOffByDesktop;
}

export async function isNudgeDismissed(folder: string, signature: string): Promise<boolean> {
  // Looks at own keys only, so a name that objects inherit, such as "constructor", does not count
  // as dismissed.
  return Object.hasOwn(await readDismissals(folder), signature);
}

/**
 * Reads the whole record, adds one entry and writes it all back, so two calls at once could lose
 * one of the dismissals. StartAtLogin runs it in its queue, one call at a time. A signature
 * already on record keeps its first time and causes no write.
 */
export async function recordDismissal(folder: string, signature: string): Promise<void> {
  const earlier = await readDismissals(folder);
  if (signature === '' || Object.hasOwn(earlier, signature)) return;
  const dismissed = { ...earlier, [signature]: new Date().toISOString() };
  const state: AutostartNudgeState = { schemaVersion: 1, dismissed };
  await replaceFile(join(folder, FILE_NAME), `${JSON.stringify(state, null, 2)}\n`);
}

async function readDismissals(folder: string): Promise<AutostartNudgeState['dismissed']> {
  const state = await readJsonFile(join(folder, FILE_NAME));
  return fieldsOf(fieldsOf(state).dismissed);
}
