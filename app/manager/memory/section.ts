/*
 * Plugs the memory screen into the window frame: the first showing loads the state, refresh loads
 * it again, and states pushed over the bridge are followed from start on.
 */
import { bridge } from '../frame/bridge.ts';
import type { Section } from '../frame/section.ts';
import { followPushedState, loadMemory, loadMemoryOnce } from './load-memory.ts';
import { MemoryScreen } from './MemoryScreen.tsx';

export const memory: Section = {
  views: [{ key: 'memory', Screen: MemoryScreen, onShow: loadMemoryOnce }],
  start: () => bridge.onMemoryState(followPushedState),
  load: loadMemory,
  refresh: loadMemory,
};
