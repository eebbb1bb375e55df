/** The checks that the resolver's and the inventory's replies have in common. */
import { isUuid } from '@tarrowind/shared/text/is-uuid.ts';
import { CONTEXT_KINDS, type ContextKind } from './context-document.ts';

/** The failure is a plain one: what the user reads is decided by the stage in which it happened. */
export function demand(condition: unknown, problem: string): asserts condition {
  if (!condition) throw new Error(problem);
}

export function isIdList(value: unknown): value is string[] {
  return Array.isArray(value) && value.every(isUuid) && new Set(value).size === value.length;
}

export function isContextKind(value: unknown): value is ContextKind {
  return CONTEXT_KINDS.some((kind) => kind === value);
}

export function isVersionNumber(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 1;
}
