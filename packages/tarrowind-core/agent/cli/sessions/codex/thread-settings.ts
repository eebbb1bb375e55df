/*
 * Builds the settings object for a Codex thread from the session's options. `threadSettings` joins
 * the developer instructions into one string and, if there is a memory server, adds its entry
 * under a config key that contains the server's name.
 */
import { TASK_MEMORY_SERVER, type TaskMemoryConnection } from '../../task-memory/connection.ts';
import type { CliSessionOptions } from '../contract.ts';
import { NEW_TASK, WORKING_RULES } from '../wording.ts';

/** What a thread is started or resumed with. */
export function threadSettings(options: CliSessionOptions, moreInstructions: string[]): object {
  const { cwd, selection, memoryServer } = options;
  // Without a selection or a memory server, `model` and `config` are undefined, and JSON drops
  // such keys.
  return {
    cwd,
    model: selection?.model,
    sandbox: 'workspace-write',
    approvalPolicy: 'on-request',
    approvalsReviewer: 'user',
    developerInstructions: [instructions(options), ...moreInstructions].join(' '),
    config: memoryServer && { [`mcp_servers.${TASK_MEMORY_SERVER}`]: toolServer(memoryServer) },
  };
}

function instructions({ continuingExisting, approvals }: CliSessionOptions): string {
  // `approvals` must match how requests are really handled, since the agent is told here either to
  // wait or to carry on.
  return [
    continuingExisting ? 'Its owner is now continuing this existing task remotely from Vextal.' : NEW_TASK,
    WORKING_RULES,
    approvals
      ? 'Additional permission requests are reviewed in Tarrowind or its paired remote client. Wait for the owner’s decision before performing the requested action.'
      : 'Requests for additional permissions are not supported by this remote client; explain any blocked action and continue safe work.',
  ].join(' ');
}

function toolServer({ url, token, tools }: TaskMemoryConnection): object {
  return {
    url,
    http_headers: { Authorization: `Bearer ${token}` },
    required: true,
    enabled_tools: tools,
    tool_timeout_sec: 120,
    default_tools_approval_mode: 'approve',
  };
}
