/*
 * Gathers what Cursor tells of a tool call into one record and turns that record into a short
 * label. Each update is merged over the record known so far, so a label can grow more exact as
 * details arrive.
 */
import { fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import { commandOf, type Message, recordsOf, trimmedOf } from '../lines.ts';
import { shownPath } from '../wording.ts';

export interface CursorToolCall {
  title: string;
  kind: string;
  command?: string | undefined;
  path?: string | undefined;
  url?: string | undefined;
  mcpProvider?: string | undefined;
  mcpTool?: string | undefined;
}

/** What an approval calls each kind of tool. */
export const cursorToolKinds: ReadonlyMap<string, string> = new Map([
  ['execute', 'Shell'],
  ['edit', 'Edit'],
  ['delete', 'Delete'],
  ['move', 'Move'],
  ['read', 'Read'],
  ['search', 'Search'],
  ['fetch', 'Fetch'],
]);

/** Cursor tells of a call bit by bit. An input that names no tool server takes back what an earlier one named. */
export function cursorToolCallInfo(update: Message, known?: CursorToolCall): CursorToolCall {
  const input = fieldsOf(update.rawInput);
  const hasInput = isRecord(update.rawInput);
  // The first path that is not blank wins, with the reported location before the input's own
  // fields.
  const paths = [recordsOf(update.locations)[0]?.path, input.path, input.file_path, input.target_file];
  return {
    title: trimmedOf(update.title) ?? known?.title ?? 'a tool',
    kind: trimmedOf(update.kind) ?? known?.kind ?? 'other',
    command: commandOf(input.command) ?? known?.command,
    path: paths.map(trimmedOf).find(Boolean) ?? known?.path,
    url: trimmedOf(input.url) ?? known?.url,
    mcpProvider: hasInput ? trimmedOf(input.providerIdentifier) : known?.mcpProvider,
    mcpTool: hasInput ? trimmedOf(input.toolName) : known?.mcpTool,
  };
}

export function cursorToolLabel({ kind, command, path, url, ...call }: CursorToolCall, cwd: string): string {
  // Only backticks around the whole title go: `npm test` in backticks loses them, also when it
  // spans several lines.
  const title = call.title.replace(/^`(.*)`$/s, '$1');
  switch (kind) {
    case 'execute':
      return `Run: ${command ?? title}`;
    case 'edit':
    case 'delete':
    case 'read':
      return path ? `${cursorToolKinds.get(kind)} ${shownPath(path, cwd)}` : title;
    case 'fetch':
      return url ? `Fetch ${url}` : title;
    default:
      // Moves and searches end here too, so their label comes from the title even when a path is
      // known.
      return `Use ${title}`;
  }
}
