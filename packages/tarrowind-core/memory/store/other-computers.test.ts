import { cpSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { storeItemPicks } from '../actions/pick-items.ts';
import { fact, SyncScene, type TestComputer } from '../testing/sync-scene.ts';

/** Two computers, to which a cloud carries one checkout. */
async function setUp() {
  const scene = await SyncScene.start();
  const [a, b] = [scene.computer(), scene.computer()];
  b.ferylRoot = a.ferylRoot;
  const settle = async () => {
    for (const one of [a, b, a, b]) await one.sync();
  };
  const decisions = (one: TestComputer) => readFiles(join(one.home, '.config/vextal'));
  const files = () => [readFiles(a.ferylRoot, /^\.git\/|feryl-agents/), decisions(a), decisions(b)];
  const expectRest = async () => {
    const before = files();
    expect(await scene.changesAtRest(a, b)).toEqual([]);
    expect(files()).toEqual(before);
  };
  return { scene, a, b, settle, expectRest };
}

test('each goes by its own records, also when the other makes a choice before its first pass', async () => {
  const { scene, a, b, settle, expectRest } = await setUp();
  a.remember('testing', fact('a'));
  b.remember('testing', fact('b'));
  await a.sync();
  const { docs } = await a.state();
  await b.choose((state) => Object.assign(state, { skillsEnabled: false }));
  expect(await a.state()).toMatchObject({ docs, skillsEnabled: false });
  await settle();
  await expectRest();
  expect(await scene.liveTexts()).toEqual([fact('a'), fact('b')]);
});

test.for(['before', 'after'])(
  'what one leaves out %s the first pass of the other is so on both, until either includes it',
  async (when) => {
    const { scene, a, b, settle, expectRest } = await setUp();
    const key = a.remember('testing', fact('secret'));
    a.remember('MEMORY', `- ${fact(1)}\n- ${fact(2)}`);
    await a.sync();
    // The same text under another name, and another under the same.
    const copy = b.remember('copy', fact('secret'));
    b.remember('testing', fact('b'));
    b.remember('MEMORY', `- ${fact(2)}\n- ${fact(3)}`);
    if (when === 'after') await settle();
    const line = Object.keys((await a.state()).keys.memory).find((one) => one.includes('fact2')) as string;
    await storeItemPicks(a, [key, line], 'exclude');
    await settle();
    await expectRest();
    expect(await scene.liveTexts()).toEqual([fact(1), fact(3), fact('b')]);

    await storeItemPicks(b, [copy], 'include');
    await settle();
    await expectRest();
    expect(await scene.liveTexts()).toEqual([fact(1), fact(3), fact('b'), fact('secret')]);
  },
);

test('what both leave out while the cloud is out of reach is so on both afterwards', async () => {
  const scene = await SyncScene.start();
  const computers = [scene.computer(), scene.computer()] as const;
  const [a, b] = computers;
  const carry = () => {
    for (const [from, to] of [computers, computers.toReversed()] as [TestComputer, TestComputer][]) {
      const folder = join(from.ferylRoot, '.vextal');
      // Each writes only its own file.
      const { device_id } = JSON.parse(readFileSync(join(from.home, '.config/vextal/feryl-device.json'), 'utf8'));
      const names = readdirSync(folder).filter((name) => name.startsWith('feryl-agents'));
      for (const name of from === a ? ['feryl-agents.json'] : names.filter((one) => one.includes(device_id)))
        cpSync(join(folder, name), join(to.ferylRoot, '.vextal', name));
    }
  };
  await a.sync();
  cpSync(join(a.ferylRoot, '.vextal'), join(b.ferylRoot, '.vextal'), { recursive: true });
  await b.sync();
  carry();
  for (const one of computers) for (const name of ['x', 'y']) one.remember(name, fact(name));
  await storeItemPicks(a, ['claude:memory:custom/x.md'], 'exclude');
  await storeItemPicks(b, ['claude:memory:custom/y.md'], 'exclude');
  carry();
  for (const one of [a, b, a, b]) {
    await one.sync();
    carry();
  }
  expect(await scene.liveTexts()).toEqual([]);
  expect(await scene.documents()).toEqual([]);
});
