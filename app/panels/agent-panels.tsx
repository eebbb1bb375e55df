/** The entry of the agent panels' own script: it puts their screens together and starts them. */
import type { LateSection } from '../manager/frame/lazy-section.tsx';
import { showView } from '../manager/frame/navigation.ts';
import { on } from '../manager/frame/page-events.ts';
import { AgentsScreen } from './AgentsScreen.tsx';
import { listFolders } from './native-agent-panel/folder/list-folders.ts';
import { ModelsScreen } from './native-agent-panel/ModelsScreen.tsx';
import { ModelsSetting } from './native-agent-panel/ModelsSetting.tsx';
import { startModelSettings } from './native-agent-panel/start.ts';
import { PreviewSetting } from './native-agent-preview/PreviewSetting.tsx';
import { loadPreview } from './native-agent-preview/preview.ts';

export const agentPanels: LateSection = {
  screens: { nativeAgents: AgentsScreen, nativeModels: ModelsScreen },
  SettingsEntry: () => (
    <>
      <PreviewSetting />
      <ModelsSetting />
    </>
  ),
  start() {
    startModelSettings();
    on('vextal:return-to-agent', () => showView('nativeAgents'));
  },
  load: () => Promise.all([loadPreview(), listFolders()]),
};
