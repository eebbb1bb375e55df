/** Request bodies arrive as they were sent, and newer plugins send more than we know: nothing here ever fails. */

export type Fields = Record<string, unknown>;

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function isOptionalText(value: unknown): value is string | null | undefined {
  return value === undefined || value === null || typeof value === 'string';
}

export function isFiniteNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** Rounded down and at least 0, which is also what anything but a finite number gives. */
export function countOf(value: unknown): number {
  return isFiniteNumber(value) ? Math.max(0, Math.floor(value)) : 0;
}

export function isOneOf<Choice>(choices: readonly Choice[], value: unknown): value is Choice {
  return choices.includes(value as Choice);
}
