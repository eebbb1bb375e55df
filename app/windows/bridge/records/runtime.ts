import type { Sentence } from '@tarrowind/shared/failures/sentence.ts';

/** The state of the script runtime that the app carries for the agents' plugins. */
export type RuntimeStatus =
  | { state: 'ready'; executable: string; version: string }
  | { state: 'repair-required' | 'unsupported-platform'; message: Sentence };
