/** The lines in which the agent screens say how things stand. Model settings and task workspace both write them. */
import { type ReadonlySignal, signal } from '@preact/signals';
import { TarrowindCopy } from '../../../windows/copy/tarrowind-copy.ts';
import type { Tone } from '../../../windows/look/tone.ts';

export interface Status {
  text: string;
  tone: Tone;
}

export interface StatusPlace {
  readonly status: ReadonlySignal<Status | null>;
  /** Shows a sentence as it stands: only for one that was written for the user. */
  say(text: string, tone?: Tone): void;
  /** Shows the app's own sentence for a failure, never the failure's message. */
  fail(failure: unknown, fallback: string): void;
  clear(): void;
}

export function statusPlace(): StatusPlace {
  const status = signal<Status | null>(null);
  const say = (text: string, tone: Tone = 'info') => {
    status.value = text ? { text, tone } : null;
  };
  return {
    status,
    say,
    fail: (failure, fallback) => say(TarrowindCopy.error(failure, { fallback }), 'danger'),
    clear: () => say(''),
  };
}

/** Of the Agents screen, the task screen and "Your models". */
export const rosterStatus = statusPlace();
export const composerStatus = statusPlace();
export const settingsStatus = statusPlace();

export const statusLines = [rosterStatus, composerStatus, settingsStatus];
