import type { RememberResult } from '@tarrowind/shared/app-records/remember.ts';
import { noteRefusals } from '@tarrowind/shared/failures/memory.ts';
import { rowOf } from './row-of.ts';

export const noteNotSaved = { fallback: 'Your note wasn’t saved. Try again.' };

/** What became of a one-line memory. Of the service's words only those count that we know. */
export function noteOutcome({ ok, outcome, reason }: RememberResult, otherwise: string): string {
  if (ok) return outcome === 'corroborated' ? 'Merged into existing memory ✓' : 'Remembered ✓';
  // The engine puts the app's own sentence there.
  if (outcome === 'feryl_gated' && reason) return reason;
  return rowOf(noteRefusals, outcome) ?? rowOf(noteRefusals, reason) ?? otherwise;
}
