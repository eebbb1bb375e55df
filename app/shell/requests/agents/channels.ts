/** Joins the agent panels' requests to the engine and the desktop. Loaded only while the preview is on. */
import { createAgentChannels } from '@tarrowind/core/agent/service/window-channels/agent/channels.ts';
import { promptModelKey } from '@tarrowind/core/agent/service/window-channels/key-prompt.ts';
import { creditFundingBuiltIn } from '@tarrowind/shared/build-settings.ts';
import { requireEngine, type Shell } from '../../shell.ts';
import { approvalDialogs } from './approval-dialogs.ts';
import { agentWorkspaces, selectAgentWorkspace } from './workspaces.ts';

export function agentChannels(shell: Shell) {
  const agent = () => requireEngine(shell).nativeAgent;
  const { approveCredits, ...dialogs } = approvalDialogs(shell);
  return createAgentChannels({
    call: (key, request) => agent().nativeAgentRequest(key, request),
    readiness: (cwd) => agent().nativeAgentReadiness(cwd),
    projectCatalog: () => agent().nativeAgentProjectCatalog(),
    captureIntent: (cwd) => agent().captureNativeAgentIntent(cwd),
    workspaces: () => agentWorkspaces(shell),
    selectedWorkspace: () => shell.workspacePreferences.read(),
    selectWorkspace: (cwd) => selectAgentWorkspace(shell, cwd),
    revealFile: (path) => shell.desktop.opener.showFile(path),
    promptKey: () => promptModelKey(),
    ...dialogs,
    ...(creditFundingBuiltIn && { approveCredits }),
    platform: process.platform,
  });
}
