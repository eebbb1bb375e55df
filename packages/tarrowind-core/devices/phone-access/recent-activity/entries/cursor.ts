import { fieldsOf } from '@tarrowind/shared/json.ts';
import { type Message, recordsOf, textOf } from '../../../../agent/cli/sessions/lines.ts';
import { oneLine } from '../../existing-tasks/texts.ts';
import { commandStep, type DetailEntry, editStep, type Step, toolStep } from './entry.ts';

/** Cursor tells its messages in pieces, and no times. */
export function cursorEntries(updates: Message[], root: string): DetailEntry[] {
  const steps: Step[] = [];
  for (const update of updates) {
    const step = update.sessionUpdate === 'tool_call' ? callStep(update, root) : pieceOf(update);
    const before = steps.at(-1);
    if (step && step.kind !== 'tool' && step.kind === before?.kind) before.text += step.text;
    else if (step) steps.push(step);
  }
  return steps.map((step) => ({ at: null, ...step, text: step.text.trim() })).filter(({ text }) => text);
}

function pieceOf({ sessionUpdate, content }: Message): Step | undefined {
  const { type, text } = fieldsOf(content);
  if (type !== 'text' || typeof text !== 'string') return undefined;
  if (sessionUpdate === 'user_message_chunk') return { kind: 'you', text };
  return sessionUpdate === 'agent_message_chunk' ? { kind: 'agent', text } : undefined;
}

function callStep(call: Message, root: string): Step | undefined {
  const input = fieldsOf(call.rawInput);
  const title = oneLine(textOf(call.title)?.replace(/^`(.*)`$/s, '$1'));
  const path = oneLine(recordsOf(call.locations)[0]?.path) || oneLine(input.path);
  if (call.kind === 'execute') return commandStep(oneLine(input.command) || title);
  if (call.kind === 'edit' && path) return editStep(path, root);
  return title ? toolStep(`Used ${title}`) : undefined;
}
