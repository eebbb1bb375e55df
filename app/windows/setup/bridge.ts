import { Failure } from '@tarrowind/shared/failures/failure.ts';
import { setupFailures } from '@tarrowind/shared/failures/setup.ts';
import type { SetupBridge } from '../bridge/contracts.ts';

declare const tarrowind: SetupBridge | undefined;

/** The window's bridge. A page that was given none gets one that refuses all, and so shows a failure, not a blank. */
export function setupBridge(): SetupBridge {
  if (typeof tarrowind !== 'undefined') return tarrowind;
  const refuse = () => Promise.reject(new Failure(setupFailures.notLoaded));
  return new Proxy({} as SetupBridge, { get: () => refuse });
}
