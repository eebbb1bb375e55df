import { lazySection } from '../manager/frame/lazy-section.tsx';

/** All that the window knows of the agent panels until one of them is needed. */
export const agents = lazySection({
  needs: 'nativeAgent',
  views: ['nativeAgents', 'nativeModels'],
  events: ['vextal:open-native-task'],
  fetch: async () => (await import('./agent-panels.tsx')).agentPanels,
});
