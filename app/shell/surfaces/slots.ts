import type { DesktopWindow, Sender } from '@tarrowind/platform/desktop/desktop-platform.ts';
import type { ManagerPushes } from '../../windows/bridge/contracts.ts';
import { refuse } from '../gate/refusal.ts';
import type { WindowSurface } from './surface.ts';

export interface SurfaceWindow {
  surface: WindowSurface;
  window: DesktopWindow;
}

/** Which window serves what. There is at most one of each kind. */
export class WindowSlots {
  onboarding: DesktopWindow | undefined;
  /** The setup or the manager window. */
  main: SurfaceWindow | undefined;
  capture: DesktopWindow | undefined;
  /** The window of the transition under way. */
  opening: SurfaceWindow | undefined;

  /** A window that is being opened counts already, so that its page can ask before it says that it is ready. */
  surfaceWindow(surface: WindowSurface): DesktopWindow | undefined {
    if (this.opening?.surface === surface) return this.opening.window;
    if (surface === 'onboarding') return this.onboarding;
    return this.main?.surface === surface ? this.main.window : undefined;
  }

  /** The setup or the manager window, for a picker to stand over. */
  requireMainWindow(): DesktopWindow {
    if (this.main?.window.isAlive()) return this.main.window;
    return refuse('The management window is unavailable.');
  }

  /** For the end of a long request, whose answer nobody else may use. */
  isStillMain({ windowId }: Sender): boolean {
    return this.main?.window.id === windowId && this.main.window.isAlive();
  }

  /** The windows that a transition replaces. */
  occupants(): SurfaceWindow[] {
    const signIn = this.onboarding && { surface: 'onboarding' as const, window: this.onboarding };
    return [this.main, signIn].filter((occupant) => occupant !== undefined);
  }

  occupy({ surface, window }: SurfaceWindow): void {
    if (surface === 'onboarding') this.onboarding = window;
    else this.main = { surface, window };
  }

  vacate(window: DesktopWindow): void {
    if (this.onboarding === window) this.onboarding = undefined;
    if (this.main?.window === window) this.main = undefined;
    if (this.capture === window) this.capture = undefined;
    if (this.opening?.window === window) this.opening = undefined;
  }

  /** Tells the manager that whatever it holds of the signed-in user's agent tasks is void. */
  invalidateNativeSession(): void {
    sendToWindow(this.main?.window, 'onNativeSessionInvalidated');
  }
}

/** The one way by which a push reaches a window. It is dropped when the window or its page is gone. */
export function sendToWindow<Member extends keyof ManagerPushes>(
  window: DesktopWindow | undefined,
  member: Member,
  ...values: ManagerPushes[Member]
): void {
  if (window?.isAlive()) window.push(member, ...values);
}
