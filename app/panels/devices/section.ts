import { lazySection } from '../../manager/frame/lazy-section.tsx';

/** All that the window knows of the devices panel until Settings is first shown. */
export const pairedDevices = lazySection({
  views: [],
  events: [],
  fetch: async () => (await import('./device-panel.ts')).devicePanel,
});
