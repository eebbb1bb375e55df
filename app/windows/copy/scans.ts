/*
 * Turns the state of a folder scan into one line. A failed scan goes through the shared failure
 * texts, and other phases are looked up in a table.
 */
import { error } from './failures/error.ts';
import { rowOf } from './row-of.ts';

const linesByPhase = {
  queued: 'Waiting to send project information. Tarrowind will retry automatically.',
  idle: 'Ready to scan.',
  discovering: 'Finding files…',
  analyzing: 'Reading your project…',
  preparing: 'Preparing project information…',
  uploading: 'Sending project information to Vextal…',
  indexing: 'Making project information searchable…',
  completed: 'Scan complete.',
  complete: 'Scan complete.',
  succeeded: 'Scan complete.',
  cancelled: 'Scan cancelled.',
  canceled: 'Scan cancelled.',
};

/** One line about the scan of a local folder; empty when there has been none. */
export function scanStatus(status: { phase?: string; message?: string } | null | undefined): string {
  if (!status) return '';
  // The table has no row for "failed", so without this branch a failed scan would read as still
  // being checked.
  if (status.phase === 'failed')
    return error(status.message, { fallback: 'The folder scan didn’t finish. Try Scan now again.' });
  // A missing or unlisted phase lands here too.
  return rowOf(linesByPhase, status.phase) ?? 'Checking scan progress…';
}
