import { allPlays } from '@tarrowind/stand-ins/models/plays/all-plays.ts';
import { expect, test } from 'vitest';
import {
  allow,
  CLI_CONTEXT,
  childOn,
  parentOn,
  startComputer,
  startFamily,
  startGranted,
  toldToService,
  WAIT,
} from '../testing/family.ts';

test('on two computers design comes before engineering, and the parent’s receipt comes last', async () => {
  const first = await startComputer();
  const parent = await parentOn(first);
  const second = await first.secondComputer();
  for (const persona of ['developer', 'ux-designer']) await allow(parent, await childOn(second, persona));

  // The developer is asked for twice on purpose. The first request comes before any design is
  // consumed and is refused; the second is the same stage after the designer's result was taken,
  // and passes.
  const { stage } = await startGranted(parent, [
    'delegate: developer = say: too early',
    'delegate: ux-designer = say: marzipan',
    'delegate: developer = say: nougat',
  ]);
  const { text, execution } = await stage.result(WAIT.timeout);
  expect(execution.status).toBe('completed');
  expect(text).toContain('developer (refused): Ordered delivery violation: cannot request engineering before');
  expect(text).toContain('ux-designer (consumed): marzipan');
  expect(text).toContain('developer (consumed): nougat');

  // Three requests but two children: the refused one is answered on the parent's computer and is
  // not dispatched.
  const children = await first.standIn.read('grantedChildren');
  expect(
    children.map(({ claim: { policy }, ended }) => [policy.recipient.persona_id, policy.transport, ended]),
  ).toEqual([
    ['ux-designer', 'paired_native', 'consumed'],
    ['developer', 'paired_native', 'consumed'],
  ]);
  // The segment before `result` in each path is the handoff's id, so this compares the sequence of
  // receipts: both children first, then the parent's own stage.
  const receipts = await first.standIn.requests({ path: '/workflow-handoffs/*/result' });
  expect(receipts.map(({ path }) => path.split('/').at(-2))).toEqual([
    ...children.map(({ handoff_id }) => handoff_id),
    stage.handoffId,
  ]);
  expect(await toldToService(first, /marzipan|nougat/)).toEqual([]);
});

test('a coding CLI and its child on one computer exchange task and result past the service', async () => {
  const family = await startFamily('codex');
  const { stage } = await startGranted(family.parent, ['delegate: developer = say: marzipan']);
  expect((await stage.result(WAIT.timeout)).text).toContain('developer (consumed): marzipan');
  const [child] = await family.standIn.read('grantedChildren');
  // On one computer the handoff holds only markers, with hashes in place of the text. The task and
  // the result themselves pass through the local store.
  const { handoff } = await family.standIn.workflows.stage(child!.handoff_id);
  expect(handoff).toMatchObject({ input: { native_local_child: {} }, output: { native_local_result: {} } });
  expect(await toldToService(family, /marzipan/)).toEqual([CLI_CONTEXT]);
});

// Each of the three instructions meets a different limit, and the parent must still complete.
test('a task that is too long, a long answer and a spent budget cost the parent nothing but that child', async () => {
  const family = await startFamily('model', { maxTaskBytes: 6000, maxResultBytes: 4000 });
  // The first task has 3000 letters of two bytes each, so with `say: ` it takes 6005 bytes and
  // exceeds 6000, though it has far fewer characters. The second fits as a task at about 5000
  // bytes, but its answer exceeds 4000 and is shortened. The third finds the budget spent: one
  // turn of five is used, and the remaining four cannot cover the five that a child reserves.
  const { stage } = await startGranted(
    family.parent,
    [
      `delegate: developer = say: ${'é'.repeat(3000)}`,
      `delegate: developer = say: ${'long '.repeat(1000)}`,
      'delegate: developer = say: more',
    ],
    { delegation_budget: { turns: { ceiling: 5, per_child: 5 } } },
  );
  const { text, execution } = await stage.result(WAIT.timeout);
  expect(text).toContain('The original automatic native child needs attention.');
  expect(text).toMatch(/\(consumed\): long long .*\n\n\[Vextal\] This result was shortened/);
  // One task of eight shows that the oversized task was turned away before it could reserve
  // anything.
  expect(text).toContain('has no room for another child task: 1 of 8 tasks · 1 of 5 turns delegated.');
  expect(execution).toMatchObject({
    status: 'completed',
    value: { guardNotices: [{ kind: 'delegation_refused', limit: 'turns' }] },
  });
  expect(await family.standIn.read('grantedChildren')).toMatchObject([{ usage: { turns: 1 } }]);
});

test('a coding CLI can be the child of a model on its own computer', async () => {
  const computer = await startComputer();
  const parent = await parentOn(computer);
  await allow(parent, await childOn(computer, 'developer', { agent: 'codex' }));
  const { stage } = await startGranted(parent, ['delegate: developer = say: marzipan']);
  expect((await stage.result(WAIT.timeout)).text).toContain('developer (consumed): marzipan');
});

test('a parent may give one child the same instruction for many files, as long as each answer is new', async () => {
  const found: Record<string, string> = {
    cart: 'Vouchers are counted twice',
    login: 'Wrong passwords are logged',
    search: 'Umlauts never match',
    stock: 'Nothing found',
  };
  // The answer depends on the file named in the task: `src/cart.ts` captures `cart` and yields the
  // answer about vouchers. A task without such a path makes the play throw.
  const reviews = ({ task }: { task: string }) => ({ text: found[/src\/(\w+)\.ts/.exec(task)![1]!]! });
  const computer = await startComputer({ plays: { ...allPlays, reviews } });
  const parent = await parentOn(computer);
  await allow(parent, await childOn(computer, 'developer', { agent: await computer.saveRoleModel('reviews') }));
  // The long shared wording makes the four tasks nearly equal, so they look like repeats to the
  // exchange monitor. Only the differing answers, which go to the same monitor under the same
  // policy, show that the exchange still moves on.
  const instructions = Object.keys(found).map(
    (file) =>
      `delegate: developer = Read src/${file}.ts, look for the worst defect that a customer could meet while buying, and name it in one short sentence.`,
  );
  const { text, execution } = await (await startGranted(parent, instructions)).stage.result(WAIT.timeout);
  expect(execution.status).toBe('completed');
  for (const answer of Object.values(found)) expect(text).toContain(answer);
});
