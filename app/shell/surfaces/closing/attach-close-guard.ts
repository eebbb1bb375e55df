/*
 * Ties one window to a DraftCloseGuard: the guard gets callbacks that reach the page and the user,
 * and is listed in the shell under the window's id until the window has closed.
 */
import type { DesktopWindow, MessageBoxQuestion } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { Shell } from '../../shell.ts';
import { sendToWindow } from '../slots.ts';
import { DraftCloseGuard } from './draft-close-guard.ts';

const KEEP_OR_DISCARD: MessageBoxQuestion = {
  type: 'warning',
  title: 'Keep your unsaved draft?',
  message: 'Your latest draft could not be confirmed as saved.',
  detail: 'Keep this window open to try saving again, or close it and discard any unsaved changes.',
  buttons: ['Keep window open', 'Close with unsaved draft'],
};
/**
 * Index into the buttons above. Any other answer keeps the window open.
 */
const DISCARD = 1;

/** Guards a manager window for the rest of its life. */
export function attachDraftCloseGuard({ desktop, draftCloseGuards }: Shell, window: DesktopWindow): void {
  const guard = new DraftCloseGuard({
    sender: window.id,
    requestFlush: (requestId) => sendToWindow(window, 'nativeAgent.onFlushLocalView', requestId),
    isDestroyed: () => !window.isAlive(),
    close: () => window.close(),
    confirmDiscard: async () => (await desktop.dialogs.ask(window, KEEP_OR_DISCARD)) === DISCARD,
  });
  draftCloseGuards.set(window.id, guard);
  window.on('close-requested', (event) => guard.handleClose(event));
  window.on('closed', () => {
    // Ends a flush still under way, so that a pending prepareClose settles at once with true and
    // does not wait out its timeout.
    guard.dispose();
    draftCloseGuards.delete(window.id);
  });
}
