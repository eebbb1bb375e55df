/** Opens the sign-in, setup and manager windows. The old window closes only when the new one is ready and shown. */

import type { DesktopWindow } from '@tarrowind/platform/desktop/desktop-platform.ts';
import { UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { Failure, sentenceOf } from '@tarrowind/shared/failures/failure.ts';
import { fieldsOf } from '@tarrowind/shared/json.ts';
import { redactForLog } from '@tarrowind/shared/logging/redact-for-log.ts';
import type { ActiveTaskTarget, ManagerView } from '../../windows/bridge/records/navigation.ts';
import type { Shell } from '../shell.ts';
import { attachDraftCloseGuard } from './closing/attach-close-guard.ts';
import { createWindow } from './create-window.ts';
import { placeWindow, type WindowPlacement } from './geometry/place-window.ts';
import { GeometryTracker } from './geometry/track-geometry.ts';
import { type SurfaceWindow, sendToWindow } from './slots.ts';
import { WINDOW_KINDS, type WindowSurface } from './surface.ts';

type Destination = [view: ManagerView, task?: ActiveTaskTarget];

export function openManagerWindow(shell: Shell, view: ManagerView = 'dashboard', task?: ActiveTaskTarget) {
  return openSurfaceWindow(shell, 'manager', task ? [view, task] : [view]);
}

export function openSetupWindow(shell: Shell): Promise<void> {
  return openSurfaceWindow(shell, 'setup', ['integrations']);
}

export function openOnboardingWindow(shell: Shell): Promise<void> {
  return openSurfaceWindow(shell, 'onboarding');
}

/** For a window that the tray or a notice asked for, where no page could show the failure. */
export function reportWindowFailure({ desktop, log, shutdown }: Shell, failure: unknown): void {
  // A quit closes the window that was being opened; that is no news to the user.
  if (shutdown) return;
  log.error(`Tarrowind window transition failed: ${redactForLog(failure)}`);
  const text = sentenceOf(failure) ?? String(fieldsOf(failure).message ?? 'Please try again.');
  void desktop.dialogs.showError('Could not open Tarrowind', text);
}

async function openSurfaceWindow(shell: Shell, surface: WindowSurface, destination?: Destination): Promise<void> {
  const result = await shell.transitions.transition(surface, async () => {
    const window = shell.slots.surfaceWindow(surface);
    try {
      if (window) await bringForward(shell, window, destination);
      else await replaceWindows(shell, surface, destination);
    } catch (error) {
      shell.log.error(`Tarrowind ${surface} window failed to become ready: ${redactForLog(error)}`);
      throw error;
    }
  });
  if (!result.ok) throw new Failure(result.message);
}

async function bringForward(shell: Shell, window: DesktopWindow, destination?: Destination): Promise<void> {
  await shell.geometryTrackers.get(window)?.reconcile();
  if (destination) sendToWindow(window, 'onNavigate', ...destination);
  await window.show();
}

async function replaceWindows(shell: Shell, surface: WindowSurface, destination?: Destination): Promise<void> {
  const { slots, pendingReadiness, desktop } = shell;
  const placement = await findPlacement(shell, surface);
  const window = await createSurfaceWindow(shell, surface, placement);
  const previous = slots.occupants();
  slots.opening = { surface, window };
  try {
    await pendingReadiness.loadUntilReady(window, desktop.windows.pageAddress(WINDOW_KINDS[surface].page));
    const keeper = await findDraftKeeper(shell);
    if (keeper) {
      window.destroy();
      return await keeper.show();
    }
    requireAlive(window);
    await putInService(shell, { surface, window }, placement, destination);
    requireAlive(window);
    for (const replaced of previous) closeReplaced(shell, replaced.window);
  } catch (error) {
    window.destroy();
    for (const occupant of previous) if (occupant.window.isAlive()) slots.occupy(occupant);
    throw error;
  } finally {
    slots.opening = undefined;
  }
}

async function findPlacement({ desktop: { screens }, windowStates }: Shell, surface: WindowSurface) {
  const [saved] = await Promise.all([windowStates.read(surface), screens.refresh()]);
  return placeWindow(surface, saved, screens.displays(), screens.nearestPointer());
}

/** A window whose page has died is destroyed and leaves its slot at once, so the next request opens a fresh one. */
async function createSurfaceWindow(shell: Shell, surface: WindowSurface, placement: WindowPlacement) {
  const { bounds, minWidth: width, minHeight: height } = placement;
  const window = await createWindow(shell, surface, { bounds, minimum: { width, height } });
  window.on('closed', () => shell.slots.vacate(window));
  window.on('page-gone', (reason, code) => {
    shell.log.error(`Tarrowind ${surface} renderer exited: ${reason} (${code})`);
    // After the other listeners, so that a wait for readiness ends with the true reason.
    queueMicrotask(() => window.destroy());
  });
  return window;
}

/** The manager window, if its draft is not saved and the user wants it kept open. */
async function findDraftKeeper({ slots, draftCloseGuards }: Shell): Promise<DesktopWindow | undefined> {
  const window = slots.main?.window;
  const guard = window && draftCloseGuards.get(window.id);
  return guard && !(await guard.prepareClose()) ? window : undefined;
}

async function putInService(shell: Shell, next: SurfaceWindow, placement: WindowPlacement, destination?: Destination) {
  const { slots, desktop, windowStates, geometryTrackers } = shell;
  const { surface, window } = next;
  slots.occupy(next);
  if (surface !== 'onboarding' && shell.appUpdater)
    sendToWindow(window, 'onAppUpdateState', shell.appUpdater.getState());
  // It begins on Home by itself. Being sent there again could undo what its user has pressed meanwhile.
  if (destination && destination[0] !== 'dashboard') sendToWindow(window, 'onNavigate', ...destination);
  const tracker = new GeometryTracker(next, desktop.screens, placement, (state) => windowStates.write(surface, state));
  geometryTrackers.set(window, tracker);
  if (surface === 'manager') attachDraftCloseGuard(shell, window);
  await tracker.restore();
  await window.show();
  shell.log.debug(`${surface} window shown`);
}

function closeReplaced({ draftCloseGuards }: Shell, window: DesktopWindow): void {
  const guard = draftCloseGuards.get(window.id);
  if (guard) guard.closePrepared();
  else window.close();
}

function requireAlive(window: DesktopWindow): void {
  if (!window.isAlive()) throw new Failure(UNEXPLAINED, 'Destination was closed');
}
