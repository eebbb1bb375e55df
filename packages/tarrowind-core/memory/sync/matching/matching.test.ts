import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fact, projectId, SyncScene, type TestComputer } from '../../testing/sync-scene.ts';

/**
 * Long on purpose: with one word added, far more than half of the words are still shared, which
 * `hasPlanText` asks for.
 */
const STORY = 'Run the migrations before deploying to staging, because the health check queries the newest table';

async function setUp() {
  const scene = await SyncScene.start();
  const [a, b] = [scene.computer(), scene.computer()];
  const expectRest = async () => expect(await scene.changesAtRest(a, b)).toEqual([]);
  return { scene, standIn: scene.standIn, a, b, expectRest };
}

test('different texts under one key get a document each, also after a computer has lost its records', async () => {
  const { scene, a, b, expectRest } = await setUp();
  for (const [index, computer] of [a, b].entries()) {
    computer.remember('setup', fact(index));
    computer.plan('p', `# Implementation plan\n\n## One${index}\n\n## Two${index}`);
    // Syncing within the loop puts the first computer's documents on the service before the second
    // one picks its keys. So `setup` is taken by then, and the second note becomes `setup-2`.
    await computer.sync();
  }
  await expectRest();
  expect((await scene.documents()).map(({ path }) => path?.replace(/-[0-9a-f]{8}/, ''))).toEqual([
    'memory/setup.md',
    'plans/cursor-implementation-plan.md',
    'memory/setup-2.md',
    'plans/cursor-implementation-plan-2.md',
  ]);
  // Without its state file this computer has no record to match by, so it must find its documents
  // by their text.
  rmSync(join(b.ferylRoot, '.vextal/feryl-agents.json'));
  await expectRest();
});

test("a new plan takes another one's document only if it has some of its text", async () => {
  // All plans here share one title and one heading, so only the last line can tell them apart.
  const { scene, a, b, expectRest } = await setUp();
  const write = (computer: TestComputer, name: string, text: string) =>
    computer.plan(name, `# Implementation plan\n\n## Goal\n${text}`);
  const remove = (name: string) => rmSync(join(a.ferylRoot, `.cursor/plans/${name}.plan.md`));
  const texts = async () => (await scene.liveTexts('plan')).map((text) => text.split('\n').at(-1));
  write(a, 'first', STORY);
  await a.sync();
  remove('first');
  write(a, 'renamed', `${STORY} grows`);
  await a.sync();
  expect(await texts()).toEqual([`${STORY} grows`]);

  remove('renamed');
  write(a, 'second', 'A new front page with one large picture');
  write(b, 'third', 'Fewer colors in each of the charts');
  await a.sync();
  await b.sync();
  // The deleted plan's document keeps its text, as neither new plan shares enough words with it to
  // take it over.
  expect(await texts()).toEqual([
    'A new front page with one large picture',
    'Fewer colors in each of the charts',
    `${STORY} grows`,
  ]);
  await expectRest();
});

test('a note added by hand that says the same gains the source, and keeps its text', async () => {
  const { scene, standIn, a, expectRest } = await setUp();
  const custom = { vextal_feryl: true, vextal_origin: 'note', mine: 1 };
  const note = {
    project_id: projectId,
    kind: 'memory',
    title: 'Mine',
    path: 'memory/mine.md',
    source: 'sync',
  } as const;
  await standIn.seed('documents', { ...note, body: STORY, custom });
  a.remember('staging deploys', `${STORY} too`, -5);
  expect(await a.sync()).toMatchObject({ notes: [{ state: 'frozen', path: note.path }], suggestions: { length: 1 } });
  // The foreign field `mine` must survive when the hosts are added.
  expect(await scene.documents()).toMatchObject([{ body: STORY, custom: { ...custom, vextal_hosts: ['claude'] } }]);
  await expectRest();
});

test('two skills of one name keep their documents through every edit', async () => {
  const { scene, a, expectRest } = await setUp();
  for (let round = 0; round < 4; round++) {
    a.skill('.claude/skills', 'deploy', fact(`c${round}`));
    a.skill('.agents/skills', 'deploy', fact(`a${round}`));
    await a.sync();
  }
  const skills = await scene.documents({ kind: 'skill' });
  expect(skills.map(({ path }) => path).join()).toMatch(/^skills\/deploy\/SKILL.md,skills\/deploy-\w{8}\/SKILL.md$/);
  for (const { id } of skills) {
    const folders = (await scene.standIn.read('versions', { document_id: id })).map(
      ({ body }) => /fact(.)/.exec(body)?.[1],
    );
    // The letter after "fact" tells the folder. Four versions with one letter mean that no edit
    // crossed over to the other skill's document.
    expect(folders).toEqual(Array(4).fill(folders[0]));
  }
  await expectRest();
});

test('skills in Chinese keep a document each, and one that was saved under its bare slug keeps that', async () => {
  const { scene, a, b, expectRest } = await setUp();
  a.skill('.claude/skills', 'react-组件', fact('a'));
  await a.sync();
  // Puts the record under the bare slug, a key that `isKeyFor` accepts beside the hashed one.
  await a.choose(({ docs }) => {
    docs.skill = { react: Object.values(docs.skill)[0]! };
  });
  b.skill('.claude/skills', 'react-测试', fact('b'));
  await b.sync();
  a.skill('.claude/skills', 'react-组件', fact('edited'));
  await a.sync();
  expect((await scene.liveTexts('skill')).map((text) => /fact\w+/.exec(text)?.[0])).toEqual(['factb', 'factedited']);
  await expectRest();
});
