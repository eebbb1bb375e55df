import { isAllSaved } from './kept-views.ts';
import { saveUnsaved } from './read-view.ts';
import { persistView, writesSettled } from './save-view.ts';

/** The shell waits five seconds for the answer. */
const FLUSH_MS = 4_500;

/** Saves what is unsaved before the window closes, and answers whether the store has confirmed all of it. */
export async function flushDrafts(): Promise<boolean> {
  persistView();
  if (isAllSaved()) return true;

  const { body, activeElement } = document;
  const wasInert = body.inert;
  body.inert = true;
  await Promise.race([saveUnsaved().then(writesSettled), new Promise((giveUp) => setTimeout(giveUp, FLUSH_MS))]);
  body.inert = wasInert;
  // The user may keep the window open, and go on typing.
  if (activeElement instanceof HTMLElement) activeElement.focus({ preventScroll: true });
  return isAllSaved();
}
