/** The step `delegate: persona = task`, as a model and a coding agent both take it. */

/** What the tools answer. */
// biome-ignore lint/suspicious/noExplicitAny: read as loosely as an agent would
type Answer = Record<string, any>;

/** Yields each tool call and gets its result. Returns what to say. */
export function* delegation(step: string): Generator<{ name: string; input: object }, string, Answer> {
  const [, persona = step, task = ''] = /^(.*?) *= *(.*)$/.exec(step) ?? [];
  const { grantedAgents = [], targets = [] } = yield { name: 'list_native_child_agents', input: {} };
  const target =
    grantedAgents.find((agent: Answer) => agent.persona.id === persona)?.target ??
    targets.find((other: Answer) => other.persona_id === persona);
  if (!target) return `No ${persona} is on offer.`;

  const name = 'delegate_native_task';
  let reply = yield { name, input: { action: 'request', target, task } };
  while (reply.nextAction === 'observe')
    reply = yield { name, input: { action: 'observe', requestId: reply.requestId } };
  const told = reply.text ?? reply.execution?.value.text ?? reply.message ?? JSON.stringify(reply);
  return `${persona} (${reply.status ?? 'failed'}): ${told}`;
}
