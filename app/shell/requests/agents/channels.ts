/** Joins the agent panels' requests to the engine and the desktop. Loaded only while the preview is on. */
import { createAgentChannels } from '@tarrowind/core/agent/service/requests/channels.ts';
import { promptModelKey } from '@tarrowind/core/agent/service/requests/key-prompt.ts';
import { creditFundingBuiltIn } from '@tarrowind/shared/build-settings.ts';
import { requireEngine, type Shell } from '../../shell.ts';
import { approvalDialogs } from './approval-dialogs.ts';
import { agentWorkspaces, selectAgentWorkspace, selectedAgentWorkspace } from './workspaces.ts';

export function agentChannels(shell: Shell) {
  const agent = () => requireEngine(shell).nativeAgent;
  const { approveCredits, ...dialogs } = approvalDialogs(shell);
  return createAgentChannels({
    // The engine carries the service's answers without knowing them.
    call: (key, request) => agent().nativeAgentRequest(key, request) as never,
    readiness: (cwd) => agent().nativeAgentReadiness(cwd),
    projectCatalog: () => agent().nativeAgentProjectCatalog(),
    captureIntent: (cwd) => agent().captureNativeAgentIntent(cwd),
    workspaces: () => agentWorkspaces(shell),
    selectedWorkspace: () => selectedAgentWorkspace(shell),
    selectWorkspace: (cwd) => selectAgentWorkspace(shell, cwd),
    revealFile: (path) => shell.desktop.opener.showFile(path),
    promptKey: () => promptModelKey(),
    ...dialogs,
    ...(creditFundingBuiltIn && { approveCredits }),
    platform: process.platform,
  });
}
