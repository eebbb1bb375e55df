/** What the app and the plugins, hooks and command line that call it have agreed on. */

export const TARROWIND_PROTOCOL = 1;
export const MIN_TARROWIND_PROTOCOL = 1;
export const MAX_TARROWIND_PROTOCOL = 1;

/** "1", "true" or "yes" switches the client off. */
export const NO_TARROWIND_ENV = 'VEXTAL_NO_DAEMON';
/** The app sets it to "1" for itself and its own tasks, which switches the client off: it never calls itself. */
export const IS_TARROWIND_ENV = 'VEXTAL_DAEMON';
export const TARROWIND_SOCKET_ENV = 'VEXTAL_TARROWIND_SOCKET';
/** "1", "true" or "yes" allows a plugin to leave its syncing to the app. */
export const USE_TARROWIND_ENV = 'VEXTAL_USE_DAEMON';

export const CODEX_HOOK_RESOLVE_PROFILE = 'codex-hook-v1:tokens=2200';
export const CODEX_ADDITIONAL_CONTEXT_MAX_BYTES = 2200;

export function isSwitchedOn(variable: string | undefined): boolean {
  return variable === '1' || variable === 'true' || variable === 'yes';
}
