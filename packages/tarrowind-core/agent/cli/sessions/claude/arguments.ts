/*
 * Turns the options of a session into the command line for Claude Code and the text added to its
 * system prompt. The session id put here is the one that the connection then expects on the lines
 * it reads.
 */
import type { McpConfigFile } from '../../task-memory/claude-config.ts';
import { TASK_MEMORY_SERVER } from '../../task-memory/connection.ts';
import type { CliSessionOptions } from '../contract.ts';
import type { FolderTrust } from '../folder-trust.ts';
import { NEW_TASK, WORKING_RULES } from '../wording.ts';

export interface ClaudeStart {
  sessionId: string;
  trust: FolderTrust;
  withoutVariables: string[];
  memoryConfig: McpConfigFile | undefined;
}

export function claudeArguments(options: CliSessionOptions, { sessionId, trust, memoryConfig }: ClaudeStart): string[] {
  const { ownedThreadId, approvals, selection, memoryServer } = options;
  // Claude Code names a server's tool `mcp__server__tool`. The names are passed only together with
  // a configuration file.
  const tools = memoryServer?.tools.map((tool) => `mcp__${TASK_MEMORY_SERVER}__${tool}`) ?? [];
  // Each option is a list of its own: one that does not apply is empty and vanishes in `flat()`,
  // so no blank argument is passed.
  return [
    ['-p', ownedThreadId ? '--resume' : '--session-id', sessionId],
    ['--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
    ['--permission-mode', 'acceptEdits'],
    approvals ? ['--permission-prompt-tool', 'stdio'] : [],
    ['--append-system-prompt', [remoteTaskInstructions(options), ...trust.instructions].join(' ')],
    selection?.model ? ['--model', selection.model] : [],
    selection?.effort ? ['--effort', selection.effort] : [],
    trust.args,
    memoryConfig ? ['--mcp-config', memoryConfig.file, '--allowedTools', ...tools] : [],
  ].flat();
}

export function remoteTaskInstructions({ continuingExisting, approvals, approvalSurface }: CliSessionOptions): string {
  // Whatever is not 'tarrowind', undefined too, gets the phone's words. 'remotely ' brings its own
  // space, so the empty text in its place leaves no double space.
  const [remotely, sentTo, answeredFrom] =
    approvalSurface === 'tarrowind'
      ? ['', 'Vextal Tarrowind', 'Tarrowind']
      : ['remotely ', 'the owner’s phone', 'their phone'];
  return [
    continuingExisting ? `Its owner is continuing this task ${remotely}from Vextal.` : NEW_TASK,
    WORKING_RULES,
    approvals
      ? `Tools or actions that need approval are sent to ${sentTo} to allow or deny. If one is denied, explain what was blocked and continue safe work. Ask questions in your reply rather than with a question tool; the owner answers from ${answeredFrom}.`
      : 'Tools or actions that need approval are unavailable in this remote session; explain any blocked action and continue safe work.',
  ].join(' ');
}
