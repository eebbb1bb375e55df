/*
 * Puts the file pickers, the message box and the error box together as one object. The audience
 * decides whether a box is opened at all or the answer is given at once.
 */
import type { Dialogs, FilePicker } from '../desktop-platform.ts';
import type { BrowserHost } from '../windows/browser-host.ts';
import { showMessageBox } from './message-box.ts';
import { showSystemErrorBox } from './system-error-box.ts';

interface DialogOptions {
  host: BrowserHost;
  picker: FilePicker;
  /** Who could answer a box. With nobody, none is shown: it would be waited for without end. */
  audience: 'user' | 'test' | 'nobody';
}

export function createDialogs({ host, picker, audience }: DialogOptions): Dialogs {
  return {
    ...picker,
    async ask(owner, question) {
      // Index 0 is the first button, which is also what a dismissed box answers.
      return audience === 'nobody' ? 0 : showMessageBox(host, owner, question);
    },
    async showError(title, text) {
      const print = () => console.error(`${title}\n${text}`);
      if (audience !== 'user') return print();
      // Each step runs when the one before rejects: our own box, the system's box, then standard
      // error.
      await showMessageBox(host, undefined, { type: 'error', title, message: title, detail: text, buttons: ['OK'] })
        .catch(() => showSystemErrorBox(title, text))
        .catch(print);
    },
  };
}
