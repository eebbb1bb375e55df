import { type ReadonlySignal, signal } from '@preact/signals';
import type { ErrorOptions } from '../copy/failures/error.ts';
import { TarrowindCopy } from '../copy/tarrowind-copy.ts';

/** Where a screen tells of its latest failure. `<ErrorLine>` draws it. */
export interface ErrorPlace {
  /** Empty while there is nothing to tell. */
  readonly text: ReadonlySignal<string>;
  /** Shows the app's own sentence for a failure, never the failure's message. */
  show(failure: unknown, options?: ErrorOptions): void;
  /** Shows a sentence as it stands: only for one that was written for the user. */
  say(sentence: string): void;
  clear(): void;
}

export function errorPlace(): ErrorPlace {
  const text = signal('');
  const say = (sentence: string) => {
    text.value = sentence;
  };
  return { text, say, show: (failure, options) => say(TarrowindCopy.error(failure, options)), clear: () => say('') };
}
