import { describe, expect, test } from 'vitest';
import type { z } from 'zod';
import { issuesOf } from './issues.ts';

/** New values by their dotted paths, such as `{ 'stages.0.key': 'A' }`. Undefined removes the member. */
export type Change = Record<string, unknown>;

/**
 * A change to the good value, then every issue that it causes, in order: none if it is accepted. An issue is written
 * "path: message", or as the message alone at the record itself. The message "*" stands for the validator's own words.
 */
export type Case = readonly [change: Change, ...issues: string[]];

/**
 * Tests that a record accepts its good value, and what it says to each change.
 *
 * @example
 * describeRecord('UploadHome', UploadHome, home, [
 *   [{ scope: 'project' }, 'only a project home has a project ID'],
 *   [{ account_id: 'me' }, 'account_id: *'],
 *   [{ more: 1 }, '*'],
 *   [{ scope: 'project', project_id: id }],
 * ]);
 */
export function describeRecord(name: string, schema: z.ZodType, good: unknown, cases: readonly Case[] = []): void {
  describe(name, () => {
    test('accepts a good value', () => expect(issuesOf(schema, good)).toEqual([]));

    for (const [change, ...expected] of cases) {
      test(`${Object.keys(change).join(', ')} → ${expected.join('; ') || 'accepted'}`, () => {
        const issues = schema.safeParse(changed(good, change)).error?.issues ?? [];
        const found = issues.map(({ path, message }, index) => {
          const place = path.length > 0 ? `${path.join('.')}: ` : '';
          return place + (expected[index] === `${place}*` ? '*' : message);
        });
        expect(found).toEqual(expected);
      });
    }
  });
}

/** A copy with the change made. Only what lies on the change's paths is copied. */
export function changed<T>(value: T, change: Change): T {
  return Object.entries(change).reduce((copy, [path, member]) => withMember(copy, path.split('.'), member) as T, value);
}

function withMember(parent: unknown, [key, ...rest]: string[], member: unknown): unknown {
  if (key === undefined) return member;
  if (typeof parent !== 'object' || parent === null) throw new Error(`The good value has nothing to hold "${key}".`);
  const copy = (Array.isArray(parent) ? [...parent] : { ...parent }) as Record<string, unknown>;
  copy[key] = withMember(copy[key], rest, member);
  if (copy[key] === undefined) delete copy[key];
  return copy;
}

/** Lists and objects inside each other, `depth` levels deep. */
export function deeplyNested(depth: number, innermost: unknown = null): unknown {
  let value = innermost;
  for (let level = depth; level > 0; level--) value = level % 2 === 1 ? { a: value } : [value];
  return value;
}
