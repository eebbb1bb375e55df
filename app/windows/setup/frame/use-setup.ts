/*
 * Shares one `Setup` with all components below its provider. The cast checks nothing, so
 * `useSetup` must be called beneath a `SetupContext.Provider`.
 */
import { createContext } from 'preact';
import { useContext } from 'preact/hooks';
import type { Setup } from '../state/setup.ts';

export const SetupContext = createContext<Setup | undefined>(undefined);

export function useSetup(): Setup {
  return useContext(SetupContext) as Setup;
}
