import type { ManagerBridge } from '../../windows/bridge/contracts.ts';

declare const tarrowind: ManagerBridge;

/** The page's only way to the rest of the app. */
export const bridge = tarrowind;
