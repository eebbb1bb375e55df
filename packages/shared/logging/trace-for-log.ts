import { errorCode } from '../errors.ts';
import { fieldsOf } from '../json.ts';

/** Of our own code: where Node or a package had come to says little. The function may have no name. */
const OWN_FRAME =
  /^ +at (?:async )?(?:.*?([\w$#.<>]+)(?: \[as .*\])? \()?(?:file:\/\/)?\/(?!.*\/node_modules\/).*\/([\w.-]+:\d+):\d+\)?$/m;

/**
 * Why something failed, without its message: that may quote a task, or be the same for every cause. Gives the codes of
 * the failure and its causes, and the function that it began in.
 *
 * @example traceForLog(failure) // 'unavailable, NATIVE_DEVICE_CHANGED in assertPeer, sessions.ts:57'
 */
export function traceForLog(failure: unknown): string {
  const chain: Error[] = [];
  for (let next = failure; next instanceof Error; next = next.cause) chain.push(next);
  const origin = chain.at(-1);
  if (!origin) return 'no error';
  const codes = chain.map((error) => errorCode(error) ?? statusOf(error) ?? (error === origin && error.name));
  const [, name, place] = OWN_FRAME.exec(framesOf(origin)) ?? [];
  const where = [name, place].filter(Boolean).join(', ');
  return [...new Set(codes.filter(Boolean))].join(', ') + (where && ` in ${where}`);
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
