/*
 * Turns what is typed in the note form into the text to send, a size line and at most one error
 * for each field. The checks see the cleaned title and body, so a title of spaces counts as
 * missing. The mode decides the byte limit, and canSubmit holds only when neither field has an
 * error.
 */
import type { FerylView } from '@tarrowind/shared/app-records/memory-sync.ts';
import { ferylFormatBytes, ferylUtf8Bytes } from './words.ts';

const FERYL_NOTE_BYTES = { feryl: 16_384, paid: 65_536 };

export const LONGEST_TITLE = 256;

/** `title` and `body` come as typed, and go out as they are to be sent. */
export function ferylNoteFormModel(form: { mode: FerylView['mode'] | undefined; title: string; body: string }) {
  // Any mode but paid, an undefined one too, gets the smaller limit.
  const paid = form.mode === 'paid';
  const limit = FERYL_NOTE_BYTES[paid ? 'paid' : 'feryl'];
  const title = form.title.replace(/\s+/g, ' ').trim();
  const body = form.body.trim();
  const size = ferylUtf8Bytes(body);
  const over = size > limit;

  let titleError: string | null = null;
  if (!title) titleError = 'Give the note a title.';
  else if (title.length > LONGEST_TITLE) titleError = 'A title is at most 256 characters.';

  let bodyError: string | null = null;
  if (!body) bodyError = 'Write the note.';
  else if (over) bodyError = `${paid ? 'A note' : 'A Feryl note'} is at most ${ferylFormatBytes(limit)}.`;

  // The suffix is needed because sizes are rounded: 16,385 bytes against 16,384 would read "16 KiB
  // of 16 KiB".
  const bytesLine = `${ferylFormatBytes(size)} of ${ferylFormatBytes(limit)}${over ? ' — too long' : ''}`;
  return { title, body, bytesLine, over, titleError, bodyError, canSubmit: !titleError && !bodyError };
}
