/** The lines of a task that begin with one of these verbs and a colon. A task without any is only repeated. */
export function taskSteps(text: string, verbs: string[]): { verb: string; rest: string }[] {
  const task = unwrapped(text);
  const lines = [...task.matchAll(new RegExp(`^(${verbs.join('|')}): *(.*)$`, 'gm'))];
  if (lines.length === 0) return [{ verb: 'say', rest: `I read: ${task.trim().slice(0, 500)}` }];
  return lines.map(([, verb = '', rest = '']) => ({ verb, rest }));
}

/** A workflow step wraps its task in a record. */
function unwrapped(text: string): string {
  return text.startsWith('{"kind":"approved_native_workflow_step"') ? (JSON.parse(text).input?.task ?? text) : text;
}
