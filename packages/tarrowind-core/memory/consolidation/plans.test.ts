/*
 * Checks when two plans count as one, and what `consolidatePlans` then makes of them: the copy
 * that supplies the checklist, the plan that is archived for want of room, and the key each plan
 * gets.
 */
import { expect, test } from 'vitest';
import { consolidatePlans, plansSimilar } from './plans.ts';
import { item } from './testing/items.ts';

test.each([
  ['the same text', true, 'One', 'Text', 'Two', 'Text'],
  [
    'like headings, numbered or not',
    true,
    'Guest checkout',
    '## 1. Setup\n## 2) Build!',
    'Guest checkout plan v2',
    '## Setup\n### build',
  ],
  [
    'one title but other headings',
    false,
    'Implementation plan',
    '## Setup\n## Build',
    'Implementation plan',
    '## Setup\n## Ship',
  ],
  ['one title and too few headings to tell', true, 'Guest checkout', '## Setup\n## Build', 'guest checkout', '## Ship'],
  ['like titles and no headings', false, 'Guest checkout', 'One', 'Guest checkout plan', 'Two'],
  ['a title of one word', false, 'Plan', 'One', 'Plan', 'Two'],
])('two plans with %s are alike: %s', async (_, alike, titleA, bodyA, titleB, bodyB) => {
  const [a, b] = [item('claude:plan:a', titleA, bodyA), item('cursor:plan:b', titleB, bodyB)];
  expect(plansSimilar(a, b)).toBe(alike);
  // The whole pass has to agree with the comparison of the pair: one merged item if they are
  // alike, none if not.
  expect((await consolidatePlans([a, b])).merged).toBe(Number(alike));
});

test('a plan has the checklist of its newest copy, and the oldest plan beyond the cap is archived', async () => {
  const progress = (done: number) => ({ plan: { checklist: { total: 3, done }, overview: null, headings: [] } });
  // The two copies fold, so 22 items make 21 plans, one more than the 20 that get room. `p0` has
  // the lowest time, 1, and is the one to go.
  const { plans, archived } = await consolidatePlans([
    ...Array.from({ length: 20 }, (_, at) => item(`codex:plan:${at}`, `p${at}`, `text ${at}`, at + 1)),
    item('claude:plan:a', 'Guest checkout', 'Earlier', 25, progress(1)),
    item('cursor:plan:b', 'Guest checkout', 'Later', 26, progress(2)),
  ]);
  // The path names claude although cursor's copy is newer and supplies the checklist, so the key
  // does not follow the newest copy.
  expect(plans[0]).toMatchObject({
    path: 'plans/claude-guest-checkout.md',
    checklist: { done: 2 },
    copies: [{ host: 'cursor' }, { host: 'claude' }],
  });
  expect(archived.map(({ plan_key }) => plan_key)).toEqual(['codex-p0']);
});

test("a new plan of the same title does not take an older one's key", async () => {
  const items = [item('claude:plan:new', 'Plan', 'New', 2), item('claude:plan:old', 'Plan', 'Old', 1)];
  // The new plan comes first in the list and would have the key `claude-plan` as well, but the
  // stored key goes to its earlier owner and the newcomer gets the suffix.
  const { plans } = await consolidatePlans(items, { previousKeys: { 'claude:plan:old': 'claude-plan' } });
  expect(plans.map(({ body, plan_key }) => [body, plan_key])).toEqual([
    ['New', 'claude-plan-2'],
    ['Old', 'claude-plan'],
  ]);
});
