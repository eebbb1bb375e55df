/*
 * Ties the updates screen to its state: showing, loading and refreshing all fetch the state, while
 * start subscribes to pushed states and Beta progress.
 */
import { bridge } from '../frame/bridge.ts';
import type { Section } from '../frame/section.ts';
import { Updates } from './Updates.tsx';
import { loadAppUpdate, renderAppUpdate, showUpgradeProgress, updateAlert } from './updates-state.ts';

export const updates: Section = {
  views: [{ key: 'updates', Screen: Updates, onShow: loadAppUpdate, linkErrors: updateAlert }],
  load: loadAppUpdate,
  refresh: loadAppUpdate,
  start() {
    bridge.onAppUpdateState(renderAppUpdate);
    bridge.onAppUpgradeProgress(showUpgradeProgress);
  },
};
