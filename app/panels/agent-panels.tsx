/** The entry of the agent panels' own script: it puts their screens together and starts them. */
import type { LateSection } from '../manager/frame/lazy-section.tsx';
import { AgentsScreen } from './AgentsScreen.tsx';
import { listFolders } from './native-agent-panel/folder/list-folders.ts';
import { ModelsScreen } from './native-agent-panel/ModelsScreen.tsx';
import { ModelsSetting } from './native-agent-panel/ModelsSetting.tsx';
import { startModelSettings } from './native-agent-panel/start.ts';
import { PreviewSetting } from './native-agent-preview/PreviewSetting.tsx';
import { loadPreview } from './native-agent-preview/preview.ts';
import { hasUnsent } from './native-device-panel/conversation/conversation-state.ts';
import { ActiveTaskLink } from './native-local-agents/agents/ActiveTaskLink.tsx';
import { flushDrafts } from './native-local-agents/drafts/close-flush.ts';
import { startTaskWorkspace } from './native-local-agents/start.ts';
import { TaskScreen } from './native-local-agents/TaskScreen.tsx';

export const agentPanels: LateSection = {
  screens: { nativeAgents: AgentsScreen, nativeModels: ModelsScreen, nativeAgent: TaskScreen },
  SidebarLink: ActiveTaskLink,
  SettingsEntry: () => (
    <>
      <PreviewSetting />
      <ModelsSetting />
    </>
  ),
  start() {
    startModelSettings();
    startTaskWorkspace();
  },
  load: () => Promise.all([loadPreview(), listFolders()]),
  // A message to a workflow's agent cannot be saved, only sent.
  saveDraft: async () => (await flushDrafts()) && !hasUnsent(),
};
