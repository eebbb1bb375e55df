import { type Message, recordsOf, trimmedOf } from '../../../../agent/cli/sessions/lines.ts';
import { oneLine } from '../../existing-tasks/texts.ts';
import { commandStep, type DetailEntry, editStep, isoTime, type Step, toolStep } from './entry.ts';

/** Takes the turns oldest first. */
export function codexEntries(turns: Message[], root: string): DetailEntry[] {
  return turns.flatMap(({ items, updatedAt, completedAt, createdAt, startedAt }) => {
    const at = isoTime(updatedAt ?? completedAt ?? createdAt ?? startedAt);
    return recordsOf(items).flatMap((item) => stepsOf(item, root).map((step) => ({ at, ...step })));
  });
}

function stepsOf(item: Message, root: string): Step[] {
  switch (item.type) {
    case 'userMessage': {
      const parts = recordsOf(item.content).flatMap(({ type, text }) => (type === 'text' && trimmedOf(text)) || []);
      const text = trimmedOf(item.text) ?? parts.join('\n\n');
      return text ? [{ kind: 'you', text }] : [];
    }
    case 'agentMessage': {
      const text = trimmedOf(item.text);
      return text ? [{ kind: 'agent', text }] : [];
    }
    case 'commandExecution':
      return [commandStep(item.command)];
    case 'fileChange': {
      const changes = recordsOf(item.changes).filter(({ path }) => oneLine(path));
      return changes.length > 0 ? changes.map(({ path }) => editStep(path, root)) : [toolStep('Edited files')];
    }
    case 'mcpToolCall':
    case 'webSearch':
      return [toolStep(`Used ${oneLine(item.tool) || item.type}`)];
    default:
      return [];
  }
}
