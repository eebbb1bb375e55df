/** Takes members out of a provider's event. A schema for each of thousands of pieces would cost more than their JSON. */
import { countOrNull, fieldsOf, isRecord } from '@tarrowind/shared/json.ts';
import type { WireObject } from '../stream-accumulator.ts';

export function objectsOf(value: unknown): WireObject[] {
  return Array.isArray(value) ? value.map(fieldsOf) : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** A call's arguments, which some servers send as the object itself. */
export function jsonTextOf(value: unknown): string {
  return isRecord(value) ? JSON.stringify(value) : textOf(value);
}

/** Null when any of them is. */
export function sumOf(...counts: (number | null)[]): number | null {
  return counts.reduce((sum, count) => (sum === null || count === null ? null : countOrNull(sum + count)), 0);
}

export function requireIndex(value: unknown): number {
  const index = countOrNull(value);
  if (index === null) throw new Error('An index is missing.');
  return index;
}

export function requireObject(value: unknown): WireObject {
  if (!isRecord(value)) throw new Error('An object is missing.');
  return value;
}

/** One answer is asked for; pieces of a second would be mixed into it. */
export function requireFirstCandidate({ index }: WireObject): void {
  if (index !== undefined && index !== 0) throw new Error('There is more than one answer.');
}
