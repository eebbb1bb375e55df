import { sentences } from './sentence.ts';

/** Beside the codes of `host-code-messages.ts`. */
export const deviceFailures = sentences({
  phoneFoldersFull: 'Phone access is on in as many folders as it can be. Turn it off in one of them, then try again.',
  phoneNotSaved: 'Phone access wasn’t changed, because this computer couldn’t save its settings. Try again.',
});
