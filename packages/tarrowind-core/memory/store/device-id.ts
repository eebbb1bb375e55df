/*
 * Reads this computer's id from a file below the home folder, and makes and stores a new one if no
 * valid id is there.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { readJsonFile } from '@tarrowind/shared/files/read-json-file.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { writeOwnJson } from './own-files.ts';

/**
 * Allows 1 to 128 characters, the first a letter or digit.
 */
const DEVICE_ID = /^[A-Za-z0-9][\w.:-]{0,127}$/;

export function isDeviceId(value: unknown): value is string {
  return typeof value === 'string' && DEVICE_ID.test(value);
}

/** The name under which this computer takes leases and reports. It is made at its first use. */
export async function readMemorySyncDeviceId(home: string): Promise<string> {
  const path = join(home, '.config', 'vextal', 'feryl-device.json');
  const stored = await readJsonFile(path);
  const known = isRecord(stored) && stored.device_id;
  if (isDeviceId(known)) return known;
  const device_id = `d-${randomUUID()}`;
  // Awaited before the return, so a rejected write also fails the call instead of handing out an
  // unsaved id.
  await writeOwnJson(path, { device_id, created_at: new Date().toISOString() });
  return device_id;
}
