import { fieldsOf } from '@tarrowind/shared/json.ts';
import { firstUnits } from '@tarrowind/shared/text/cut-text.ts';
import { commandOf, type Message, textOf, trimmedOf } from '../lines.ts';
import { shownPath } from '../wording.ts';

export const claudeToolName = (name: unknown) => firstUnits(textOf(name) || 'a tool', 120);

/** The progress line for a tool that Claude Code uses. */
export function claudeToolStatus({ name, input }: Message): string {
  const { command } = fieldsOf(input);
  if (name === 'Bash' && typeof command === 'string') return `Running: ${firstUnits(command, 1200)}`;
  return `Using ${claudeToolName(name)}`;
}

/** What the owner is asked to allow. */
export function claudeToolSummary(tool: string, input: Message, cwd: string): string {
  const ofFile = (verb: string, path = trimmedOf(input.file_path)) =>
    `${verb} ${path ? shownPath(path, cwd) : 'a file'}`;
  const [command, query] = [commandOf(input.command), trimmedOf(input.query)];
  switch (tool) {
    case 'Bash':
      return command ? `Run: ${command}` : 'Run a shell command';
    case 'Write':
    case 'Read':
      return ofFile(tool);
    case 'Edit':
    case 'MultiEdit':
    case 'NotebookEdit':
      return ofFile('Edit', trimmedOf(input.file_path) ?? trimmedOf(input.notebook_path));
    case 'WebFetch':
      return `Fetch ${trimmedOf(input.url) ?? 'a web page'}`;
    case 'WebSearch':
      return query ? `Search the web for “${query}”` : 'Search the web';
    default:
      return `Use ${tool.replace(/^mcp__(.+?)__(.+)$/, '$2 ($1)')}`;
  }
}
