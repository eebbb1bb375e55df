import { bridge } from '../manager/frame/bridge.ts';
import { lazySection } from '../manager/frame/lazy-section.tsx';

/** All that the window knows of the agent panels until one of them is needed. */
export const agents = lazySection({
  views: [{ key: 'nativeAgents' }, { key: 'nativeModels' }, { key: 'nativeAgent', fillsWindow: true }],
  events: ['vextal:open-native-task', 'vextal:open-active-task'],
  hasNews: () => bridge.nativeAgent.hasActiveTasks(),
  fetch: async () => (await import('./agent-panels.tsx')).agentPanels,
});
