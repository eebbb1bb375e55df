import { agentRequests } from '@tarrowind/core/agent/service/requests/request-names.ts';
import type { AgentTable } from '@tarrowind/core/agent/service/requests/table.ts';
import { isRecord } from '@tarrowind/shared/json.ts';
import { area, ask, asksOf, reply } from '../define.ts';

export interface AgentPreviewState {
  enabled: boolean;
  /** Whether it was enabled when the app started. */
  active: boolean;
  restartRequired: boolean;
}

export const agentPreview = area('agent-preview', {
  preview: ask<[], AgentPreviewState>({ name: 'get' }),
  setPreview: ask<[enabled: boolean], AgentPreviewState>({ name: 'set' }),
  restartPreview: ask<[], { restarting: boolean }>({ name: 'restart' }),
});

/** What the shell itself does for the agent panels. */
export const agentPage = area('agent-page', {
  /** Whether any task works or waits for an approval. It asks no service and loads nothing. */
  hasActiveTasks: ask<[], boolean>(),
  copyText: ask<[text: string], { copied: true }>(),
  /**
   * The window is about to close: the callback saves the task draft. Only a result whose `saved` is exactly true counts
   * as saved; a callback that fails does not.
   */
  onFlushLocalView: reply<{ saved: boolean }, { accepted: boolean }>((requestId, result) => [
    { requestId, saved: isRecord(result) && result.saved === true },
  ]),
});

export const agent = area('agent', asksOf<AgentTable, typeof agentRequests>(agentRequests));
