/*
 * Registers the settings view with the manager, uses one loader for both load and refresh, and
 * keeps the private mode current by reading it again on window focus and on the bridge's change
 * event.
 */
import { bridge } from '../frame/bridge.ts';
import type { Section } from '../frame/section.ts';
import { ModeBanner } from './private-mode/ModeBanner.tsx';
import { loadPrivateMode } from './private-mode/mode-state.ts';
import { Settings } from './Settings.tsx';
import { loadSettings } from './settings-state.ts';

export const settings: Section = {
  views: [{ key: 'settings', Screen: Settings }],
  Notice: ModeBanner,
  load: loadSettings,
  refresh: loadSettings,
  start() {
    // The website may have changed the mode meanwhile.
    window.addEventListener('focus', () => loadPrivateMode());
    bridge.onPrivateModeChanged(loadPrivateMode);
  },
};
