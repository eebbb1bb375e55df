/** The entry of the agent panels' own script: it puts their screens together and starts them. */
import type { LateSection } from '../manager/frame/lazy-section.tsx';
import { AgentsScreen } from './AgentsScreen.tsx';
import { hasUnsent } from './devices/conversation/conversation-state.ts';
import { listFolders } from './models/folder/list-folders.ts';
import { ModelsScreen } from './models/ModelsScreen.tsx';
import { ModelsSetting } from './models/ModelsSetting.tsx';
import { startModelSettings } from './models/start.ts';
import { PreviewSetting } from './preview/PreviewSetting.tsx';
import { loadPreview } from './preview/preview.ts';
import { ActiveTaskLink } from './tasks/agents/ActiveTaskLink.tsx';
import { flushDrafts } from './tasks/drafts/close-flush.ts';
import { startTaskWorkspace } from './tasks/start.ts';
import { TaskScreen } from './tasks/TaskScreen.tsx';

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
