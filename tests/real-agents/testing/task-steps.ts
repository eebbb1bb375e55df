/**
 * What the loopback model does next. As with the stand-in agents, the task says it, one step a line: `say: text`,
 * `run: command`, `serve: command` in the background, `write: path = text`, `tool: name {json}`, `wait: seconds`, and
 * `call: [namespace.]name {json}` for one of the agent's own tools. At `end: limit`, it refuses to go on. The model has no
 * memory: it counts the results that came since the task.
 */
import type { Wire } from '@tarrowind/stand-ins/agents/sessions/client.ts';

export interface Step {
  verb: string;
  rest: string;
}

export interface ToolCall {
  namespace?: string | undefined;
  name: string;
  input: object;
}

const STEP = /^(say|run|serve|write|tool|call|wait|end): (.*)$/gm;

export function nextStep(request: Wire): Step | undefined {
  const items: Wire[] = request.input ?? request.messages ?? [];
  const task = items.findLastIndex((item) => stepsOf(item).length > 0);
  return task < 0 ? undefined : stepsOf(items[task])[items.slice(task + 1).filter(isResult).length];
}

export function callOf({ verb, rest }: Step, isCodex: boolean): ToolCall | undefined {
  const reason = 'The task asks for it.';
  if (verb === 'run') {
    const leavingTheSandbox = { cmd: rest, sandbox_permissions: 'require_escalated', justification: reason };
    return isCodex
      ? { name: 'exec_command', input: leavingTheSandbox }
      : { name: 'Bash', input: { command: rest, description: reason } };
  }
  if (verb === 'serve') {
    return isCodex
      ? { name: 'exec_command', input: { cmd: rest, yield_time_ms: 500 } }
      : { name: 'Bash', input: { command: rest, description: reason, run_in_background: true } };
  }
  if (verb === 'write') {
    const [path, text = ''] = rest.split(' = ');
    const cmd = `apply_patch <<'END'\n*** Begin Patch\n*** Add File: ${path}\n+${text}\n*** End Patch\nEND`;
    return isCodex
      ? { name: 'exec_command', input: { cmd } }
      : { name: 'Write', input: { file_path: path, content: `${text}\n` } };
  }
  if (verb !== 'tool' && verb !== 'call') return undefined;
  const [, namespace, name = '', json] = /^(?:(\w+)\.)?(\w+) ?(.*)$/.exec(rest) ?? [];
  const input = JSON.parse(json || '{}');
  if (verb === 'call') return { namespace, name, input };
  return isCodex ? { namespace: 'mcp__vextal_task', name, input } : { name: `mcp__vextal_task__${name}`, input };
}

function stepsOf({ role, type, content }: Wire): Step[] {
  if (role !== 'user' && type !== 'agent_message') return [];
  const parts: Wire[] = typeof content === 'string' ? [{ text: content }] : (content ?? []);
  const tasks = parts.map((part) => [...(part.text ?? part.encrypted_content ?? '').matchAll(STEP)]);
  return tasks.findLast((steps) => steps.length > 0)?.map(([, verb, rest]) => ({ verb, rest })) ?? [];
}

function isResult({ type, content }: Wire): boolean {
  return type?.endsWith('_output') || content?.some?.((part: Wire) => part.type === 'tool_result');
}
