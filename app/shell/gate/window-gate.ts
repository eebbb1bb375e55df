/** Who may ask what: a request counts only from the window that serves its surface now, at that surface's own page. */
import type { DesktopPlatform, DesktopWindow, Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { PendingReadiness } from '../surfaces/readiness.ts';
import type { WindowSlots } from '../surfaces/slots.ts';
import { WINDOW_KINDS, type WindowKind } from '../surfaces/surface.ts';
import { refuse } from './refusal.ts';

/** Throws unless the sender may ask. The refusal never says which condition failed. */
export type Gate = (sender: Sender) => void;

/**
 * The names are the keys of the object that `createGates` returns. Its `satisfies` checks the
 * values without widening those keys to `string`, so a misspelt gate name fails to compile.
 */
export type GateName = keyof ReturnType<typeof createGates>;

/**
 * The window is looked up at each request, so a gate made before its window exists still works,
 * and a window that has been replaced loses its right at once. The address is fixed when the gate
 * is made and must match whole.
 */
export function createWindowGate(lookUp: () => DesktopWindow | undefined, address: string, refusal: string): Gate {
  return (sender) => {
    const window = lookUp();
    const isThatWindow = window !== undefined && !window.isDestroyed() && window.id === sender.windowId;
    if (!isThatWindow || !sender.mainFrame || sender.address !== address) refuse(refusal);
  };
}

/** What the gates need to know of the windows. */
interface KnownWindows {
  desktop: Pick<DesktopPlatform, 'windows'>;
  slots: WindowSlots;
  pendingReadiness: PendingReadiness;
  draftCloseGuards: { has(windowId: string): boolean };
}

export function createGates({ desktop, slots, pendingReadiness, draftCloseGuards }: KnownWindows) {
  const addressOf = (kind: WindowKind) => desktop.windows.pageAddress(WINDOW_KINDS[kind].page);
  const gateOf = (kind: WindowKind, refusal: string) =>
    createWindowGate(() => (kind === 'capture' ? slots.capture : slots.surfaceWindow(kind)), addressOf(kind), refusal);

  const capture = gateOf('capture', 'Remember operations are only available from the capture window.');
  const manager = gateOf('manager', 'Integration operations are only available from the management window.');
  const setup = gateOf('setup', 'This operation is only available from the setup wizard.');
  const signIn = gateOf('onboarding', 'Setup operations are only available from the onboarding window.');

  return {
    capture,
    manager,
    setup,
    signIn,
    // The address merely picks the gate, which then checks window, frame and address itself.
    // Claiming the setup address from another window ends in the refusal of `setup`.
    setupOrManager: (sender) => (sender.address === addressOf('setup') ? setup : manager)(sender),
    // A sender that both gates refuse gets the sign-in text, since the manager's refusal is
    // swallowed.
    managerOrSignIn(sender) {
      try {
        manager(sender);
      } catch {
        signIn(sender);
      }
    },
    openingWindow: (sender) => pendingReadiness.requireAwaited(sender),
    // Goes by the guard held for this window id, not by the slots. Returning means consent.
    guardedWindow({ windowId, mainFrame, address }) {
      if (draftCloseGuards.has(windowId) && mainFrame && address === addressOf('manager')) return;
      refuse('Draft flush acknowledgement is unavailable from this window.');
    },
  } satisfies Record<string, Gate>;
}
