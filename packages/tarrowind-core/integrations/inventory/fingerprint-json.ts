import { isRecord } from '@tarrowind/shared/json.ts';

/**
 * One text for a value, whatever the order of its keys. Unlike in JSON, a key without a value stays.
 *
 * @example fingerprintJson({ b: undefined, a: [1] }) // '{"a":[1],"b":null}'
 */
export function fingerprintJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(fingerprintJson).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value ?? null);
  const members = Object.keys(value)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${fingerprintJson(value[key])}`);
  return `{${members.join(',')}}`;
}
