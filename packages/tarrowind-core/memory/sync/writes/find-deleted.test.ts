import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { writeWorkspace } from '@tarrowind/stand-ins/agents/homes/workspace.ts';
import { expect, test } from 'vitest';
import { readCursorExport } from '../../agents/cursor/memories-export.ts';
import { fact, MEMORY_FOLDER, outcomes, SyncScene, type TestComputer } from '../../testing/sync-scene.ts';

/** Its document has a mark in place of the secret. */
const SAID = `${fact('old')} with sk-ant-${'Ab3dEf6hIj'.repeat(5)} on weekdays`;
const OLD = `1. See [the page](pages/caches.md): ${SAID}`;

const planText = (name: string) => `# Plan ${fact(name)}\n\n${fact(`${name} goal`)}`;

interface PlanScene {
  scene: SyncScene;
  computer: TestComputer;
  other: TestComputer;
  third: TestComputer;
  documentId: string;
}

async function setUp(room: { files: number; plans: number }) {
  const scene = await SyncScene.start();
  await scene.leaveRoomFor(room);
  const computer = scene.computer();
  await computer.choose(({ hosts }) => Object.assign(hosts, { codex: { included: true } }));
  const rowsOf = async () => {
    const { notes, plans } = await computer.sync();
    return outcomes([...notes, ...plans]).filter((outcome) => outcome !== 'synced');
  };
  return { scene, computer, rowsOf };
}

/** Codex keeps its memories of all repositories in one file. */
function learn(computer: TestComputer, texts: Record<string, string>): void {
  const groups = Object.entries(texts).map(
    ([text, folder]) =>
      `# Task Group: ${text.split(' ')[0]}\napplies_to: cwd=${join(computer.home, folder)}\n${text}\n`,
  );
  computer.write('.codex/memories/MEMORY.md', groups.join('\n'));
}

test('a new text takes the place of the oldest deleted one, which comes back when there is room', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 3, plans: 2 });
  const remove = (name: string) => rmSync(join(computer.home, name));
  const plan = (name: string) => computer.plan(name, planText(name));
  for (const name of ['p', 'q']) plan(name);
  for (const name of ['a', 'b', 'c']) {
    computer.remember(name, fact(name));
    await computer.sync();
  }
  for (const name of ['b', 'a']) remove(`${MEMORY_FOLDER}/${name}.md`);
  remove('shop/.cursor/plans/p.plan.md');
  expect(await scene.changesDuring(rowsOf)).toEqual([]);

  computer.remember('d', fact('d'));
  plan('r');
  expect(await rowsOf()).toEqual(['created', 'created']);
  expect(await scene.liveTexts()).toEqual([fact('b'), fact('c'), fact('d')]);

  // As after a look at another branch.
  computer.remember('a', fact('a'));
  remove('shop/.cursor/plans/r.plan.md');
  plan('p');
  expect(await rowsOf()).toEqual(['created', 'created']);
  expect(await scene.liveTexts()).toEqual([fact('a'), fact('c'), fact('d')]);
  expect((await scene.liveTexts('plan')).map((text) => text.slice(0, 12))).toEqual(['# Plan factp', '# Plan factq']);
});

test('a deleted plan that the user restored stays, while others make room', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 5, plans: 2 });
  const setStatus = async (name: string, status: string) => {
    const plans = await scene.documents({ kind: 'plan' });
    await scene.standIn.update('documents', plans.find(({ body }) => body === planText(name))!.id, { status });
  };
  const replace = async (old: string, name: string) => {
    rmSync(join(computer.home, `shop/.cursor/plans/${old}.plan.md`));
    computer.plan(name, planText(name));
    return rowsOf();
  };
  for (const name of ['wanted', 'other']) computer.plan(name, planText(name));
  await rowsOf();
  await replace('wanted', 'third');
  await setStatus('third', 'archived');
  await setStatus('wanted', 'active');
  expect(await replace('other', 'fourth')).toEqual(['created', 'archived archived_in_vextal']);
  expect(await replace('third', 'fifth')).toEqual(['quota_files']);
  expect(await scene.liveTexts('plan')).toEqual([planText('fourth'), planText('wanted')]);
});

test('a deleted plan that made room for one computer and was restored stays when another one needs room', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 5, plans: 1 });
  const other = scene.computer();
  for (const one of [computer, other]) {
    one.plan('p', planText('p'));
    await one.sync();
    rmSync(join(one.home, 'shop/.cursor/plans/p.plan.md'));
  }
  const { id } = (await scene.documents({ kind: 'plan' }))[0]!;
  computer.plan('q', planText('q'));
  await scene.standIn.fault({ method: 'POST', path: `/documents/${id}/status`, status: 503, times: 1 });
  expect(await rowsOf()).toEqual(['quota_files']);
  expect(await rowsOf()).toEqual(['created']);

  const made = (await scene.documents({ kind: 'plan', status: 'active' }))[0]!;
  await scene.standIn.update('documents', made.id, { status: 'archived' });
  await scene.standIn.update('documents', id, { status: 'active' });
  other.plan('r', planText('r'));
  expect(outcomes((await other.sync()).plans)).toEqual(['quota_files']);
  expect(await scene.liveTexts('plan')).toEqual([planText('p')]);
});

test('a plan that another computer still has is shared again from there, once there is room', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 5, plans: 1 });
  const other = scene.computer();
  for (const one of [computer, other]) {
    one.plan('p', planText('p'));
    await one.sync();
  }
  rmSync(join(computer.home, 'shop/.cursor/plans/p.plan.md'));
  computer.plan('q', planText('q'));
  expect(await rowsOf()).toEqual(['created']);
  expect(outcomes((await other.sync()).plans)).toEqual(['quota_files']);

  await scene.leaveRoomFor({ files: 5, plans: 2 });
  expect(outcomes((await other.sync()).plans)).toEqual(['created']);
  expect(await scene.changesAtRest(computer, other)).toEqual([]);

  // What the user archives stays so.
  const again = (await scene.documents({ kind: 'plan', status: 'active' })).at(-1);
  await scene.standIn.update('documents', again!.id, { status: 'archived' });
  expect(outcomes((await other.sync()).plans)).toEqual(['archived archived_in_vextal']);
});

test.for<[string, (turn: PlanScene) => Promise<unknown>]>([
  [
    'could not be archived to make room',
    async ({ scene, computer, other, documentId }) => {
      await scene.standIn.fault({ method: 'POST', path: `/documents/${documentId}/status`, status: 503, times: 1 });
      await computer.sync();
      await scene.leaveRoomFor({ files: 5, plans: 2 });
      await other.sync();
    },
  ],
  [
    'had made room, and was restored',
    async ({ scene, computer, other, documentId }) => {
      await computer.sync();
      await scene.leaveRoomFor({ files: 5, plans: 2 });
      await scene.standIn.update('documents', documentId, { status: 'active' });
      await other.sync();
    },
  ],
  [
    'had made room, and was shared again from another computer',
    async ({ scene, computer, third }) => {
      await computer.sync();
      await scene.leaveRoomFor({ files: 5, plans: 2 });
      await third.sync();
    },
  ],
])('a plan that the user archives stays so, though it %s before', async ([, act]) => {
  const { scene, computer } = await setUp({ files: 5, plans: 1 });
  const [other, third] = [scene.computer(), scene.computer()];
  for (const one of [computer, other, third]) {
    one.plan('p', planText('p'));
    await one.sync();
  }
  const idOf = async (name: string) =>
    (await scene.documents({ kind: 'plan', status: 'active' })).find(({ body }) => body === planText(name))!.id;
  rmSync(join(computer.home, 'shop/.cursor/plans/p.plan.md'));
  computer.plan('q', planText('q'));
  await act({ scene, computer, other, third, documentId: await idOf('p') });
  await scene.standIn.update('documents', await idOf('p'), { status: 'archived' });
  expect(outcomes((await other.sync()).plans)).toEqual(['archived archived_in_vextal']);
});

test('no text goes while all that were deleted would not make room for one', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 4, plans: 2 });
  const other = scene.computer();
  for (const name of ['a', 'b']) computer.remember(name, fact(name));
  for (const name of ['c', 'd']) other.remember(name, fact(name));
  await computer.sync();
  await other.sync();
  // As after the end of a paid plan.
  await scene.leaveRoomFor({ files: 2, plans: 2 });
  rmSync(join(computer.home, MEMORY_FOLDER, 'a.md'));
  computer.remember('new', fact('new'));
  expect(await rowsOf()).toEqual(['quota_files']);
  expect(await scene.liveTexts()).toHaveLength(4);
  await scene.leaveRoomFor({ files: 4, plans: 2 });
  expect(await rowsOf()).toEqual(['created']);
});

test('what may stand elsewhere or is in the user’s hands keeps its place', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 4, plans: 2 });
  const { home, ferylRoot: shop } = computer;
  rmSync(join(home, '.claude/settings.json'));
  const remember = (text: string, root = shop) => {
    const name = `.claude/projects/${root.replace(/[^a-z\d]/gi, '-')}/memory/${text.split(' ')[0]}.md`;
    computer.write(name, text);
    return join(home, name);
  };
  const files = [fact('cloned'), fact('edited')].map((text) => remember(text));
  computer.write('.codex/memories/export.md', `- ${fact('imported')}\n`);
  learn(computer, { [fact('learned')]: 'shop' });
  const { items } = await readCursorExport(join(home, '.codex/memories/export.md'), home, shop);
  const { notes } = await computer.sync({ extraItems: items });
  computer.ferylRoot = join(home, 'clone');
  writeWorkspace(computer.ferylRoot);
  remember(fact('cloned'), computer.ferylRoot);
  await computer.sync();
  computer.ferylRoot = shop;
  const edited = notes.find(({ title }) => title === 'factedited')?.document_id as string;
  await scene.standIn.update('documents', edited, { body: 'by hand' });

  for (const file of files) rmSync(file);
  learn(computer, { [fact('learned')]: 'clone' });
  remember(fact('new'));
  expect(await rowsOf()).toEqual(['quota_files']);
  expect(await scene.liveTexts()).toHaveLength(4);
});

test('a plan keeps its place when the folder is away that its agent has beside the usual one', async () => {
  const { scene, computer, rowsOf } = await setUp({ files: 3, plans: 2 });
  const settings = { autoMemoryDirectory: `~/${MEMORY_FOLDER}`, plansDirectory: '~/shared/plans' };
  computer.write('.claude/settings.json', JSON.stringify(settings));
  for (const name of ['.claude/plans/p.md', 'shared/plans/q.md']) computer.write(name, `# Plan\n\n${fact(name)}`);
  for (const { item_key } of (await computer.sync()).planItems) await computer.pick(item_key, 'include');
  await computer.sync();
  renameSync(join(computer.home, 'shared/plans'), join(computer.home, 'away'));
  mkdirSync(join(computer.home, 'shared/plans'));
  computer.plan('r', `# Rollout\n\n${fact('r')}`);
  expect(await rowsOf()).toEqual(['quota_files']);
  expect(await scene.liveTexts('plan')).toHaveLength(2);
});

test.for<[string, (computer: TestComputer, file: string, scene: SyncScene) => unknown]>([
  ['its file has grown too long', (computer) => computer.remember('old', OLD + 'x'.repeat(131_072))],
  ['its folder is away', ({ home }) => renameSync(join(home, MEMORY_FOLDER), join(home, 'away'))],
  [
    'its folder is away and seems empty',
    ({ home }) => {
      renameSync(join(home, MEMORY_FOLDER), join(home, 'away'));
      mkdirSync(join(home, MEMORY_FOLDER));
    },
  ],
  [
    'it has become a sentence of the index',
    (computer, file) => {
      rmSync(file);
      computer.write(`${MEMORY_FOLDER}/MEMORY.md`, `# Notes\n\nAnd see **the page**: ${SAID}, of course.\n`);
    },
  ],
  [
    'it has come into a file that is too long to be read',
    (computer, file) => {
      rmSync(file);
      computer.write(`${MEMORY_FOLDER}/MEMORY.md`, `- ${OLD}\n`.padEnd(131_073, 'Text.\n'));
    },
  ],
  [
    'another computer has it in a file of another name',
    async (_, file, scene) => {
      const other = scene.computer();
      other.remember('older', OLD);
      await other.sync();
      rmSync(file);
    },
  ],
  [
    'another computer has put its own text there since',
    async (_, file, scene) => {
      const other = scene.computer();
      for (const text of [OLD, fact('its own')]) {
        other.remember('old', text);
        await other.sync();
      }
      rmSync(file);
    },
  ],
  [
    'it was rewritten after its agent was switched off',
    async (computer) => {
      await computer.choose(({ hosts }) => Object.assign(hosts, { claude: { included: false } }));
      computer.remember('old', fact('rewritten'));
    },
  ],
  [
    'an agent has it that is not synced',
    (computer, file) => {
      rmSync(file);
      computer.write('.codeium/windsurf/memories/old.md', `# Old\n\n${OLD}`);
    },
  ],
])('a text keeps its place when %s', async ([, change]) => {
  const { scene, computer, rowsOf } = await setUp({ files: 3, plans: 2 });
  computer.remember('old', OLD, 100);
  computer.remember('other', fact('other'));
  learn(computer, { [fact('learned')]: 'shop' });
  await computer.sync();
  await change(computer, join(computer.home, MEMORY_FOLDER, 'old.md'), scene);
  learn(computer, { [fact('learned')]: 'shop', [fact('new')]: 'shop' });
  expect(await rowsOf()).toEqual(['quota_files']);
  expect(await scene.documents({ status: 'archived' })).toEqual([]);
});
