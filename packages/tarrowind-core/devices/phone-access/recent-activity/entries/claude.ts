import { fieldsOf } from '@tarrowind/shared/json.ts';
import { type Message, recordsOf, textOf, trimmedOf } from '../../../../agent/cli/sessions/lines.ts';
import { promptText } from '../../existing-tasks/claude/transcript-state.ts';
import { oneLine } from '../../existing-tasks/texts.ts';
import { commandStep, type DetailEntry, displayPath, editStep, isoTime, type Step, toolStep } from './entry.ts';

export function claudeEntries(records: Message[], root: string): DetailEntry[] {
  return records
    .filter(({ isSidechain, isMeta }) => isSidechain !== true && isMeta !== true)
    .flatMap((record) => stepsOf(record, root).map((step) => ({ at: isoTime(record.timestamp), ...step })));
}

function stepsOf(record: Message, root: string): Step[] {
  if (record.type === 'user') {
    const text = promptText(record);
    return text ? [{ kind: 'you', text }] : [];
  }
  if (record.type !== 'assistant') return [];
  return recordsOf(fieldsOf(record.message).content).flatMap((part): Step | [] => {
    const text = part.type === 'text' && trimmedOf(part.text);
    if (text) return { kind: 'agent', text };
    const name = part.type === 'tool_use' && oneLine(part.name);
    return name ? claudeToolEntry(name, fieldsOf(part.input), root) : [];
  });
}

function claudeToolEntry(name: string, input: Message, root: string): Step {
  switch (name) {
    case 'Bash':
    case 'BashOutput':
      return commandStep(input.command);
    case 'Edit':
    case 'Write':
    case 'NotebookEdit':
    case 'MultiEdit':
      return editStep(input.file_path, root);
    case 'Read':
    case 'NotebookRead':
      return toolStep(`Read ${displayPath(input.file_path, root) || 'a file'}`);
    case 'Grep':
    case 'Glob': {
      const pattern = oneLine(input.pattern);
      return toolStep(pattern ? `Searched for ${pattern}` : 'Searched the project');
    }
    case 'Agent':
    // In older transcripts.
    case 'Task': {
      const description = oneLine(input.description);
      return toolStep(description ? `Ran a subagent: ${description}` : 'Ran a subagent');
    }
    case 'WebFetch':
    case 'WebSearch': {
      const host = URL.parse(textOf(input.url) ?? '')?.host;
      return toolStep(`Looked up ${host || oneLine(input.query) || 'something on the web'}`);
    }
    default:
      return toolStep(`Used ${name}`);
  }
}
