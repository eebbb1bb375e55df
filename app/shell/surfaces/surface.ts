/** The kinds of window, and the page and bridge of each. */
import {
  managerContract,
  onboardingContract,
  rememberContract,
  setupContract,
} from '../../windows/bridge/contracts.ts';

/** The windows that replace one another. Setup and manager share a slot, so they never stand side by side. */
export type WindowSurface = 'onboarding' | 'setup' | 'manager';

export type WindowKind = WindowSurface | 'capture';

export const WINDOW_KINDS = {
  onboarding: { page: 'onboarding.html', global: 'tarrowind', contract: onboardingContract },
  setup: { page: 'setup.html', global: 'tarrowind', contract: setupContract },
  manager: { page: 'manager.html', global: 'tarrowind', contract: managerContract },
  capture: { page: 'remember.html', global: 'rememberCapture', contract: rememberContract },
} as const;
