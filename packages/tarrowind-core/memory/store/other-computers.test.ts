import { execFileSync } from 'node:child_process';
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test } from 'vitest';
import { storeHostInclusion, storeSyncedKinds } from '../actions/choices.ts';
import { forgetSyncedItem } from '../actions/forget.ts';
import { storeItemPicks } from '../actions/pick-items.ts';
import { previewMemoryHost } from '../actions/preview-host.ts';
import { fact, SyncScene, type TestComputer } from '../testing/sync-scene.ts';
import { coordinatorOf } from '../testing/test-coordinator.ts';
import { readMemorySyncDeviceId } from './device-id.ts';

const STATE = '.vextal/feryl-agents.json';

/**
 * The name and address are given with each call, so that a commit works on a machine where Git has
 * no identity set.
 */
const git = ({ ferylRoot }: TestComputer, ...words: string[]) =>
  execFileSync('git', ['-c', 'user.name=Test', '-c', 'user.email=test@vextal.example', ...words], {
    cwd: ferylRoot,
    stdio: 'pipe',
  }).toString();

/** Two computers, to which a cloud carries one checkout. */
async function setUp() {
  const scene = await SyncScene.start();
  const [a, b] = [scene.computer(), scene.computer()];
  // From here both write to one folder, while each keeps the records in its own home.
  b.ferylRoot = a.ferylRoot;
  const settle = async () => {
    // Two rounds are needed: in its first pass `a` cannot yet see what `b` brings, and in the
    // second each meets what the other left behind.
    for (const one of [a, b, a, b]) await one.sync();
  };
  const decisions = (one: TestComputer) => readFiles(join(one.home, '.config/vextal'));
  const files = () => [readFiles(a.ferylRoot, /^\.git\/|feryl-agents/), decisions(a), decisions(b)];
  const expectRest = async () => {
    // Taken before the passes, so that a file which they rewrite is noticed even if the scene
    // reports no change.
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
  // `b` has not synced yet, so this choice meets a folder whose state was written by `a` alone.
  await b.choose((state) => Object.assign(state, { skillsEnabled: false }));
  // The documents that `a` recorded must outlast the choice of `b`, and the choice must reach `a`.
  expect(await a.state()).toMatchObject({ docs, skillsEnabled: false });
  await settle();
  await expectRest();
  expect(await scene.liveTexts()).toEqual([fact('a'), fact('b')]);
});

test('an agent that only one has keeps its memories in the folder that both share', async () => {
  const { a, b, settle, expectRest } = await setUp();
  a.write('.devin/settings.json', '{}');
  b.write('.gemini/antigravity-cli/settings.json', '{}');
  await settle();
  const rules = ['.agents/rules/vextal-shared-memory.md', '.devin/rules/vextal-shared-memory.md'];
  expect(Object.keys(readFiles(a.ferylRoot))).toEqual(expect.arrayContaining(rules));
  await expectRest();
  // Puts the state file under version control, with `--force` so that an ignore rule does not stop
  // it. Then `b` alone makes a pass, and must leave the rule file for Devin in place although the
  // settings for Devin were written for `a`.
  git(a, 'add', '--force', STATE);
  await b.sync();
  expect(Object.keys(readFiles(a.ferylRoot))).toEqual(expect.arrayContaining(rules));
});

test('neither makes an AGENTS.md that would keep the Codex of one from the files that it reads in place of that', async () => {
  const { a, b, settle, expectRest } = await setUp();
  // Without `force` this throws if there is no such file, so the test really starts from a
  // checkout that had one and lost it.
  rmSync(join(a.ferylRoot, 'AGENTS.md'));
  a.write('.codex/config.toml', 'project_doc_fallback_filenames = ["CLAUDE.md"]\n');
  // The settings of `b` name no fallback file, so the reason to hold back an AGENTS.md comes from
  // `a` alone.
  b.write('.codex/config.toml', '');
  await settle();
  expect(existsSync(join(a.ferylRoot, 'AGENTS.md'))).toBe(false);
  await expectRest();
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
    // Lines of a MEMORY list have keys of their own, so one line can be left out while its
    // neighbours stay shared. The key is looked up by the text that it contains.
    const line = Object.keys((await a.state()).keys.memory).find((one) => one.includes('fact2')) as string;
    await storeItemPicks(a, [key, line], 'exclude');
    await settle();
    await expectRest();
    // The decision follows the text and not its name: `secret` is held back under the name `copy`
    // too, and the second fact also in the list of `b`, while the other text that `b` has under
    // `testing` is shared.
    expect(await scene.liveTexts()).toEqual([fact(1), fact(3), fact('b')]);

    // Including the copy on `b` is enough to release the text that `a` left out under another key.
    // The second fact was not picked, so it stays out.
    await storeItemPicks(b, [copy], 'include');
    await settle();
    await expectRest();
    expect(await scene.liveTexts()).toEqual([fact(1), fact(3), fact('b'), fact('secret')]);
  },
);

test('what one leaves out or shares again is on the other neither a text with the same words nor a later wording', async () => {
  const { scene, a, b, settle, expectRest } = await setUp();
  const rule = 'Run the linter before the tests, and never the tests before the linter';
  // Uses the same words as the rule in another order, so a comparison by words alone would take
  // the two for one text.
  const opposite = 'Run the tests before the linter, and never the linter before the tests';
  const salary = 'Maria leaves the team in March, and Tom takes over the search';
  const keys = [a.remember('rule', rule), a.remember('salary', salary)];
  const copy = b.remember('copy', salary);
  a.remember('opposite', opposite);
  await settle();
  await storeItemPicks(a, keys, 'exclude');
  b.remember('mine', opposite);
  // Adds to a text that was just left out. The longer wording must be held back as well, so after
  // the passes only the opposite rule is live.
  a.remember('salary', `${salary} and the index`);
  await settle();
  expect(await scene.liveTexts()).toEqual([opposite]);

  // Only the wording that stands on `b` is meant here. The longer one on `a` stays out, which is
  // why the expected texts hold `salary` without its addition.
  await storeItemPicks(b, [copy], 'include');
  await settle();
  await expectRest();
  expect(await scene.liveTexts()).toEqual([salary, opposite]);
});

test('what each of three decides while the cloud is out of reach holds on all afterwards, and they come to rest', async () => {
  const scene = await SyncScene.start();
  const computers = [scene.computer(), scene.computer(), scene.computer()] as const;
  const [a, b, c] = computers;
  /** No file has two writers, or the cloud would keep only one's. */
  const carry = async () => {
    for (const from of computers) {
      // The first computer writes `feryl-agents.json`, and the others write a file with their
      // device id in its name. Each file is copied from its one writer to the two others, so no
      // copy overwrites what another computer has written.
      const name = `feryl-agents${from === a ? '' : `.${await readMemorySyncDeviceId(from.home)}`}.json`;
      const path = join(from.ferylRoot, '.vextal', name);
      for (const to of computers)
        if (to !== from && existsSync(path)) cpSync(path, join(to.ferylRoot, '.vextal', name));
    }
  };
  const rounds = async (count: number) => {
    // A count of 2 gives the order a, b, c, a, b, c, with the files carried after each single
    // pass.
    for (const one of Array(count).fill(computers).flat() as TestComputer[]) {
      await one.sync();
      await carry();
    }
  };
  const pick = (one: TestComputer, name: string, as: 'exclude' | 'include') =>
    storeItemPicks(one, [`claude:memory:custom/${name}.md`], as);
  await a.sync();
  for (const one of [b, c]) cpSync(join(a.ferylRoot, '.vextal'), join(one.ferylRoot, '.vextal'), { recursive: true });
  for (const one of computers) for (const name of ['x', 'y', 'z']) one.remember(name, fact(name));
  // This exclusion is known to all before the cloud drops out, so that `b` has something to take
  // back below.
  await pick(a, 'z', 'exclude');
  await carry();
  await rounds(1);

  await pick(a, 'x', 'exclude');
  await pick(b, 'y', 'exclude');
  await pick(b, 'z', 'include');
  // Nothing is carried between this choice and the three picks before it, so each computer decides
  // without knowing of the others.
  await c.choose((state) => Object.assign(state, { skillsEnabled: false }));
  await carry();
  await rounds(2);
  // `x` and `y` were left out by different computers, and `z` was included again by `b`, which
  // must win over the older exclusion by `a`.
  expect(await scene.liveTexts()).toEqual([fact('z')]);
  const files = () => computers.map(({ home }) => readFiles(home));
  const before = files();
  // One more round must leave the homes as they were; otherwise the computers would keep answering
  // each other's writes.
  await rounds(1);
  expect(files()).toEqual(before);
  expect(await Promise.all(computers.map((one) => one.state()))).toEqual(
    computers.map(() => expect.objectContaining({ skillsEnabled: false })),
  );
});

test('no answer about one agent is undone by what another computer says of others at once, or by a look at a preview', async () => {
  const scene = await SyncScene.start();
  const [a, b] = [scene.computer(), scene.computer()];
  const carry = (from: TestComputer, to: TestComputer) =>
    cpSync(join(from.ferylRoot, '.vextal'), join(to.ferylRoot, '.vextal'), { recursive: true });
  await a.sync();
  carry(a, b);
  await b.sync();
  await storeHostInclusion(a, 'claude', false);
  await storeHostInclusion(b, 'antigravity', true);
  // `b` has not yet heard that `a` left out `claude`. Looking at its preview must not count as an
  // answer that later competes with the one from `a`.
  for (let look = 0; look < 2; look += 1) await previewMemoryHost(b, 'claude');
  // `cpSync` replaces files of the same name and leaves the others, so an answer kept in a file
  // that both write would be lost here.
  carry(a, b);
  carry(b, a);
  const hosts = { claude: { included: false }, antigravity: { included: true } };
  for (const one of [a, b]) expect(await one.state()).toMatchObject({ hosts });
});

test.for(['a new installation', 'a new installation that has the records from Git', 'another computer'])(
  'what the user archived stays so for %s, until they include it again there',
  async (kind) => {
    const { scene, a, b } = await setUp();
    const remember = (computer: TestComputer) => {
      for (const number of [1, 2]) computer.remember(`topic${number}`, fact(number));
    };
    remember(a);
    for (const name of ['move', 'ship']) a.plan(name, `# ${name}\n\n${fact(name)}`, 60);
    const { notes, plans } = await a.sync();
    for (const { key } of notes) await forgetSyncedItem(a, { key, reason: 'archive' });
    await forgetSyncedItem(a, { kind: 'plan', key: plans[0]!.key, reason: 'archive' });
    // This plan is archived in the service itself, so the computer's own records have no decision
    // about it, unlike the first plan.
    await a.api.setDocumentStatus(plans[1]!.document_id!, 'archive');
    const one = kind === 'another computer' ? b : a;
    // Drops the records in the home folder but leaves the checkout with its state, as after a new
    // installation.
    if (one === a) rmSync(join(a.home, '.config/vextal'), { recursive: true });
    if (kind.endsWith('Git')) git(a, 'add', '--force', STATE);
    // The archived notes appear again with the same texts, and must not be taken for new ones.
    remember(one);
    const texts = async () => [...(await scene.liveTexts()), ...(await scene.liveTexts('plan'))];
    // The second pass shows that what the first one stored does not release the texts either.
    for (let pass = 0; pass < 2; pass += 1) await one.sync();
    expect(await texts()).toEqual([]);

    const { coordinator } = coordinatorOf(one);
    // One note was made active and edited in the service meanwhile. Resuming it must keep that
    // edit instead of sending the local text over it.
    await scene.standIn.update('documents', notes[0]!.document_id!, { status: 'active', body: 'Edited in Vextal.' });
    for (const { key } of notes) await coordinator.resume({ key });
    await coordinator.resume({ kind: 'plan', key: plans[1]!.key });
    const other = expect.stringMatching(/^fact[12] /);
    // The first plan was not resumed, so only the second one is live again.
    expect(await texts()).toEqual(['Edited in Vextal.', other, expect.stringContaining(plans[1]!.title)]);
  },
);

test.for(['a cloud', 'Git'])(
  'the plans of a folder from %s that belongs to another project now are sent there by every computer',
  async (bringer) => {
    const { scene, a, b } = await setUp();
    a.plan('move', fact('plan'), 60);
    await a.sync();
    if (bringer === 'Git') git(a, 'add', '--force', STATE);
    await scene.replaceProject(demo.projects[1].id);
    b.projectId = scene.projectId;
    // `b` neither made the plan nor had a pass before, yet its first pass must bring the plan to
    // the new project.
    await b.sync();
    expect(await scene.liveTexts('plan')).toEqual([fact('plan')]);
  },
);

test('what was left out with an earlier version is so on a computer that has its first pass now', async () => {
  const { scene, a, b } = await setUp();
  const c = scene.computer();
  // It has choices of its own, from another checkout.
  b.ferylRoot = join(b.home, 'shop');
  // Stored while `b` works in another checkout, so that it has a choice which the shared folder
  // does not know.
  await storeHostInclusion(b, 'codex', true);
  await a.sync();
  await storeSyncedKinds(a, { plans: false });
  const path = join(a.ferylRoot, STATE);
  // Takes these three fields out, so that the exclusion written below stands in `items` alone.
  const { decided, heldTexts, knownTexts, ...earlier } = JSON.parse(readFileSync(path, 'utf8'));
  writeFileSync(path, JSON.stringify({ ...earlier, items: { [c.remember('secret', fact('secret'))]: 'exclude' } }));
  for (const one of [b, c]) one.ferylRoot = a.ferylRoot;
  await c.sync();
  expect(await scene.liveTexts()).toEqual([]);
  // `b` has made no pass, yet its state must join the folder's answer about plans with its own
  // about `codex`.
  expect(await b.state()).toMatchObject({ plansEnabled: false, hosts: { codex: { included: true } } });
});

test('what was included in the next project of the folder stays so, though the other computer has yet to hear of that', async () => {
  const { scene, a, b, settle } = await setUp();
  const key = a.remember('testing', fact(1));
  await settle();
  await storeItemPicks(a, [key], 'exclude');
  await settle();
  const { ferylRoot } = a;
  await scene.enrol({ project_id: demo.projects[1].id });
  for (const one of [a, b]) one.projectId = scene.projectId;
  a.write('clone/README.md', 'A shop');
  a.ferylRoot = join(a.home, 'clone');
  // Both picks are made from a second checkout, so the shared folder still holds the old exclusion
  // when `a` returns to it. The later include must win there too.
  for (const pick of ['exclude', 'include'] as const) await storeItemPicks(a, [key], pick);
  a.ferylRoot = ferylRoot;
  await settle();
  expect(await scene.liveTexts()).toEqual([fact(1)]);
  expect(Object.keys((await a.state()).heldTexts)).toEqual([]);
});

test('both list the memories in one order, also where only the agents of one disagree', async () => {
  const { a, b, settle, expectRest } = await setUp();
  const rule = `---\nname: Zebra crossing\n---\n${fact(1)} ${fact(2)} ${fact(3)} ${fact(4)}`;
  a.remember('zebra', rule);
  a.remember('zebra-2', `${rule} now`);
  b.remember('apple', `---\nname: Apple pie\n---\n${fact('b')}`);
  await settle();
  await expectRest();
  // `JSON.stringify` puts everything on one line, so `.*` can reach from one name to the other.
  // The expected order is not alphabetical.
  expect(JSON.stringify(readFiles(a.ferylRoot, /^\.git|feryl-agents/))).toMatch(/Zebra crossing.*Apple pie/);
});

test('a branch that has the state of a stranger shares nothing more, and what is decided there holds after it', async () => {
  const scene = await SyncScene.start();
  const computer = scene.computer();
  const agentsMd = join(computer.ferylRoot, 'AGENTS.md');
  writeFileSync(agentsMd, '# Ours\n');
  git(computer, 'checkout', '-q', '-B', 'main');
  git(computer, 'add', '.');
  git(computer, 'commit', '-qm', 'Ours');
  git(computer, 'checkout', '-qb', 'theirs');
  // The high revision would let this state win if the larger number alone decided, and its
  // `agentsMd` asks for a change to AGENTS.md.
  const theirs = { schemaVersion: 1, choicesRevision: 1000, delivery: { agentsMd: true, prompt: 'answered' } };
  computer.write(`shop/${STATE}`, JSON.stringify(theirs));
  git(computer, 'add', '--force', STATE);
  git(computer, 'commit', '-qm', 'Theirs');
  git(computer, 'checkout', '-q', 'main');

  const [diary, draft] = ['diary', 'draft', 'rule'].map((name) => computer.remember(name, fact(name)));
  await computer.pick(diary!, 'exclude');
  await computer.sync();
  expect(await scene.liveTexts()).toEqual([fact('draft'), fact('rule')]);
  git(computer, 'checkout', '-q', 'theirs');
  await computer.sync();
  // The foreign state says nothing of the diary, and that silence must not share it.
  expect(await scene.liveTexts()).toEqual([fact('draft'), fact('rule')]);
  // Decided on the branch of the stranger, but it must also hold after the switch back to `main`.
  await computer.pick(draft!, 'exclude');
  for (const branch of ['theirs', 'main']) {
    git(computer, 'checkout', '-q', branch);
    await computer.sync();
    expect(await scene.liveTexts()).toEqual([fact('rule')]);
    expect(readFileSync(agentsMd, 'utf8')).toBe('# Ours\n');
    // An empty status also means that the pass left the stranger's tracked state file as it was
    // committed.
    expect(git(computer, 'status', '--short')).toBe('');
  }
});
