import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

/** The notice that the system turned start at login off although the user wants it on. */
export interface StartAtLoginNudge {
  /** Names the saved choice that the notice is about; a dismissal hands it back. */
  signature: string;
  message: Sentence;
}
