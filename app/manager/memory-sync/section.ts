/*
 * Ties the memory sync screen to the app: showing, loading and refreshing it all go through
 * loadFeryl, pushed reports go to takePushedReport, and its sidebar item hides whenever modeModel
 * says the screen is not visible.
 */
import { computed } from '@preact/signals';
import { bridge } from '../frame/bridge.ts';
import type { Section } from '../frame/section.ts';
import { MemorySyncScreen } from './MemorySyncScreen.tsx';
import { ferylViewOpen, loadFeryl, modeModel, takePushedReport } from './sync-state.ts';

export const memorySync: Section = {
  views: [
    { key: 'feryl', Screen: MemorySyncScreen, onShow: loadFeryl, itemHidden: computed(() => !modeModel.value.visible) },
  ],
  load: loadFeryl,
  refresh: loadFeryl,
  start() {
    bridge.feryl.onReport(takePushedReport);
    // "Last sync just now" has aged meanwhile.
    window.addEventListener('focus', () => ferylViewOpen() && loadFeryl());
  },
};
