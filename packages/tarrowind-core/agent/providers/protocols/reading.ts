/** Takes members out of a provider's event. A schema for each of thousands of pieces would cost more than their JSON. */
import { isRecord } from '@tarrowind/shared/json.ts';
import type { JsonObject } from '../stream-accumulator.ts';

const NOTHING: JsonObject = Object.freeze({});

export function objectOf(value: unknown): JsonObject {
  return isRecord(value) ? value : NOTHING;
}

export function objectsOf(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.map(objectOf) : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function countOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : null;
}

/** Null when any of them is. */
export function sumOf(...counts: (number | null)[]): number | null {
  return counts.reduce((sum, count) => (sum === null || count === null ? null : countOf(sum + count)), 0);
}

export function requireIndex(value: unknown): number {
  const index = countOf(value);
  if (index === null) throw new Error('An index is missing.');
  return index;
}

export function requireObject(value: unknown): JsonObject {
  if (!isRecord(value)) throw new Error('An object is missing.');
  return value;
}

/** One answer is asked for; pieces of a second would be mixed into it. */
export function requireFirstCandidate({ index }: JsonObject): void {
  if (index !== undefined && index !== 0) throw new Error('There is more than one answer.');
}
