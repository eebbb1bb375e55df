import { errorCode } from '../errors.ts';
import { fieldsOf } from '../json.ts';

/** A function of our own code that has a name. Where Node or a package had come to says little. */
const OWN_FRAME = /^ +at .*?(?:Object\.)?([\w$#.]+)(?: \[as .*\])? \((?:file:\/\/)?\/(?!.*\/node_modules\/).*\)$/gm;
/** The first may only make the refusal, for one that refuses. */
const MOST_NAMES = 4;

/**
 * Why something failed, without its message: that may quote a task, or be the same for every cause. Gives the codes of
 * the failure and its causes, and the functions that it came from, the innermost first.
 *
 * @example traceForLog(failure) // 'NATIVE_DEVICE_CHANGED in need < peer < assertPeer < assertStands'
 */
export function traceForLog(failure: unknown): string {
  const chain: Error[] = [];
  for (let next = failure; next instanceof Error; next = next.cause) chain.push(next);
  const origin = chain.at(-1);
  if (!origin) return 'no error';
  const codes = chain.map((error) => errorCode(error) ?? statusOf(error) ?? (error === origin && error.name));
  const names = Array.from(framesOf(origin).matchAll(OWN_FRAME), ([, name]) => name);
  const way = names.length > 0 ? ` in ${names.slice(0, MOST_NAMES).join(' < ')}` : '';
  return [...new Set(codes.filter(Boolean))].join(', ') + way;
}

function statusOf(error: Error): number | undefined {
  const { status } = fieldsOf(error);
  return typeof status === 'number' ? status : undefined;
}

/** The stack begins with the message, and that may quote another stack. */
function framesOf({ stack = '', message }: Error): string {
  const at = stack.indexOf(message);
  return at < 0 ? '' : stack.slice(at + message.length);
}
