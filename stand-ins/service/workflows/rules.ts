/** The small words in which the workflow endpoints state their rules. */
import { Refusal } from '../http/route.ts';

/** Else 409, with the reason. */
export function need(condition: unknown, reason: string): asserts condition {
  if (!condition) throw new Refusal(409, 'conflict', reason);
}

export function isAhead(time: string | null): boolean {
  return time !== null && Date.parse(time) > Date.now();
}

export function inSeconds(seconds: number): string {
  return new Date(Date.now() + seconds * 1000).toISOString();
}
