/*
 * Runs whole passes of simulated computers against a simulated service, to pin down which texts
 * stay on the computer once the user has left them out or forgotten them. A scene typically goes:
 * write files, sync, exclude or forget, change the files, sync again. What counts then is what the
 * service has live, what its recorded requests contained and what the instructions in the checkout
 * say. The coordinator keeps its state between passes, so the order of the steps is part of a
 * scene; clearRequests marks the point after which a secret may not be sent.
 */
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { FerylSyncReport, MemorySyncRow } from '@tarrowind/shared/app-records/memory-sync.ts';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { expect, test } from 'vitest';
import { contentHash, fnv1aHex } from '../../host-files/text-identity.ts';
import { fact, MEMORY_FOLDER, outcomes, projectId, SyncScene, type TestComputer } from '../../testing/sync-scene.ts';
import { coordinatorOf } from '../../testing/test-coordinator.ts';

/**
 * Gives a scene a fresh service, one computer and its coordinator, together with helpers that act
 * on just these. workIn and belongTo change the computer or the account in place, so their effect
 * lasts into the later steps.
 */
async function setUp() {
  const scene = await SyncScene.start();
  const computer = scene.computer();
  const { coordinator, account } = coordinatorOf(computer);
  // Runs a pass as a side effect. The match goes both ways because a title may be a part of the
  // text, or the text a part of the title. The match is taken for granted, so callers have to ask
  // for a text that the pass lists.
  const noteOf = async (text: string) =>
    (await coordinator.syncNow())!.notes.find(({ title }) => text.includes(title) || title.includes(text))!;
  const workIn = async (...checkouts: string[]) => {
    // The computer stays in the last checkout named here. workIn('shop', 'clone', 'shop') means
    // three passes, the last of them back where it began, with the state carried from one to the
    // next.
    for (const checkout of checkouts) {
      computer.ferylRoot = join(computer.home, checkout);
      mkdirSync(computer.ferylRoot, { recursive: true });
      await coordinator.syncNow();
    }
  };
  /** The documents cannot be listed then. */
  const duringOutage = async (act: () => Promise<FerylSyncReport | null>) => {
    // The fault is used up by one request, so the pass after the outage can list the documents
    // again. The check on blocked makes sure that the fault met the pass that act ran.
    await scene.standIn.fault({ method: 'GET', path: '/documents', status: 403, times: 1 });
    const report = await act();
    expect(report).toMatchObject({ blocked: 'pull_failed' });
    return report;
  };
  /** The project was made anew, or the folder linked to another one. */
  const belongTo = async (project: string) => {
    // The account on the computer and the enrolment on the service change together, or the two
    // would name different projects.
    account.projectId = project;
    const feryl = { enrolled: true, active: true, project_id: project };
    await scene.standIn.update('accounts', demo.accountId, { feryl });
  };
  return { scene, standIn: scene.standIn, computer, coordinator, noteOf, workIn, duringOutage, belongTo };
}

/**
 * Without texts this leaves an index that is empty but still there, which is how the scenes below
 * delete the last line.
 */
const lines = (computer: TestComputer, ...texts: string[]) =>
  computer.write(`${MEMORY_FOLDER}/MEMORY.md`, texts.map((text) => `- ${text}`).join('\n'));
/**
 * The groups share one title, so two of them can't be told apart by it. applies_to takes the
 * checkout at the time of the call; a later move to another one does not rewrite the file.
 */
const groups = (computer: TestComputer, ...texts: string[]) =>
  computer.write(
    '.codex/memories/MEMORY.md',
    texts.map((text) => `# Task Group: 設計\napplies_to: cwd=${computer.ferylRoot}\n${text}`).join('\n\n'),
  );
/**
 * The key carries a hash of the title and nothing of the text, so rewording a group leaves its key
 * as it is.
 */
const GROUP_KEY = `codex:memory:MEMORY.md#untitled-${fnv1aHex('設計')}`;
const IN_SHARED_FILES = [
  ['line', 'claude', lines],
  ['group', 'codex', groups],
] as const;
/** One with the same title for each checkout. */
const groupsOf = (computer: TestComputer, texts: Record<string, string>) =>
  computer.write(
    '.codex/memories/MEMORY.md',
    Object.entries(texts)
      .map(([name, text]) => `# Task Group: 設計\napplies_to: cwd=${join(computer.home, name)}\n${text}`)
      .join('\n\n'),
  );
const rename = ({ home }: TestComputer, from: string, to: string) =>
  renameSync(join(home, MEMORY_FOLDER, `${from}.md`), join(home, MEMORY_FOLDER, `${to}.md`));
/**
 * Puts down by hand what forgetting on the site leaves behind: a suppression under a web key,
 * which is not the key of the local file, and an archived document. The hash of the text is what
 * links it to the computer's own file.
 */
const forgetOnSite = async ({ standIn }: SyncScene, { path, document_id }: MemorySyncRow, text: string) => {
  const forgotten = { item_key: `web:memory:${path}`, content_hash: contentHash(text) };
  await standIn.seed('suppressions', { project_id: projectId, host: 'claude', ...forgotten });
  await standIn.update('documents', document_id!, { status: 'archived' });
};
const instructionsOf = ({ ferylRoot }: TestComputer) => JSON.stringify(readFiles(ferylRoot, /^\.git\/|feryl-agents/));

/** Where Claude Code keeps its memories of a checkout by itself. */
const folderFor = ({ home }: TestComputer, checkout: string) =>
  `.claude/projects/${join(home, checkout).replace(/[^a-zA-Z0-9]/g, '-')}/memory`;

/**
 * SECRET and REWORDED differ in one word, the month. 産休 is in both, so a search of the requests
 * for it finds either wording.
 */
const SECRET = 'マリアは三月から産休に入ります、まだ誰にも言わないで';
const REWORDED = SECRET.replace('三月', '四月');
const OTHER = 'テストはいつもネットワークなしで実行されます';
const LONG =
  'The staging cluster needs the blue token before every release on Monday morning. Ask Dana for access when the ' +
  'pipeline refuses your signature. Never restart the billing worker while invoices are being printed.';
/** To the sync, the words are the same. */
const [RULE, OPPOSITE] = ['after the deployment, never before', 'before the deployment, never after'].map(
  (when) => `Run the migrations ${when} it`,
) as [string, string];

// The cases give the state before the choice and the change after it. OTHER has to reach the
// service in each of them, so holding back too much fails as surely as letting SECRET out.
test.for<[string, (computer: TestComputer) => unknown, (computer: TestComputer) => unknown]>([
  [
    'its file has another name and word, and its old name another text',
    (computer) => computer.remember('notes', SECRET),
    (computer) => {
      // decideTexts looks first at files where no held text stood. maria.md is therefore
      // recognised before notes.md comes up, the decision is noted as moved, and the new text in
      // notes.md is not held for its name.
      rename(computer, 'notes', 'maria');
      computer.remember('maria', REWORDED);
      computer.remember('notes', OTHER);
    },
  ],
  [
    'its file is reworded after another was made with its text',
    (computer) => computer.remember('maria', SECRET),
    (computer) => {
      // With a copy of the held text elsewhere, keepsItsFile answers no for maria.md, so its new
      // wording has to be known by its words. The name of the file no longer settles it.
      computer.remember('copy', SECRET);
      computer.remember('maria', REWORDED);
      computer.remember('notes', OTHER);
    },
  ],
  [
    'its file is renamed and reworded, and its text is in a third one by now',
    (computer) => computer.remember('notes', SECRET),
    (computer) => {
      rename(computer, 'notes', 'maria');
      computer.remember('maria', REWORDED);
      computer.remember('copy', SECRET);
      computer.remember('notes', OTHER);
    },
  ],
  [
    'its text has moved to a file, and its line is reworded',
    (computer) => lines(computer, SECRET),
    (computer) => {
      computer.remember('maria', SECRET);
      lines(computer, OTHER, REWORDED);
    },
  ],
  ['its line is reworded', (computer) => lines(computer, SECRET), (computer) => lines(computer, OTHER, REWORDED)],
  ['its line is deleted', (computer) => lines(computer, SECRET), (computer) => lines(computer, OTHER)],
  ['a group takes its key', (computer) => groups(computer, SECRET), (computer) => groups(computer, OTHER, SECRET)],
  ['a group takes its place', (computer) => groups(computer, SECRET), (computer) => groups(computer, OTHER)],
  [
    'another agent has it, reworded, and its own no memory any more',
    (computer) => groups(computer, SECRET),
    (computer) => {
      rmSync(join(computer.home, '.codex/memories/MEMORY.md'));
      lines(computer, REWORDED, OTHER);
    },
  ],
])('what was left out stays out, and nothing else does, when %s', async ([, before, after]) => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  before(computer);
  const [note] = (await coordinator.syncNow())!.notes;
  await coordinator.setItemPick(note!.item_keys, 'exclude');
  // The first pass did upload SECRET, since nothing was left out yet. Clearing the requests here
  // lets the later checks speak of what came after the choice.
  await scene.standIn.clearRequests();
  after(computer);
  await coordinator.syncNow();
  // Shared groups may carry lines above their text, so the comparison takes the last line of each
  // document.
  expect((await scene.liveTexts()).map((text) => text.split('\n').at(-1))).toEqual([OTHER]);
  expect(JSON.stringify(await scene.standIn.requests())).not.toContain('産休');

  // And it is known when it comes back.
  computer.remember('again', SECRET);
  await coordinator.syncNow();
  expect(JSON.stringify(await scene.standIn.requests())).not.toContain('産休');
});

test.for<[string, (computer: TestComputer, text: string) => unknown]>([
  ['a group', groups],
  ['a line', lines],
  [
    'a renamed file',
    (computer, text) => {
      // The first call finds no maria.md, hence force. The second call, with the other text,
      // removes it and writes leave.md, which together make the rename.
      rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'), { force: true });
      computer.remember(text === SECRET ? 'maria' : 'leave', text);
    },
  ],
])(
  '%s that was left out stays out here when another computer has shared its later wording first',
  async ([, write]) => {
    const { scene, computer, coordinator } = await setUp();
    const other = scene.computer();
    await coordinator.setHostIncluded('codex', true);
    await coordinatorOf(other).coordinator.setHostIncluded('codex', true);
    write(computer, SECRET);
    const [note] = (await coordinator.syncNow())!.notes;
    await coordinator.setItemPick(note!.item_keys, 'exclude');
    // The other computer shares the later wording before this one has seen it, so the text counts
    // as shared already when it turns up here. fateOf then needs isSameMemory to hold it: the old
    // wording has just gone, and the new one was not here before.
    write(other, REWORDED);
    await other.sync();
    write(computer, REWORDED);
    await coordinator.syncNow();
    expect(instructionsOf(other)).toContain('産休');
    expect(instructionsOf(computer)).not.toContain('産休');
  },
);

test.for<[leftOut: string, folder: string]>([
  ['its opposite', 'each checkout'],
  ['its copy in Codex', 'each checkout'],
  ['its opposite', 'all checkouts'],
  ['its copy in Claude Code', 'all checkouts'],
])(
  'a memory stays shared after work elsewhere, though %s was left out, in a folder for %s',
  async ([leftOut, folder]) => {
    const { scene, computer, coordinator, workIn } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    if (folder === 'each checkout') computer.write('.claude/settings.json', '{}');
    // The index goes either to a folder of the shop alone or to the one that the checkouts share.
    // In the first case a pass in clone does not find the memory at all, in the second it finds it
    // there again.
    const index = `${folder === 'each checkout' ? folderFor(computer, 'shop') : MEMORY_FOLDER}/MEMORY.md`;
    const isCopy = leftOut !== 'its opposite';
    computer.write(index, `- ${RULE}${isCopy ? '' : `\n- ${OPPOSITE}`}`);
    if (isCopy) groups(computer, RULE);
    await workIn('shop', 'clone', 'shop');
    // The last item is the one to leave out: OPPOSITE was written below RULE, while a copy is the
    // single item of its agent.
    const { items } = await coordinator.previewHost(leftOut === 'its copy in Codex' ? 'codex' : 'claude');
    await coordinator.setItemPick(items.at(-1)!.item_key, 'exclude');
    await workIn('clone', 'shop', 'shop');
    expect(await scene.liveTexts()).toEqual([expect.stringContaining(RULE)]);
  },
);

test.for(['left out', 'included'])(
  'what waits for room waits on after work elsewhere, though it says the same as a text that was left out: %s',
  async (how) => {
    const { scene, computer, coordinator, workIn } = await setUp();
    // With no room for files, RULE is known here but has not reached the service. It must not
    // count as a later wording of OPPOSITE, which has the same words and is left out afterwards.
    await scene.leaveRoomFor({ files: 0, plans: 0 });
    await coordinator.setHostIncluded('codex', true);
    const opposite = computer.remember('opposite', OPPOSITE);
    groups(computer, RULE);
    await workIn('shop');
    const rule = GROUP_KEY;
    // An exclude that was taken back may leave a trace in the state that an untouched memory does
    // not have, so both histories are tried.
    if (how === 'included')
      for (const pick of ['exclude', 'include'] as const) await coordinator.setItemPick(rule, pick);
    await coordinator.setItemPick(opposite, 'exclude');
    await workIn('shop', 'clone');
    await scene.leaveRoomFor({ files: 5, plans: 5 });
    await workIn('shop');
    expect(await scene.liveTexts()).toEqual([expect.stringContaining(RULE)]);
  },
);

test('what the user picked of Codex stays with its memory, whatever other titles begin like its own', async () => {
  const { scene, computer, coordinator } = await setUp();
  // The titles agree in their first 60 characters, twelve times 'shop ' with its space, and differ
  // after that. A key cut too early would be the same for refunds and salaries.
  const groupsOf = (texts: Record<string, string>) => {
    const sections = Object.entries(texts).map(
      ([title, text]) => `# Task Group: ${'shop '.repeat(12)}${title}\napplies_to: cwd=any workflow\n${text}`,
    );
    computer.write('.codex/memories/MEMORY.md', sections.join('\n\n'));
    return coordinator.syncNow();
  };
  await coordinator.setHostIncluded('codex', true);
  await groupsOf({ refunds: fact(1) });
  await coordinator.setItemPick((await coordinator.previewHost('codex')).items[0]!.item_key, 'include');
  // The salaries come first now, and the refunds have new words. The choice to include has to
  // follow the refunds, whatever their position or hash.
  await groupsOf({ salaries: SECRET, refunds: fact(2) });
  expect(await scene.liveTexts()).toEqual([expect.stringContaining(fact(2))]);
  await groupsOf({ salaries: SECRET });
  expect(JSON.stringify(await scene.documents())).not.toContain(SECRET);
});

test('a memory of Codex that was archived under the key of an earlier version stays away', async () => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  groups(computer, RULE);
  await coordinator.forget({ key: (await coordinator.syncNow())!.notes[0]!.key, reason: 'archive' });
  // Turns the state into what an earlier version wrote: the key has no hash of the title behind
  // 'untitled', the list of archived notes is empty, and the one record hangs under an id that
  // keys.memory points to.
  await computer.choose((state) => {
    state.archivedNotes = [];
    state.keys.memory = { 'codex:memory:MEMORY.md#untitled': 'earlier' };
    state.docs.memory = { earlier: Object.values(state.docs.memory)[0]! };
  });
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for(['reworded', 'deleted, and back reworded'])(
  'a forgotten group of this checkout stays out when it is %s, though another checkout has the same one',
  async (how) => {
    const { scene, computer, coordinator, workIn } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    // Both checkouts have the same title and the same text at first. The copy for clone stays in
    // the file throughout, so the forgotten text does not vanish from the file as a whole; just
    // the shop's place loses it.
    groupsOf(computer, { shop: leaving('March'), clone: leaving('March') });
    await workIn('clone', 'shop');
    await coordinator.forget({ key: (await coordinator.syncNow())!.notes[0]!.key });
    if (how !== 'reworded') {
      groupsOf(computer, { clone: leaving('March') });
      await coordinator.syncNow();
    }
    groupsOf(computer, { shop: leaving('April'), clone: leaving('March') });
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([]);
  },
);

test('a group is shared though one of another checkout has the same title and was left out', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  // The key is the same for both groups, GROUP_KEY, since it comes from the title. The choice is
  // made while working in clone and may not reach the group of the shop.
  groupsOf(computer, { clone: leaving('March'), shop: fact(1) });
  await workIn('clone');
  await coordinator.setItemPick(GROUP_KEY, 'exclude');
  await workIn('shop', 'clone', 'shop');
  expect(await scene.liveTexts()).toEqual([expect.stringContaining(fact(1))]);
});

test('what was one note with a text that is left out may say by now what was left out before', async () => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setItemPick(computer.remember('secret', leaving('March')), 'exclude');
  const rule = computer.remember('rule', RULE);
  computer.remember('notes', OPPOSITE);
  // RULE and OPPOSITE have the same words, so the two files become one note with two item keys.
  // Leaving out rule afterwards touches a note to which notes.md no longer belongs by its words.
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ item_keys: [expect.any(String), expect.any(String)] }]);
  rmSync(join(computer.home, MEMORY_FOLDER, 'secret.md'));
  // In one step secret.md goes and notes.md takes over its content with another month, so the text
  // is a later wording of what was left out and no longer a twin of rule.
  computer.remember('notes', leaving('April'));
  await coordinator.setItemPick(rule, 'exclude');
  expect(await scene.liveTexts()).toEqual([]);
});

test('a memory whose twin was left out can still be forgotten on another computer, in other words', async () => {
  const { scene, computer, coordinator } = await setUp();
  const other = scene.computer();
  const there = coordinatorOf(other).coordinator;
  for (const one of [computer, other]) one.remember('leave', leaving('March'));
  // The exclamation mark gives the twin another hash while the words stay the same. Leaving it out
  // here must not shield leave.md from being forgotten elsewhere.
  const twin = computer.remember('twin', `${leaving('March')}!`);
  await coordinator.syncNow();
  await coordinator.setItemPick(twin, 'exclude');
  await there.syncNow();
  // There the memory reads May when it is forgotten, while here it still reads March. The text
  // forgotten there equals neither file here.
  other.remember('leave', leaving('May'));
  await there.forget({ key: (await there.syncNow())!.notes[0]!.key });
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for(IN_SHARED_FILES)(
  'a left-out %s stays out when it comes to say what another one said that stood beside it',
  async ([, host, write]) => {
    const { scene, computer, coordinator } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    // At first there is no room, and after that no write is left, so April stays unshared until
    // the last step. That makes it look like a plausible rewording of March once it takes its
    // place.
    await scene.leaveRoomFor({ files: 0, plans: 0 });
    write(computer, leaving('March'), leaving('April'));
    await coordinator.syncNow();
    const [march] = (await coordinator.previewHost(host)).items;
    await coordinator.setItemPick(march!.item_key, 'exclude');
    await scene.leaveRoomFor({ files: 5, plans: 5 });
    await scene.enrol({ writes: 1000 });
    await coordinator.syncNow();
    // April disappears for one pass and returns alone. By then March has gone, so the line has to
    // be read as what the left-out one says now.
    write(computer, leaving('March'));
    await coordinator.syncNow();
    await scene.enrol({ writes: 0 });
    write(computer, leaving('April'));
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([]);
  },
);

test.for([
  ['line', 'claude', 'shop', lines],
  ['line', 'claude', 'clone', lines],
  ['group', 'codex', 'shop', groups],
] as const)(
  'a %s of %s that was shared again is left out with what took its place, in %s',
  async ([, host, checkout, write]) => {
    const { scene, computer, coordinator, workIn } = await setUp();
    const pick = async (choice: 'exclude' | 'include') =>
      coordinator.setItemPick((await coordinator.previewHost(host)).items[0]!.item_key, choice);
    await coordinator.setHostIncluded('codex', true);
    // With no write left, neither March nor April is uploaded at first, and the service can't help
    // to tell them apart.
    await scene.enrol({ writes: 1000 });
    write(computer, leaving('March'));
    await workIn('shop');
    // Exclude, then include: March now counts as shared again. The later exclude is for April,
    // which took its place, and has to end that earlier permission, or March would go out when it
    // returns.
    await pick('exclude');
    await pick('include');
    write(computer, leaving('April'));
    await workIn(checkout);
    await pick('exclude');
    await scene.enrol({ writes: 0 });
    write(computer, leaving('March'));
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([]);
  },
);

test('what stood beside a like left-out text waits all the same while it quotes one that is left out later', async () => {
  const { scene, computer, coordinator } = await setUp();
  await scene.leaveRoomFor({ files: 0, plans: 0 });
  const key = 'The spare key lies under the third flower pot';
  const march = computer.remember('march', `${leaving('March')} because of her new job`);
  // Against march.md the line lacks one word, as it says April instead of March, so told stays
  // below 1; since the line was here before the choice, fateOf drops that claim. The spare key is
  // there in full, told is 1, and that claim makes it wait.
  lines(computer, `${leaving('April')} because of her new job. ${key}`);
  await coordinator.syncNow();
  await coordinator.setItemPick(march, 'exclude');
  await coordinator.setItemPick(computer.remember('key', key), 'exclude');
  await scene.leaveRoomFor({ files: 5, plans: 5 });
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ state: 'waiting', reason: 'quotes_held_back' }]);
});

test('a skill that is like a left-out one can still be forgotten on another computer, in other words', async () => {
  const { scene, computer, coordinator } = await setUp();
  const other = scene.computer();
  const there = coordinatorOf(other).coordinator;
  const write = (on: TestComputer, name: string, month: string) => on.skill('.claude/skills', name, leaving(month), 60);
  write(computer, 'leave', 'March');
  write(computer, 'absence', 'April');
  await coordinator.syncNow();
  await coordinator.setItemPick('claude:skill:claude-user/leave', 'exclude');
  write(other, 'absence', 'May');
  const { key, copies, content_hash } = (await there.syncNow())!.skills[0]!;
  const items = copies.map(({ item_key }) => ({ host: 'claude' as const, item_key, content_hash }));
  await there.forget({ kind: 'skill', key, items });
  expect((await coordinator.syncNow())!.skills).toMatchObject([{ state: 'excluded' }, { state: 'excluded' }]);
});

test('a shared skill stays so after work in another checkout, though a like one was left out and is gone', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  for (const [name, month] of [
    ['leave', 'March'],
    ['absence', 'April'],
  ] as const) {
    computer.skill('.claude/skills', name, leaving(month), 60);
  }
  await workIn('shop');
  await coordinator.setItemPick('claude:skill:claude-user/leave', 'exclude');
  rmSync(join(computer.home, '.claude/skills/leave'), { recursive: true });
  await workIn('clone', 'shop');
  expect((await coordinator.syncNow())!.skills).toMatchObject([{ name: 'absence', state: 'synced' }]);
  expect(await scene.liveTexts('skill')).toContainEqual(expect.stringContaining('April'));
});

test('a memory waits that has most of the words left out in the folder of another checkout, and so does a skill', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  computer.write('.claude/settings.json', '{}');
  computer.write(`${folderFor(computer, 'shop')}/tests.md`, 'Run the tests with npm test before every push');
  await workIn('shop');
  await coordinator.setItemPick((await coordinator.previewHost('claude')).items[0]!.item_key, 'exclude');
  // Counted as plain words, seven of the nine in the left-out text return here: run, the, with,
  // npm, before, every and push. That is 0.78, above QUOTED with 0.6, and seven is more than the
  // five that FEWEST_QUOTED asks for.
  const other = 'Run the linter with npm run lint before every push. Then wait for the pipeline, and ask Ann';
  computer.write(`${folderFor(computer, 'clone')}/linter.md`, other);
  await workIn('clone');
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ state: 'waiting', reason: 'quotes_held_back' }]);
  expect(await scene.liveTexts()).toEqual([]);

  const skill = (more = '') =>
    computer.skill('.claude/skills', 'review', `Ask Ann for a review on Mondays.${more}`, 60);
  skill();
  await workIn('clone');
  rmSync(join(computer.home, folderFor(computer, 'shop'), 'tests.md'));
  // The skill was shared without this sentence first. Now six of the nine words stand in it, 0.67,
  // so it waits, and the service keeps the version without them.
  skill(' Run the tests with npm test.');
  await workIn('clone');
  expect(await scene.liveTexts('skill')).toEqual([expect.not.stringContaining('npm test')]);
});

test('a plan goes on waiting after work in a checkout that has plans of its own', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  await coordinator.setItemPick(computer.remember('maria', leaving('March')), 'exclude');
  computer.plan('handover', `# Handover\n\n${leaving('April')}`, 60);
  computer.write('clone/.cursor/plans/tests.plan.md', `# Tests\n\n${fact(1)}`, 60);
  await workIn('shop', 'clone', 'shop');
  expect((await scene.liveTexts('plan')).join()).not.toContain('Maria');
});

test('work in a checkout that has only the left-out opposite of a memory archives nothing', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  computer.write('.claude/settings.json', '{}');
  // early.md is in both checkouts and late.md just in the shop, with the same words in another
  // order. Seen from clone, the shared text is absent and its left-out opposite present, which
  // must not read as a reason to archive.
  for (const name of ['clone', 'shop']) computer.write(`${folderFor(computer, name)}/early.md`, OPPOSITE, 30);
  computer.write(`${folderFor(computer, 'shop')}/late.md`, RULE);
  await workIn('shop', 'clone', 'shop');
  const { items } = await coordinator.previewHost('claude');
  await coordinator.setItemPick(items.find(({ title }) => title === 'early')!.item_key, 'exclude');
  const documents = await scene.documents({ status: 'active' });
  expect(documents).toMatchObject([{ body: RULE }]);
  await workIn('clone');
  expect(await scene.documents({ status: 'active' })).toEqual(documents);
});

test.for<[string, (computer: TestComputer) => string, (computer: TestComputer) => unknown]>([
  [
    'copy in another agent',
    (computer) => {
      groups(computer, RULE);
      return GROUP_KEY;
    },
    () => {},
  ],
  [
    'file had the name of a text that',
    (computer) => computer.remember('notes', fact(1)),
    (computer) => {
      // First the left-out text gets a new name, then the shared one takes the old name. In the
      // other order the shared text would overwrite the left-out one before that had moved.
      rename(computer, 'notes', 'leave');
      rename(computer, 'shared', 'notes');
    },
  ],
  [
    'file has replaced a text that',
    (computer) => computer.remember('notes', fact(1)),
    (computer) => rename(computer, 'shared', 'notes'),
  ],
])('a memory whose %s was left out outlives that its agent is switched off and on', async ([, write, change]) => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  computer.remember('shared', RULE);
  const leftOut = write(computer);
  await coordinator.syncNow();
  await coordinator.setItemPick(leftOut, 'exclude');
  change(computer);
  await coordinator.syncNow();
  const documents = await scene.documents({ status: 'active' });
  expect(documents).toMatchObject([{ body: RULE }]);
  // The agent is switched off and then on again, with its files unchanged. Comparing whole
  // documents shows that RULE kept its own document and did not get a new one.
  for (const included of [false, true]) await coordinator.setHostIncluded('claude', included);
  expect(await scene.documents({ status: 'active' })).toEqual(documents);
});

test('a skill that is like a left-out memory of another checkout waits in a new one until it is included there', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  computer.write('.claude/settings.json', '{}');
  computer.write(`${folderFor(computer, 'shop')}/leave.md`, leaving('March'));
  await workIn('shop');
  const [memory] = (await coordinator.previewHost('claude')).items;
  await coordinator.setItemPick(memory!.item_key, 'exclude');
  computer.skill('.claude/skills', 'leave', leaving('April'), 60);
  await workIn('clone');
  const [skill] = (await coordinator.syncNow())!.skills;
  expect(skill).toMatchObject({ state: 'waiting', reason: 'quotes_held_back' });
  // A waiting text is no choice: items still holds the one exclude that the user made.
  expect((await computer.state()).items).toEqual({ [memory!.item_key]: 'exclude' });
  await coordinator.setItemPick(skill!.copies[0]!.item_key, 'include');
  expect(await scene.liveTexts('skill')).toEqual([expect.stringContaining('April')]);
});

test.for([
  ['is deleted and comes back', 'shop'],
  ['is reworded on the way to a new checkout', 'clone'],
] as const)('a left-out skill that %s under another name stays out, reworded again and again', async ([, checkout]) => {
  const { scene, computer, coordinator, workIn } = await setUp();
  computer.skill('.claude/skills', 'leave', 'Maria told us that she leaves in March: plan the handover');
  const [skill] = (await coordinator.syncNow())!.skills;
  await coordinator.setItemPick(skill!.copies[0]!.item_key, 'exclude');
  await scene.standIn.clearRequests();
  rmSync(join(computer.home, '.claude/skills/leave'), { recursive: true });
  // In the shop a pass sees the deletion first. In the clone the first pass after the choice finds
  // the new name and the new wording together.
  if (checkout === 'shop') await coordinator.syncNow();
  // The last text shares three words with the original one, Maria, she and in, but five with the
  // one between them. It is recognised through that middle wording, which therefore has to be
  // remembered as well.
  for (const text of [
    'Maria hinted that she leaves in April: plan a handover',
    'Maria hinted she quits in April: find another',
  ]) {
    computer.skill('.claude/skills', 'handover', text, 60);
    await workIn(checkout);
  }
  expect(JSON.stringify(await scene.standIn.requests())).not.toContain('Maria');
});

test.for<[string, (computer: TestComputer, other: TestComputer) => Promise<unknown>]>([
  [
    'had a copy that is gone',
    async (computer) => {
      computer.remember('copy', leaving('March'));
      await computer.sync();
      rmSync(join(computer.home, MEMORY_FOLDER, 'copy.md'));
    },
  ],
  [
    'was reworded in another checkout',
    async (computer) => {
      const { ferylRoot } = computer;
      // The rewording happens in clone, so the shop's last pass still knows March while the
      // service has April. The root is put back afterwards so that the choice below is made in the
      // shop.
      computer.ferylRoot = join(computer.home, 'clone');
      mkdirSync(computer.ferylRoot);
      await computer.sync();
      computer.remember('leave', leaving('April'));
      await computer.sync();
      computer.ferylRoot = ferylRoot;
    },
  ],
  [
    'was reworded on another computer',
    async (_, other) => {
      for (const month of ['March', 'April']) {
        other.remember('leave', leaving(month));
        await other.sync();
      }
    },
  ],
])('what a memory said before is no longer told once it is left out, though it %s', async ([, act]) => {
  const { scene, computer, coordinator } = await setUp();
  const itemKey = computer.remember('leave', leaving('March'));
  await coordinator.syncNow();
  await act(computer, scene.computer());
  computer.remember('leave', leaving('May'));
  await coordinator.setItemPick(itemKey, 'exclude');
  expect([await scene.liveTexts(), instructionsOf(computer)]).toEqual([[], expect.not.stringContaining('Maria')]);
});

test.for([
  ['line of the index', lines],
  ['group of Codex', groups],
] as const)('a left-out memory is told no more once its copy, a %s, is deleted too', async ([, write]) => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  // The full stop makes another hash with the same words. The choice covers the file, so the copy
  // may keep the memory alive until it goes as well.
  const itemKey = computer.remember('rule', `${RULE}.`);
  write(computer, RULE);
  await coordinator.syncNow();
  await coordinator.setItemPick(itemKey, 'exclude');
  expect(await scene.liveTexts()).toEqual([expect.stringContaining(RULE)]);
  write(computer);
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for<['memory' | 'plan', (computer: TestComputer, ...texts: string[]) => unknown]>([
  [
    'memory',
    (computer, ...texts) => {
      // The two titles have the same three words in another order, so neither the title nor LONG
      // tells the groups apart; the last sentence has to.
      const groups = texts.map(
        (text, at) => `# Task Group: ${['Release day checklist', 'Checklist: release day'][at]}\n${text}`,
      );
      // With a string as its pattern, replace changes the first line break alone, so applies_to
      // lands directly under the title and a blank line comes before the text.
      const here = groups.map((group) => group.replace('\n', `\napplies_to: cwd=${computer.ferylRoot}\n\n`));
      computer.write('.codex/memories/MEMORY.md', here.join('\n\n'), 60);
    },
  ],
  [
    'plan',
    (computer, ...texts) => {
      // The name comes from the end of the text without its full stop: ' harbour' for the first
      // and 'ck it up' for the second, so two plans with one title get two files.
      for (const text of texts) computer.plan(text.slice(-9, -1), `# Release day\n\n## Goal\n${text}`, 60);
    },
  ],
])(
  'a left-out %s is told no more though a new one is like it, and is back once it is included',
  async ([kind, write]) => {
    const { scene, computer, coordinator } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    const texts = [
      'Logs older than thirty days live in the frozen bucket called harbour.',
      'Tag the commit first, then wait for the nightly job to pick it up.',
    ];
    const [first, second] = texts.map((text) => `${LONG} ${text}`) as [string, string];
    write(computer, first);
    const { notes, plans } = (await coordinator.syncNow())!;
    const { item_keys } = [...notes, ...plans][0]!;
    write(computer, first, second);
    await coordinator.setItemPick(item_keys, 'exclude');
    for (const _ of ['the next pass', 'the one after it']) {
      await coordinator.syncNow();
      expect((await scene.liveTexts(kind)).join()).not.toContain('harbour');
    }
    await coordinator.setItemPick(item_keys, 'include');
    expect((await scene.liveTexts(kind)).join()).toContain(LONG);
  },
);

test.for([
  ['now quotes it', [LONG, `${LONG} Tag the commit first, then wait for the nightly job to pick it up.`]],
  ['has yielded to it', [LONG.replace('refuses', 'rejects'), LONG.replace('refuses', 'rejects')]],
] as const)('a left-out memory is told no more though its document is that of a file which %s', async ([_, texts]) => {
  const { scene, computer, coordinator } = await setUp();
  const other = scene.computer();
  // The document starts on the other computer with LONG, and the file release here meets it,
  // either with the same words or with one verb changed. Then LONG is left out by way of a second
  // file on this computer.
  other.remember('release', LONG, 30);
  await other.sync();
  computer.remember('release', texts[0], 60);
  await coordinator.syncNow();
  computer.remember('release', texts[1], 60);
  await coordinator.setItemPick(computer.remember('copy', LONG), 'exclude');
  await coordinator.syncNow();
  // On a list, toContain compares whole entries, so a document that says exactly LONG fails here,
  // and a longer or slightly reworded one does not.
  expect(await scene.liveTexts()).not.toContain(LONG);
});

test('a question about a forgotten text is not sent while first the suppressions, then the documents fail', async () => {
  const { scene, standIn, computer, coordinator, duringOutage } = await setUp();
  computer.remember('notes', OTHER);
  await coordinator.syncNow();
  const [document] = await scene.documents();
  const version_number = Number(document!.version_number) + 1;
  // The edit on the site raises the version, and the file changes as well, so both sides have
  // moved away from the last common text. That gives the sync something to ask about, with the
  // forgotten text in the question.
  await standIn.update('documents', document!.id, { body: 'Edited on the site.', version_number });
  const item_key = computer.remember('notes', leaving('March'));
  const content_hash = contentHash(leaving('March'));
  await standIn.seed('suppressions', { project_id: projectId, host: 'claude', item_key, content_hash });
  // exchangeSuggestions sends questions when the documents were pulled and the suppressions are
  // known. The first pass lacks the suppressions, the second the documents, and a question kept in
  // the state from one to the other must not slip out.
  await standIn.fault({ path: '/feryl/suppressions', status: 403, times: 1 });
  await coordinator.syncNow();
  await duringOutage(() => coordinator.syncNow());
  expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');
});

test('the name that a left-out file had only during an outage is free for another', async () => {
  const { scene, computer, coordinator, duringOutage } = await setUp();
  await coordinator.setItemPick(computer.remember('notes', fact(1)), 'exclude');
  rename(computer, 'notes', 'holidays');
  // The name holidays belongs to the text just while the documents can't be listed. It must not be
  // remembered as a place of the left-out text, or fact(2) would be held back under it.
  await duringOutage(() => coordinator.syncNow());
  rename(computer, 'holidays', 'leave');
  computer.remember('holidays', fact(2));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(2)]);
});

test('the name of a left-out file that is gone is free in other capitals', async () => {
  const { scene, computer, coordinator } = await setUp();
  // For files, places are looked up by their exact key; the map without capitals serves lines with
  // a linked_key. So Notes.md and notes.md are two places, and the later text starts afresh.
  await coordinator.setItemPick(computer.remember('Notes', fact(1)), 'exclude');
  rmSync(join(computer.home, MEMORY_FOLDER, 'Notes.md'));
  await coordinator.syncNow();
  computer.remember('notes', fact(2));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(2)]);
});

test('what is left out during an outage is so for good, whatever its file is called', async () => {
  const { scene, computer, coordinator, duringOutage } = await setUp();
  const itemKey = computer.remember('notes', fact(1));
  await coordinator.syncNow();
  expect(await duringOutage(() => coordinator.setItemPick(itemKey, 'exclude'))).toMatchObject({ notes: [] });
  rename(computer, 'notes', 'holidays');
  await duringOutage(() => coordinator.syncNow());
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test('in an outage nobody is asked about a text that has only the name of a forgotten one', async () => {
  const { standIn, computer, coordinator, noteOf, duringOutage } = await setUp();
  computer.remember('journal', leaving('March'));
  await coordinator.forget({ key: (await noteOf('journal')).key });
  rename(computer, 'journal', 'maria');
  computer.remember('journal', fact(1));
  await coordinator.syncNow();
  expect(await duringOutage(() => coordinator.syncNow())).toMatchObject({ suggestions: [] });
  expect(await standIn.read('suggestions')).toEqual([]);
});

test('a left-out line that is copied and reworded while the documents cannot be read stays out', async () => {
  const { scene, computer, coordinator, noteOf, duringOutage } = await setUp();
  lines(computer, SECRET);
  await coordinator.setItemPick((await noteOf(SECRET)).item_keys, 'exclude');
  computer.remember('maria', SECRET);
  lines(computer, OTHER, REWORDED);
  await duringOutage(() => coordinator.syncNow());
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([OTHER]);
});

test('a checkout that is new lists what another computer shared, though it is like a left-out line', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  const other = scene.computer();
  const [secret, shared] = ['Use the key of Ann for deploys on Friday', 'Use the key of Bob for tests on Friday'];
  lines(other, shared);
  await other.sync();
  lines(computer, secret);
  await coordinator.setItemPick((await noteOf(secret)).item_keys, 'exclude');
  // Seven of the nine words are those of the left-out line: use, the, key, of, for, on and Friday.
  // But this text is shared already, and against such a text fateOf keeps a claim just when
  // isSameMemory is true.
  lines(computer, shared);
  computer.ferylRoot = join(computer.home, 'clone');
  mkdirSync(computer.ferylRoot);
  await coordinator.syncNow();
  expect(instructionsOf(computer)).toContain('Bob');
});

test.for<[string, (computer: TestComputer) => unknown]>([
  ['renamed and reworded after an outage', (computer) => computer.remember('maria', leaving('April'))],
  ['renamed and reworded', (computer) => computer.remember('maria', leaving('April'))],
  ['a line of the index after an outage, reworded', (computer) => lines(computer, leaving('April'))],
  ['rewritten', (computer) => computer.remember('leave', fact(1))],
])('a file that was forgotten on another computer stays out when it is %s', async ([how, write]) => {
  const { scene, computer, coordinator, duringOutage } = await setUp();
  const other = scene.computer();
  for (const one of [computer, other]) one.remember('leave', leaving('March'));
  await coordinator.syncNow();
  const there = coordinatorOf(other).coordinator;
  const [note] = (await there.syncNow())!.notes;
  await there.forget({ key: note!.key });
  // In the cases with an outage a pass without documents comes between the forgetting and the
  // change. In the others this computer first hears of it in the very pass that meets the changed
  // file.
  if (how.includes('outage')) await duringOutage(() => coordinator.syncNow());
  // No pass runs between the removal and the new file. In the last case both are leave.md, so the
  // sync sees a rewritten file and not a deleted one.
  rmSync(join(computer.home, MEMORY_FOLDER, 'leave.md'));
  write(computer);
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for(IN_SHARED_FILES)(
  'a %s that was forgotten on another computer stays out when it is cut short',
  async ([, , write]) => {
    const { scene, computer, coordinator } = await setUp();
    const other = scene.computer();
    const there = coordinatorOf(other).coordinator;
    for (const one of [coordinator, there]) await one.setHostIncluded('codex', true);
    for (const one of [computer, other])
      write(one, `${leaving('March')} because of a new job, and her team learns it on Friday`);
    await coordinator.syncNow();
    await there.forget({ key: (await there.syncNow())!.notes[0]!.key });
    // The four words come from the forgotten text, so taken is 1, though told is small. In its own
    // file likenessOf takes the larger of the two, which is why such a stump is still recognised;
    // elsewhere the smaller would count.
    write(computer, 'Maria leaves in March');
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([]);
  },
);

test('a file that is like a text forgotten on another computer is free once it says something else', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  const other = scene.computer();
  computer.remember('maria', leaving('March'));
  await coordinator.forget({ key: (await noteOf('maria')).key });
  // This file was not forgotten itself, it is merely like a text forgotten elsewhere. keepsItsFile
  // therefore doesn't claim it by its place, and fact(1) is judged by its words.
  other.remember('journal', leaving('April'));
  await other.sync();
  expect(await scene.liveTexts()).toEqual([]);
  other.remember('journal', fact(1));
  await other.sync();
  expect(await scene.liveTexts()).toEqual([fact(1)]);
});

test('a choice that an earlier version stored by the key alone holds for the text, in every checkout', async () => {
  const { scene, computer, coordinator } = await setUp();
  await computer.pick(computer.remember('salary', fact(1)), 'exclude');
  await coordinator.syncNow();
  rename(computer, 'salary', 'pay');
  expect((await coordinator.previewHost('claude')).items).toMatchObject([{ pick: 'exclude', eligible: false }]);
  computer.ferylRoot = join(computer.home, 'worktree');
  mkdirSync(computer.ferylRoot);
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);

  // Taken back under its new name in one checkout, it is free under every name in the other.
  await coordinator.setItemPick('claude:memory:custom/pay.md', null);
  rename(computer, 'pay', 'salary');
  computer.ferylRoot = join(computer.home, 'shop');
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(1)]);
});

test('a file that was left out stays out when it is rewritten after work in another checkout', async () => {
  const { scene, computer, coordinator } = await setUp();
  const write = (checkout: string, text: string) => computer.write(`${folderFor(computer, checkout)}/journal.md`, text);
  computer.write('.claude/settings.json', '{}');
  mkdirSync(join(computer.home, 'clone'));
  write('shop', fact(1));
  // Both folders hold the same text, and a pass in clone finds its own copy there. The choice for
  // the shop's place has to last until work returns, when the file says something else.
  write('clone', fact(1));
  const [note] = (await coordinator.syncNow())!.notes;
  await coordinator.setItemPick(note!.item_keys, 'exclude');
  computer.ferylRoot = join(computer.home, 'clone');
  await coordinator.syncNow();
  write('shop', fact(2));
  computer.ferylRoot = join(computer.home, 'shop');
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for(['left out', 'forgotten'])('what was %s stays so when it moves to another checkout, reworded', async (how) => {
  const { scene, standIn, computer, coordinator, noteOf } = await setUp();
  const write = (checkout: string, text: string) =>
    computer.write(`${folderFor(computer, checkout)}/MEMORY.md`, `- ${text}`);
  computer.write('.claude/settings.json', '{}');
  write('shop', leaving('March'));
  const { key, item_keys } = await noteOf(leaving('March'));
  await (how === 'forgotten' ? coordinator.forget({ key }) : coordinator.setItemPick(item_keys, 'exclude'));
  await standIn.clearRequests();
  // The old place gets another text, and the rewording appears in a checkout that was not synced
  // before. Neither the place nor the hash is left as a link, just the likeness of the words.
  write('shop', fact(1));
  computer.ferylRoot = join(computer.home, 'clone');
  mkdirSync(computer.ferylRoot);
  write('clone', leaving('April'));
  await coordinator.syncNow();
  expect([await scene.liveTexts(), instructionsOf(computer)]).toEqual([[], expect.not.stringContaining('April')]);
  expect(JSON.stringify(await standIn.requests())).not.toMatch(/april/i);
});

test('what stood beside a left-out line is no later wording of it, though there was no room to share it', async () => {
  const { computer, coordinator, noteOf } = await setUp();
  // The lines share a form and differ in the number and the port, from number0 with port 4000 to
  // number54 with port 4054. Once the first is gone, its neighbours look like rewordings of it,
  // but they were here before.
  const ports = Array.from({ length: 55 }, (_, at) => `The service number${at} always listens on port ${4000 + at}`);
  lines(computer, ...ports);
  const { item_keys } = await noteOf(ports[0]!);
  await coordinator.setItemPick(item_keys, 'exclude');
  lines(computer, ...ports.slice(1));
  await coordinator.syncNow();
  expect((await coordinator.previewHost('claude')).items.filter(({ pick }) => pick)).toEqual([]);
});

test.for([
  ['line', lines],
  ['group', groups],
] as const)(
  'a left-out %s may grow and shrink, but a long one that comes after it was deleted is another',
  async ([, write]) => {
    const { scene, standIn, computer, coordinator } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    const notesNow = async () => (await coordinator.syncNow())!.notes.flatMap(({ item_keys }) => item_keys);
    write(computer, leaving('March'), 'Bob is on leave until March');
    await coordinator.setItemPick(await notesNow(), 'exclude');
    await standIn.clearRequests();
    const more = 'Until then Ann learns how the refunds work, and Tom takes over all of her reviews';
    // The line grows by a sentence and changes its month. In its own file the larger of told and
    // taken counts, so growing does not hide the old text, and the requests must not have the
    // added sentence either.
    write(computer, `${leaving('April')}. ${more}`);
    expect(await notesNow()).toEqual([]);
    expect(JSON.stringify(await standIn.requests())).not.toContain('refunds');
    write(computer, leaving('May'));
    expect(await notesNow()).toEqual([]);
    expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');

    // Four of the six words of 'Bob is on leave until March' come back here: is, on, until and
    // March. That share is 0.67, but four is below FEWEST_QUOTED, so it does not count as a
    // quotation.
    const other =
      'The staging server is on port 4000 until it moves to the new rack, which the hosting team plans for March';
    write(computer, other);
    await coordinator.syncNow();
    expect((await scene.liveTexts()).join()).toContain(other);
  },
);

test.for([
  ['line', lines],
  ['group', groups],
] as const)('a long %s that has the words of a left-out one here and there is another', async ([, write]) => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  write(computer, 'Ann runs the tests on Friday', leaving('March'));
  const { notes } = (await coordinator.syncNow())!;
  await coordinator.setItemPick(
    notes.flatMap(({ item_keys }) => item_keys),
    'exclude',
  );
  // The six words of 'Ann runs the tests on Friday' occur here, yet scattered over two sentences.
  // told looks at a passage as long as the held text, so words spread like this do not add up.
  const stands =
    'The server runs on port 80, and Ann restarts it. Each Friday its logs are cleared, and the slow tests start';
  write(computer, 'Ann runs the tests on Friday', leaving('March'), stands);
  await coordinator.syncNow();
  // Six of the nine words about Maria are here: told, us, in, that, she and March. They too lie
  // far apart, and this time the left-out text goes away in the same step, which makes a rewording
  // more likely at first sight.
  const gone =
    'The vendor told everyone at the fair what the new prices are. By the end of March she sends all of it to us in writing, so that we can plan';
  write(computer, 'Ann runs the tests on Friday', stands, gone);
  await coordinator.syncNow();
  expect((await scene.liveTexts()).join()).toMatch(/server.*vendor|vendor.*server/s);
});

test.for(IN_SHARED_FILES)(
  'a long %s is shared though the only one, left out before any was shared, is gone',
  async ([, host, write]) => {
    const { scene, computer, coordinator } = await setUp();
    write(computer, leaving('March'));
    await coordinator.setItemPick((await coordinator.previewHost(host)).items[0]!.item_key, 'exclude');
    await coordinator.setHostIncluded(host, true);
    write(computer);
    await coordinator.syncNow();
    // 'told us that she leaves' stands side by side, five of the nine words or 0.56, just under
    // QUOTED. 'in' and 'March' come at the end, too far off to be in a passage of that length.
    const other =
      'The vendor told us that she leaves all prices as they are, which the finance team has planned for in March';
    write(computer, other);
    await coordinator.syncNow();
    expect((await scene.liveTexts()).join()).toContain(other);
  },
);

test('a left-out group may grow while work goes on in another checkout, whose pass does not see it', async () => {
  const { standIn, computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  const [shop, clone] = [computer.ferylRoot, join(computer.home, 'clone')];
  const write = (text: string) =>
    computer.write(
      '.codex/memories/MEMORY.md',
      `# Task Group: Team\napplies_to: cwd=${shop}\n${text}\n\n# Task Group: Tests\napplies_to: cwd=${clone}\n${fact(1)}`,
    );
  write(leaving('March'));
  const [note] = (await coordinator.syncNow())!.notes;
  await coordinator.setItemPick(note!.item_keys, 'exclude');
  await standIn.clearRequests();
  mkdirSync(clone);
  computer.ferylRoot = clone;
  // In clone the Team group belongs to another checkout, and the pass does not see it. That must
  // not be taken for its deletion, or the grown group would later be judged like a new text.
  await coordinator.syncNow();
  write(`${leaving('April')}. Until then Ann learns how the refunds work, and Tom takes over all of her reviews`);
  computer.ferylRoot = shop;
  await coordinator.syncNow();
  expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');
});

test('what is like a left-out text that still stands waits, in its file and in another, until it is included', async () => {
  const { scene, computer, coordinator } = await setUp();
  lines(computer, leaving('March'), 'Use npm');
  const { notes } = (await coordinator.syncNow())!;
  await coordinator.setItemPick(
    notes.flatMap(({ item_keys }) => item_keys),
    'exclude',
  );
  // 'Use npm' is quoted in full, so told is 1, but that is two words and FEWEST_QUOTED asks for
  // five. The long line is therefore free, while the two texts about Maria wait because March
  // still stands beside them.
  lines(computer, leaving('March'), 'Use npm', leaving('April'), 'Use npm for all tests of the shop');
  const may = computer.remember(
    'maria',
    `She told us in confidence: Maria leaves in May. Plan the refunds without her.`,
  );
  for (const _firstAndNext of [1, 2]) {
    const waiting = (await coordinator.syncNow())!.notes.filter(({ reason }) => reason === 'quotes_held_back');
    expect(waiting).toHaveLength(2);
    expect(await scene.liveTexts()).toEqual(['Use npm for all tests of the shop']);
  }
  await coordinator.setItemPick(may, 'include');
  expect((await scene.liveTexts()).join()).toMatch(/May.*npm/);
});

test('what waits because it is like a left-out text is shared once that is', async () => {
  const { scene, computer, coordinator } = await setUp();
  const march = computer.remember('march', leaving('March'));
  await coordinator.setItemPick(march, 'exclude');
  computer.remember('april', leaving('April'));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
  // Taking back the choice frees the waiting text in the same call: no syncNow follows before the
  // check, so setItemPick has to bring the service up to date itself.
  await coordinator.setItemPick(march, null);
  expect(await scene.liveTexts()).toEqual([leaving('April'), leaving('March')]);
});

test('of many notes of one form one is left out and deleted, and only the others that come later are shared', async () => {
  const { scene, computer, coordinator } = await setUp();
  const log = (day: number) =>
    computer.remember(
      `deploy-${day}`,
      `Deployed version 1.${day}.0 to staging on March ${day}. All tests passed, and Ann watched the error rate.`,
    );
  for (let day = 1; day <= 4; day++) log(day);
  await coordinator.syncNow();
  await coordinator.setItemPick(log(3), 'exclude');
  rmSync(join(computer.home, MEMORY_FOLDER, 'deploy-3.md'));
  await coordinator.syncNow();
  for (const day of [5, 6]) {
    log(day);
    await coordinator.syncNow();
  }
  // Four minus the one left out, plus days 5 and 6, makes five. A new day differs from the
  // left-out one by its numbers, just as it differs from the shared days, so it may as well come
  // from those.
  expect(await scene.liveTexts()).toHaveLength(5);

  // But not the one that was left out, in other words.
  computer.remember('again', 'On March 3, Ann watched the error rate: version 1.3.0 was deployed to staging.');
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toHaveLength(5);
});

test('a left-out plan is known by few of its wordings, and by its first one, however often it changes', async () => {
  const { standIn, computer, coordinator } = await setUp();
  const write = (name: string, version: number, ticked: number) => {
    const boxes = [1, 2, 3, 4].map((step) => `- [${step <= ticked ? 'x' : ' '}] Step${step}`);
    computer.plan(name, `# Vouchers\n\nAn x marks what is done. Version${version}\n\n${boxes.join('\n')}`);
  };
  const wordings = async () => Object.keys((await computer.state()).heldTexts).length;
  write('vouchers', 0, 0);
  const [plan] = (await coordinator.syncNow())!.planItems;
  await coordinator.setItemPick(plan!.item_key, 'exclude');
  await standIn.clearRequests();
  for (let version = 1; version <= 21; version++) {
    write('vouchers', version, 0);
    await coordinator.syncNow();
  }
  // Counts the wordings after 21 versions. The six passes that follow change nothing but ticked
  // boxes, and none of them may add a wording.
  const kept = await wordings();
  for (const ticked of [1, 2, 1, 3, 2, 4]) {
    write('vouchers', 21, ticked);
    await coordinator.syncNow();
  }
  expect(await wordings()).toBe(kept);

  // Three files test what is remembered: version 20, which is close to the last one, and version
  // 0, with no box ticked and with one. A tick alone must not make a known wording look new.
  write('copy', 20, 1);
  write('first', 0, 0);
  write('first, ticked', 0, 1);
  expect(await coordinator.syncNow()).toMatchObject({ errors: [], plans: [] });
  expect(JSON.stringify(await standIn.requests())).not.toContain('Step');
});

test('a shared line that is reworded stays shared, though a like one was left out and deleted', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  const [secret, shared] = ['Use the key of Ann for deploys on Friday', 'Use the key of Bob for tests on Monday'];
  lines(computer, secret, shared);
  await coordinator.setItemPick((await noteOf(secret)).item_keys, 'exclude');
  lines(computer, shared);
  await coordinator.syncNow();
  // Eight of the nine words are those of the shared line, six those of the left-out one, so
  // mayComeFrom finds the shared text closer. The pass before has already noted that the other
  // line is gone.
  lines(computer, shared.replace('Monday', 'Tuesday'));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toContain(shared.replace('Monday', 'Tuesday'));
});

/**
 * Stands below many of its uses, which works inside test bodies and case functions, as they run
 * after the file has loaded. A table that calls it directly has to come after this line.
 */
const leaving = (month: string) => `Maria told us in confidence that she leaves in ${month}`;

test.each(['left out', 'forgotten', 'forgotten, though the answers came late'])(
  'of two later wordings of what was %s, only the one is shared again that was meant',
  async (how) => {
    const { scene, standIn, computer, coordinator, noteOf } = await setUp();
    lines(computer, leaving('March'));
    const { key, item_keys } = await noteOf(leaving('March'));
    await (how === 'left out' ? coordinator.setItemPick(item_keys, 'exclude') : coordinator.forget({ key }));
    lines(computer, leaving('April'), leaving('May'));
    const { suggestions } = (await coordinator.syncNow())!;
    const april = (await coordinator.previewHost('claude')).items.find(({ title }) => title === leaving('April'))!;
    const question = suggestions.find(({ title }) => title === leaving('April'));
    // The service refuses to list the questions once, just after the user has answered, and the
    // answer has to hold without that list.
    if (how.endsWith('late')) await standIn.fault({ method: 'GET', path: '/feryl/suggestions', status: 403, times: 1 });
    // Where there is a question about April it is answered, and where there is none the choice is
    // taken back on the item itself. Either way the yes is for April alone, and May stays out with
    // the mark that it was reworded.
    await (question
      ? coordinator.resolveSuggestion({ action: 'include_again', suggestion: question })
      : coordinator.setItemPick(april.item_key, null));
    expect((await coordinator.syncNow())?.suggestions).toEqual([]);
    expect(await scene.liveTexts()).toEqual([leaving('April')]);
    expect((await coordinator.previewHost('claude')).items).toMatchObject([
      { pick: null },
      { pick: 'exclude', reworded: true },
    ]);
  },
);

test('a later wording that no write was left for is held back when it could be sent', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  lines(computer, leaving('March'));
  await coordinator.setItemPick((await noteOf(leaving('March'))).item_keys, 'exclude');
  // With no write left, April can't be sent while it stands beside March. It was seen, though, and
  // when March goes and writing is possible again, it may not pass for a text that was shared.
  await scene.enrol({ writes: 1000 });
  lines(computer, leaving('March'), leaving('April'));
  await coordinator.syncNow();
  await scene.enrol();
  lines(computer, leaving('April'));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test('a later wording that the user includes stays shared, also after work in another checkout', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  const write = (text: string) => computer.write(`${folderFor(computer, 'shop')}/journal.md`, text);
  computer.write('.claude/settings.json', '{}');
  write(leaving('March'));
  await coordinator.forget({ key: (await noteOf('journal')).key });
  write(leaving('April'));
  await coordinator.syncNow();
  const [item] = (await coordinator.previewHost('claude')).items;
  await coordinator.setItemPick(item!.item_key, 'include');
  for (const checkout of ['clone', 'shop']) {
    computer.ferylRoot = join(computer.home, checkout);
    mkdirSync(computer.ferylRoot, { recursive: true });
    computer.write(`${folderFor(computer, 'clone')}/other.md`, fact(1));
    expect((await coordinator.syncNow())?.suggestions).toEqual([]);
  }
  expect(await scene.liveTexts()).toEqual([leaving('April'), fact(1)]);
});

test('what was shared again once stays here when a later wording is left out and put back', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  lines(computer, leaving('March'));
  const { item_keys } = await noteOf(leaving('March'));
  await coordinator.setItemPick(item_keys, 'exclude');
  // March is left out and put back, so it counts as shared again. Leaving out April, its later
  // wording, overrides that, and March stays here when it returns.
  await coordinator.setItemPick(item_keys, null);
  lines(computer, leaving('April'));
  await coordinator.setItemPick((await noteOf(leaving('April'))).item_keys, 'exclude');
  lines(computer, leaving('March'));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test('a left-out file that is rewritten, left out again and included is shared', async () => {
  const { scene, computer, coordinator } = await setUp();
  await coordinator.setItemPick(computer.remember('journal', fact(1)), 'exclude');
  const itemKey = computer.remember('journal', fact(2));
  for (const pick of ['exclude', 'include'] as const) await coordinator.setItemPick(itemKey, pick);
  expect(await scene.liveTexts()).toEqual([fact(2)]);
});

test('a left-out file that is reworded stays out without a question, though another agent shares the same', async () => {
  const { computer, coordinator } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  groups(computer, RULE);
  const itemKey = computer.remember('rule', OPPOSITE);
  await coordinator.syncNow();
  await coordinator.setItemPick(itemKey, 'exclude');
  // 'is done' changes the text a little. The one row that remains is RULE from Codex; a second row
  // would mean that the file waits or is shared by itself.
  computer.remember('rule', `${OPPOSITE} is done`);
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ state: 'synced' }]);
});

test('a left-out file stays out when it is rewritten and its old text becomes a line of the index', async () => {
  const { scene, computer, coordinator } = await setUp();
  const itemKey = computer.remember('journal', leaving('March'));
  await coordinator.setItemPick(itemKey, 'exclude');
  lines(computer, leaving('April'));
  // journal.md gets another text while its old words go on as a line. A line in a shared file does
  // not mark the decision as moved in decideTexts, so the file is still the held text's own and
  // fact(1) stays here.
  computer.remember('journal', fact(1));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([]);
});

test.for([
  ['left out', 'deleted'],
  ['forgotten', 'renamed'],
  ['forgotten on another computer', 'deleted'],
] as const)('the line on a file that was %s is held back too once that is %s by hand', async ([how, fate]) => {
  const { scene, standIn, computer, coordinator, noteOf } = await setUp();
  const other = scene.computer();
  const there = coordinatorOf(other).coordinator;
  for (const one of [computer, other]) {
    one.remember('maria', leaving('March'));
    // The link says Maria.md and the file is maria.md, which works because linked keys are
    // compared without capitals. The second line points to a file that the scene does not write
    // and nobody left out, so it is the one to be shared.
    lines(one, '[Team plan](Maria.md) — find a successor by spring', '[Old ports](ports.md) — where the shop listened');
    await one.sync();
  }
  const { key, item_keys } = await noteOf('maria');
  if (how === 'left out') await coordinator.setItemPick(item_keys, 'exclude');
  if (how === 'forgotten') await coordinator.forget({ key });
  if (how === 'forgotten on another computer') {
    const { notes } = (await there.syncNow())!;
    await there.forget({ key: notes.find(({ title }) => title === 'maria')!.key });
  }
  await standIn.clearRequests();
  if (fate === 'renamed') rename(computer, 'maria', 'leave');
  else rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  for (const _firstAndNext of [1, 2]) await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual(['Old ports — where the shop listened']);
  expect(JSON.stringify(await standIn.requests())).not.toMatch(/successor|team.plan/i);
});

test.for(['left out', 'forgotten'])(
  'the line on a file that was %s and is gone can be shared, reworded too, but not that file',
  async (how) => {
    const { scene, computer, coordinator, noteOf } = await setUp();
    const line = (text: string) => lines(computer, `[Team plan](maria.md) — ${text}`);
    computer.remember('maria', leaving('March'));
    const { key, item_keys } = await noteOf('maria');
    await (how === 'forgotten' ? coordinator.forget({ key }) : coordinator.setItemPick(item_keys, 'exclude'));
    rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
    line('find a successor by spring');
    const [suggestion] = (await coordinator.syncNow())!.suggestions;
    const [item] = (await coordinator.previewHost('claude')).items;
    await (suggestion
      ? coordinator.resolveSuggestion({ action: 'include_again', suggestion })
      : coordinator.setItemPick(item!.item_key, 'include'));
    // Once the line may be shared, decideTexts takes the linked key off the held text's places, so
    // the second wording passes too. The file itself is still known by its text and stays out when
    // it returns.
    for (const text of ['find a successor by spring', 'five people are enough']) {
      line(text);
      await coordinator.syncNow();
      expect(await scene.liveTexts()).toEqual([`Team plan — ${text}`]);
    }
    computer.remember('maria', leaving('March'));
    await coordinator.syncNow();
    expect((await scene.liveTexts()).join()).not.toContain('Maria');
  },
);

test.for(['deleted here, and then forgotten on another computer', 'renamed, and then forgotten and deleted'])(
  'a line stays shared whose file was %s',
  async (fate) => {
    const { scene, computer, coordinator, noteOf } = await setUp();
    const other = scene.computer();
    const there = coordinatorOf(other).coordinator;
    const line = (text: string) => lines(computer, `[Team plan](maria.md) — ${text}`);
    const remove = (name: string) => rmSync(join(computer.home, MEMORY_FOLDER, `${name}.md`));
    for (const one of [computer, other]) one.remember('maria', leaving('March'));
    line('find a successor by spring');
    for (const one of [computer, other]) await one.sync();
    // In both cases a pass sees the line without its file before anything is forgotten, so the
    // line already stands on its own by then. In the second case the forgotten text even has
    // another name.
    if (fate.startsWith('deleted')) {
      remove('maria');
      await coordinator.syncNow();
      const [note] = (await there.syncNow())!.notes;
      await there.forget({ key: note!.key });
    } else {
      rename(computer, 'maria', 'leave');
      await coordinator.syncNow();
      await coordinator.forget({ key: (await noteOf('leave')).key });
      remove('leave');
    }
    for (const text of ['find a successor by spring', 'five people are enough']) {
      line(text);
      const { notes } = (await coordinator.syncNow())!;
      expect(notes).toMatchObject([{ title: 'Team plan', state: expect.stringMatching(/synced|updated/) }]);
    }
  },
);

test('a left-out skill that is renamed and reworded stays out, though a like text was shared and is long gone', async () => {
  const { scene, computer, coordinator } = await setUp();
  const skill = (name: string, whom: string) =>
    computer.skill('.claude/skills', name, `${leaving('March')}. Ask ${whom}.`, 60);
  computer.remember('maria', leaving('March'));
  await coordinator.syncNow();
  // The shared memory goes in a pass of its own, long before the skill changes. For a held text
  // that has just left its file, mayComeFrom accepts a shared one only if that has just gone too,
  // so the old memory can't explain the new skill.
  rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  await coordinator.syncNow();
  skill('handover', 'Tom');
  const [before] = (await coordinator.syncNow())!.skills;
  await coordinator.setItemPick(before!.copies[0]!.item_key, 'exclude');
  rmSync(join(computer.home, '.claude/skills/handover'), { recursive: true });
  skill('leave', 'Ann');
  expect((await coordinator.syncNow())!.skills).toMatchObject([{ name: 'leave', state: 'excluded' }]);
  expect((await scene.liveTexts('skill')).join()).not.toContain('Ann');
});

test('a left-out skill that is copied back to the name under which it was shared stays out there', async () => {
  const { scene, computer, coordinator } = await setUp();
  const skill = (name: string) => computer.skill('.claude/skills', name, leaving('March'), 60);
  skill('leave');
  await coordinator.syncNow();
  rmSync(join(computer.home, '.claude/skills/leave'), { recursive: true });
  skill('absence');
  await coordinator.syncNow();
  await coordinator.setItemPick('claude:skill:claude-user/absence', 'exclude');
  skill('leave');
  await scene.standIn.clearRequests();
  expect((await coordinator.syncNow())!.skills).toMatchObject([{ state: 'excluded' }, { state: 'excluded' }]);
  expect(JSON.stringify(await scene.standIn.requests())).not.toContain('Maria');
});

test('a left-out skill that is renamed stays out, though a shared plan that was like it has just gone', async () => {
  const { scene, computer, coordinator } = await setUp();
  const skill = (name: string) => computer.skill('.claude/skills', name, leaving('March'), 60);
  computer.plan('leave', leaving('March'), 60);
  skill('handover');
  const [before] = (await coordinator.syncNow())!.skills;
  await coordinator.setItemPick(before!.copies[0]!.item_key, 'exclude');
  // The plan loses the words at the moment when the skill gets its new name. decideTexts compares
  // a text with shared ones of its own kind, so the plan that has just gone does not count as the
  // source.
  computer.plan('leave', fact(1), 60);
  rmSync(join(computer.home, '.claude/skills/handover'), { recursive: true });
  skill('leave');
  expect((await coordinator.syncNow())!.skills).toMatchObject([{ name: 'leave', state: 'excluded' }]);
  expect((await scene.liveTexts('skill')).join()).not.toContain('name: leave');
});

test('a file waits while a left-out text has moved into it, and its document stays as it was', async () => {
  const { scene, standIn, computer, coordinator } = await setUp();
  const team = (more: string) => computer.remember('team', `The team has five people. ${more} Tea is at four.`);
  computer.remember('maria', leaving('March'));
  team('All are kind.');
  await coordinator.syncNow();
  const before = await scene.liveTexts();
  await coordinator.setItemPick('claude:memory:custom/maria.md', 'exclude');
  await standIn.clearRequests();
  rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  const itemKey = team(`${leaving('March')}.`);
  // Here the secret is the heading and not the body. Both files quote it in full, and both wait,
  // so the title has to be looked at as well as the text below it.
  computer.remember('news', `# ${leaving('March')}\n\nThere will be cake.`);
  const waits = { state: 'waiting', reason: 'quotes_held_back' };
  expect((await coordinator.syncNow())?.notes).toMatchObject([waits, waits]);
  // The service keeps the team's old document, the one with 'kind' in it. Waiting neither updates
  // nor archives it.
  expect(await scene.liveTexts()).toEqual(before.filter((text) => text.includes('kind')));
  expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');

  team('Most are kind.');
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([expect.stringContaining('Most')]);
  team(`${leaving('March')}.`);
  await coordinator.setItemPick(itemKey, 'include');
  expect(await scene.liveTexts()).toEqual([expect.stringContaining('Maria')]);
});

const TEAM = 'The team has five people, who review each other’s work within a day. Tom owns the search';

test.for([
  ['left out', 'word for word', leaving('March'), 'shop'],
  ['forgotten', 'in fewer words', 'She told us in confidence: Maria leaves in March', 'new'],
] as const)(
  'a memory that was %s and is merged into another %s waits there, pass after pass, in each checkout',
  async ([how, , merged, first]) => {
    const { scene, standIn, computer, coordinator, noteOf, workIn, duringOutage } = await setUp();
    const secret = computer.remember('maria', leaving('March'));
    const team = computer.remember('team', TEAM);
    const { key } = await noteOf('maria');
    await (how === 'forgotten' ? coordinator.forget({ key }) : coordinator.setItemPick(secret, 'exclude'));
    const before = await scene.documents({ status: 'active' });
    await standIn.clearRequests();
    rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
    // Two rounds: the second adds a word, so the waiting text has a new hash, and it works in
    // another new checkout, 'cloneindex' after 'clone'. In both rounds a pass without documents
    // comes before the last one.
    for (const more of ['', ' index']) {
      // The merged sentence follows TEAM and has either the nine words about Maria or eight of
      // them, as the shorter form lacks 'that'. Most of the file is other text, so this is a
      // memory that quotes the held one, not a rewording of it.
      computer.remember('team', `${TEAM}${more}. ${merged}`);
      await workIn(first, `clone${more.trim()}`, 'shop');
      await duringOutage(() => coordinator.syncNow());
      expect(await coordinator.syncNow()).toMatchObject({
        notes: [{ state: 'waiting', reason: 'quotes_held_back' }],
        suggestions: [],
      });
      expect(await scene.documents({ status: 'active' })).toEqual(before);
    }
    expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');

    // "Include" means what it says by then, and its later wordings, but nothing that is merged into it afterwards.
    await coordinator.setItemPick(team, 'include');
    // 'or so' changes the hash again but adds nothing that was held back, so the include still
    // covers it.
    computer.remember('team', `${TEAM}. ${merged} or so`);
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([`${TEAM}. ${merged} or so`]);
    await coordinator.setItemPick(computer.remember('rule', RULE), 'exclude');
    rmSync(join(computer.home, MEMORY_FOLDER, 'rule.md'));
    // RULE was left out after the include and is merged in now. The file waits for this new
    // reason, and the document keeps its last accepted text.
    computer.remember('team', `${TEAM}. ${merged} or so. ${RULE}`);
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([`${TEAM}. ${merged} or so`]);
  },
);

test('a memory with which a left-out one was merged goes on waiting, in a new name and other words', async () => {
  const { scene, computer, coordinator, workIn } = await setUp();
  const tom = 'Tom owns the search and the index';
  await coordinator.setItemPick(computer.remember('maria', leaving('March')), 'exclude');
  computer.remember('team', tom);
  await coordinator.syncNow();
  rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  computer.remember('team', `${tom}. ${leaving('March')}`);
  await workIn('shop', 'clone');
  rename(computer, 'team', 'people');
  // While it waits, the file gets another name and another month at once. heldWordings counts a
  // waiting text that has gone as a possible form of the held one, so its file is among those from
  // which that was lost.
  computer.remember('people', `${tom}. ${leaving('April')}`);
  await workIn('shop');
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ state: 'waiting', reason: 'quotes_held_back' }]);
  expect(await scene.liveTexts()).toEqual([tom]);
});

test('a memory goes on waiting though the left-out line that was merged into it also goes on in its place', async () => {
  const { standIn, computer, coordinator, noteOf } = await setUp();
  computer.remember('team', TEAM);
  lines(computer, leaving('March'));
  await coordinator.setItemPick((await noteOf(leaving('March'))).item_keys, 'exclude');
  await standIn.clearRequests();
  lines(computer, leaving('April'));
  // Seven of the nine words are here, without 'that' and 'March', or 0.78. The left-out line goes
  // on as April in its own place, so the decision seems to be accounted for, and the merged copy
  // must wait all the same.
  computer.remember('team', `${TEAM}. She told us in confidence: Maria leaves soon`);
  for (const _firstAndNext of [1, 2]) {
    expect((await coordinator.syncNow())!.notes).toMatchObject([{ state: 'waiting', reason: 'quotes_held_back' }]);
  }
  expect(JSON.stringify(await standIn.requests())).not.toContain('Maria');
});

test('a memory that was included stays so in other words, though its document was edited on the service', async () => {
  const { scene, standIn, computer, coordinator } = await setUp();
  const tom = 'Tom owns the search and the index';
  await coordinator.setItemPick(computer.remember('maria', leaving('March')), 'exclude');
  const team = computer.remember('team', tom);
  await coordinator.syncNow();
  const [document] = await scene.documents({ status: 'active' });
  // The document no longer says what the file said. The include and the rewording that follow have
  // to work from the file's own text, and the state is 'frozen', not 'waiting'.
  await standIn.update('documents', document!.id, { body: 'Ask Tom.' });
  rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  computer.remember('team', `${tom}. ${leaving('March')}`);
  await coordinator.syncNow();
  await coordinator.setItemPick(team, 'include');
  computer.remember('team', `${tom}. ${leaving('April')}`);
  expect((await coordinator.syncNow())!.notes).toMatchObject([{ title: 'team', state: 'frozen' }]);
});

test('an included line that waits since work in another checkout can be forgotten, and its document goes', async () => {
  const { scene, computer, coordinator, noteOf, workIn } = await setUp();
  lines(computer, `Team — ${TEAM}`);
  await coordinator.setItemPick((await noteOf('Team')).item_keys, 'include');
  await coordinator.setItemPick(computer.remember('maria', leaving('March')), 'exclude');
  rmSync(join(computer.home, MEMORY_FOLDER, 'maria.md'));
  lines(computer, `Team — ${TEAM}. ${leaving('March')}`);
  await workIn('clone', 'shop');
  await coordinator.forget({ key: (await noteOf('Team')).key });
  expect(await scene.liveTexts()).toEqual([]);
});

test('a skill that was included with a left-out memory in it waits again only for another one', async () => {
  const { scene, computer, coordinator } = await setUp();
  const merge = async (name: string, text: string) => {
    await coordinator.setItemPick(computer.remember(name, text), 'exclude');
    rmSync(join(computer.home, MEMORY_FOLDER, `${name}.md`));
  };
  const write = async (text: string) => {
    computer.skill('.claude/skills', 'handover', `${TEAM}. ${text}`, 60);
    return (await coordinator.syncNow())!.skills;
  };
  await write('');
  await merge('maria', leaving('March'));
  expect(await write(leaving('March'))).toMatchObject([{ state: 'waiting' }]);
  await coordinator.setItemPick('claude:skill:claude-user/handover', 'include');
  for (const month of ['April', 'May']) expect(await write(leaving(month))).toMatchObject([{ state: 'updated' }]);
  await merge('rule', RULE);
  for (const _firstAndNext of [1, 2]) {
    expect(await write(`${leaving('May')}. ${RULE}`)).toMatchObject([{ state: 'waiting' }]);
  }
  expect((await scene.liveTexts('skill')).join()).toMatch(/May$/);
});

test.for(IN_SHARED_FILES)(
  'of two that are cut short at once, a left-out %s stays out and a shared one shared',
  async ([, host, write]) => {
    const { scene, computer, coordinator } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    // The same tail follows both texts, so many of their words agree before the cut. After it the
    // first must still be known as the left-out one and the second as the shared one.
    const more = 'and nobody else needs to know of it, so keep it out of the docs and of every commit message';
    write(computer, `${leaving('March')}, ${more}`, `${TEAM}, ${more}`);
    await coordinator.syncNow();
    const [secret] = (await coordinator.previewHost(host)).items;
    await coordinator.setItemPick(secret!.item_key, 'exclude');
    await scene.standIn.clearRequests();
    // Cut in two steps, down to two words about Maria. Both come from the held text, so taken is
    // 1, and in its own file that suffices.
    for (const [secret, shared] of [
      [leaving('March'), TEAM],
      ['Maria leaves', 'The team has five people'],
    ] as const) {
      write(computer, secret, shared);
      await coordinator.syncNow();
      expect(await scene.liveTexts()).toContainEqual(expect.stringMatching(new RegExp(`${shared}$`)));
    }
    expect(JSON.stringify(await scene.standIn.requests())).not.toContain('Maria');
  },
);

test.for(['a new project', 'one with choices of its own'])(
  'what was held back stays so when its folder comes to belong to %s, until it is included there',
  async (project) => {
    const { scene, computer, coordinator, noteOf, workIn, belongTo } = await setUp();
    const { id: next } = await scene.standIn.seed('projects', { name: 'Next' });
    // Reads just the next project's documents and sorts them, because the order in which they were
    // shared doesn't matter here.
    const sharedThere = async () => {
      const documents = await scene.documents({ status: 'active' });
      return documents.flatMap(({ project_id, body }) => (project_id === next ? body.trim() : [])).sort();
    };
    const office = computer.remember('office', fact(2));
    if (project !== 'a new project') {
      await belongTo(next);
      await workIn('other');
      await coordinator.setItemPick(office, 'exclude');
      await belongTo(projectId);
    }
    const salary = computer.remember('salary', fact(1));
    computer.remember('interview', leaving('March'));
    lines(computer, leaving('April'), RULE, OPPOSITE);
    await workIn('clone', 'shop');
    await coordinator.setItemPick([salary, office], 'exclude');
    await coordinator.forget({ key: (await noteOf('interview')).key });
    await coordinator.setItemPick((await noteOf(OPPOSITE)).item_keys, 'exclude');
    rmSync(join(computer.home, MEMORY_FOLDER, 'interview.md'));
    // The left-out text moves from office.md to desk.md, and below desk.md is rewritten as well.
    // fact(5) is therefore not among the wanted texts, though nobody chose it by its words.
    rename(computer, 'office', 'desk');
    // On another computer, and it had changed here by then.
    const forgotten = { item_key: computer.remember('wages', fact(3)), content_hash: contentHash(fact(3)) };
    // fact(3) is shared first, then the suppression arrives, and the file changes to fact(4)
    // before the next pass. That pass finds a forgotten text that has changed, so it asks.
    await coordinator.syncNow();
    await scene.standIn.seed('suppressions', { project_id: projectId, host: 'claude', ...forgotten });
    computer.remember('wages', fact(4));
    expect((await coordinator.syncNow())!.suggestions).toMatchObject([{ reason: 'suppressed_changed' }]);

    await belongTo(next);
    computer.remember('desk', fact(5));
    const wanted = [RULE, fact(1), leaving('April')].sort();
    await coordinator.setItemPick(salary, 'include');
    expect(await sharedThere()).toEqual(wanted);
    computer.remember('leave', leaving('March'));
    // A new checkout, and one that belonged to the other project until now.
    await workIn('new', 'clone', 'shop');
    expect(await sharedThere()).toEqual(wanted);
  },
);

test('a yes to sharing a text again holds in the next project, also where the question was still open', async () => {
  const { scene, standIn, computer, coordinator, workIn, belongTo } = await setUp();
  // The suppression names the file's key but the hash of another text, so fact(2) looks like the
  // changed form of something forgotten, and the pass asks.
  const forgotten = { item_key: computer.remember('wages', fact(2)), content_hash: contentHash(fact(1)) };
  await standIn.seed('suppressions', { project_id: projectId, host: 'claude', ...forgotten });
  await workIn('clone', 'shop');
  const [suggestion] = (await coordinator.syncNow())!.suggestions;
  await coordinator.resolveSuggestion({ action: 'include_again', suggestion: suggestion! });
  await belongTo((await standIn.seed('projects', { name: 'Next' })).id);
  await workIn('clone');
  // The same text twice: one document in the first project, where the yes was given, and one in
  // the next, where it has to go out without a new question.
  expect(await scene.liveTexts()).toEqual([fact(2), fact(2)]);
});

test('a shared group stays so though a yes was to one of another checkout, where the same key was asked about', async () => {
  const { scene, standIn, computer, coordinator, workIn, duringOutage } = await setUp();
  await coordinator.setHostIncluded('codex', true);
  groupsOf(computer, { shop: fact(1), clone: fact(2) });
  await workIn('clone', 'shop');
  const shared = await scene.liveTexts();
  expect(shared).toHaveLength(2);
  // Both groups have GROUP_KEY, and the suppression names it with the hash of a third text. The
  // question can therefore be about one group or the other, depending on the checkout of the pass.
  const forgotten = { item_key: GROUP_KEY, content_hash: contentHash(fact(3)) };
  await standIn.seed('suppressions', { project_id: projectId, host: 'codex', ...forgotten });
  await workIn('clone', 'shop');
  const [suggestion] = (await coordinator.syncNow())!.suggestions;
  await duringOutage(async () => {
    await coordinator.resolveSuggestion({ action: 'include_again', suggestion: suggestion! });
    // duringOutage checks the report of a pass, so the one that the answer brought about is read
    // from the state.
    return (await computer.state()).lastReport;
  });
  await workIn('clone');
  expect(await scene.liveTexts()).toEqual(shared);
});

test('the question about a reworded line tells nothing new, and a yes brings it back for good', async () => {
  const { scene, standIn, computer, coordinator, noteOf } = await setUp();
  lines(computer, leaving('March'));
  await coordinator.forget({ key: (await noteOf(leaving('March'))).key });
  await standIn.clearRequests();
  lines(computer, leaving('April'));
  const { suggestions } = (await coordinator.syncNow())!;
  // The local question has the new words as its title. What goes to the service differs: for
  // 'suppressed_changed' toServiceSuggestion sends the last part of the item key as the title and
  // neither path nor excerpt. The id shows that the question is known to the service.
  expect(suggestions).toMatchObject([
    { reason: 'suppressed_changed', title: leaving('April'), id: expect.any(String) },
  ]);
  expect(JSON.stringify(await standIn.requests())).not.toMatch(/april/i);

  await coordinator.resolveSuggestion({ action: 'include_again', suggestion: suggestions[0]! });
  // The yes removes the suppression too, so the next wording finds nothing to ask about.
  expect([await scene.liveTexts(), await standIn.read('suppressions')]).toEqual([[leaving('April')], []]);
  lines(computer, leaving('May'));
  expect((await coordinator.syncNow())?.suggestions).toEqual([]);
});

test('a forgotten line that is reworded again and again is asked about once', async () => {
  const { computer, coordinator, noteOf } = await setUp();
  lines(computer, leaving('March'));
  await coordinator.forget({ key: (await noteOf(leaving('March'))).key });
  for (const month of ['April', 'May', 'June']) {
    lines(computer, leaving(month));
    expect((await coordinator.syncNow())?.suggestions).toMatchObject([{ title: leaving(month) }]);
  }
});

test.for(['in the app', 'on the site'])(
  'the question about a file that was forgotten %s tells no new name, though another text has taken the old one',
  async (where) => {
    const { scene, standIn, computer, coordinator, noteOf } = await setUp();
    computer.remember('journal', leaving('March'));
    const note = await noteOf('journal');
    if (where === 'on the site') await forgetOnSite(scene, note, leaving('March'));
    else await coordinator.forget({ key: note.key });
    await standIn.clearRequests();
    // The new name itself has april in it, so a path or title taken from the new file would show
    // up in the search of the requests below.
    rename(computer, 'journal', 'maria-april');
    computer.remember('maria-april', leaving('April'));
    for (const text of [fact(1), fact(2)]) {
      computer.remember('journal', text);
      expect((await coordinator.syncNow())?.suggestions).toMatchObject([{ reason: 'suppressed_changed' }]);
      expect(await scene.liveTexts()).toEqual([text]);
    }
    expect(JSON.stringify(await standIn.requests())).not.toMatch(/april/i);
    expect(await standIn.read('suggestions')).toHaveLength(1);
  },
);

type Act = () => Promise<unknown>;

// A case acts first, then the local state is deleted, and a new coordinator starts with nothing
// but the agents' files and the service. The last two entries are the texts that may be live and
// the titles that are asked about.
test.for<
  [string, (computer: TestComputer, sync: Act, forget: Act) => Promise<unknown>, shared: string[], asked: string[]]
>([
  [
    'is asked about if its agent had rewritten and renamed it',
    async (computer, sync, forget) => {
      await forget();
      computer.remember('journal', fact(1));
      await sync();
      rename(computer, 'journal', 'diary');
    },
    [],
    ['diary'],
  ],
  [
    'is asked about if its agent rewrites it only then',
    async (computer, sync, forget) => {
      rename(computer, 'journal', 'diary');
      await sync();
      // The order is what differs from the case above: the rename is synced first, then the text
      // is forgotten, and the rewriting comes last, unseen by the old installation.
      await forget();
      computer.remember('diary', fact(1));
    },
    [],
    ['diary'],
  ],
  [
    'holds no other memory back that has its name by now',
    async (computer, sync, forget) => {
      await forget();
      rename(computer, 'journal', 'diary');
      await sync();
      computer.remember('journal', fact(1));
      await sync();
      // The file with the forgotten words is deleted and a pass sees that, so nothing on the disk
      // is left to ask about. journal.md merely has the old name.
      rmSync(join(computer.home, MEMORY_FOLDER, 'diary.md'));
      await sync();
    },
    [fact(1)],
    [],
  ],
  [
    'holds no other memory back that is as much like a shared one',
    async (computer, sync, forget) => {
      computer.remember('flat', leaving('a flat in May'));
      await sync();
      await forget();
      rmSync(join(computer.home, MEMORY_FOLDER, 'journal.md'));
      // Ten of the eleven words agree with the shared text about the flat, eight with the
      // forgotten one about March. That leaves the shared text as the closer source, so the new
      // memory goes out without a question.
      computer.remember('house', leaving('a house in May'));
    },
    [leaving('a flat in May'), leaving('a house in May')],
    [],
  ],
])('after a new installation, what was forgotten on the site %s', async ([, act, shared, asked]) => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  computer.remember('journal', leaving('March'));
  const note = await noteOf('journal');
  await act(
    computer,
    () => coordinator.syncNow(),
    () => forgetOnSite(scene, note, leaving('March')),
  );
  rmSync(join(computer.home, '.config/vextal'), { recursive: true });
  const reinstalled = coordinatorOf(computer).coordinator;
  for (let pass = 0; pass < 2; pass += 1) {
    const { suggestions } = (await reinstalled.syncNow())!;
    expect([await scene.liveTexts(), suggestions.map(({ title }) => title)]).toEqual([shared, asked]);
  }
});

test('a text that was shared again once can be forgotten and shared again anew, reworded or not', async () => {
  const { scene, computer, coordinator, noteOf } = await setUp();
  lines(computer, leaving('March'));
  await coordinator.forget({ key: (await noteOf(leaving('March'))).key });
  lines(computer, leaving('April'));
  const [suggestion] = (await coordinator.syncNow())!.suggestions;
  // April gets a yes and is then forgotten again, so that yes may not answer the question about
  // May. Lifting the suppression afterwards brings May back without an answer.
  await coordinator.resolveSuggestion({ action: 'include_again', suggestion: suggestion! });
  await coordinator.forget({ key: (await noteOf(leaving('April'))).key });
  lines(computer, leaving('May'));
  expect((await coordinator.syncNow())?.suggestions).toHaveLength(1);
  await coordinator.removeSuppression((await coordinator.listSuppressions())[0]!.id);
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([leaving('May')]);
});

test('a forgotten skill that is reworded is asked about, not uploaded', async () => {
  const { scene, standIn, computer, coordinator } = await setUp();
  const write = (month: string) =>
    computer.skill('.claude/skills', 'leave', `Maria told us that she leaves in ${month}`);
  write('March');
  const { key, copies, content_hash } = (await coordinator.syncNow())!.skills[0]!;
  const items = copies.map(({ item_key }) => ({ host: 'claude' as const, item_key, content_hash }));
  await coordinator.forget({ kind: 'skill', key, items });
  write('April');
  await standIn.clearRequests();
  // The skill stays listed as excluded and the question stands beside it; the new wording does not
  // go to the service, not even in the question.
  expect(await coordinator.syncNow()).toMatchObject({
    skills: [{ state: 'excluded' }],
    suggestions: [{ kind: 'skill', reason: 'suppressed_changed' }],
  });
  expect(JSON.stringify(await standIn.requests())).not.toContain('April');
  expect((await scene.liveTexts('skill')).join()).not.toContain('April');
});

test('a text that is not shared any more leaves Vextal and the instructions; one entry of the list brings it back', async () => {
  const { scene, standIn, computer, coordinator, noteOf } = await setUp();
  computer.remember('refunds', fact(1));
  const { key } = await noteOf('refunds');
  expect(instructionsOf(computer)).toContain(fact(1));
  await coordinator.forget({ key, reason: 'stop_sharing' });
  expect(instructionsOf(computer)).not.toContain(fact(1));
  expect(await scene.liveTexts()).toEqual([]);

  // To stop sharing leaves at least two entries for one text. Removing the first has to suffice,
  // since a second one left in force would go on holding the text back.
  const [entry, second] = await standIn.read('suppressions');
  expect(second).toBeDefined();
  expect(await coordinator.removeSuppression(entry!.id)).toEqual({ removed: true });
  await coordinator.syncNow();
  expect(instructionsOf(computer)).toContain(fact(1));
});

test("a reworded line of Claude's index keeps its document, its being left out and its being forgotten", async () => {
  const { scene, standIn, computer } = await setUp();
  // Glues the title to the verbs, as in 'isKept', 'wasKept' and 'staysKept'. These words belong to
  // one line alone and stay when the number changes, so a line can be known again by them.
  const told = (title: string, number: number) => `what is${title} and was${title} and stays${title}: ${fact(number)}`;
  // Counts up by position: from 10 gives facts 10, 11 and 12, and from 20 gives 21 for Out and 22
  // for Gone. The hash forgotten below is thus that of fact 12.
  const index = (from: number) =>
    ['Kept', 'Out', 'Gone'].map((title, at) => `- ${title} — ${told(title, from + at)}`).join('\n');
  computer.remember('MEMORY', index(10));
  const { notes } = await computer.sync();
  const itemKey = (wanted: string) => notes.find(({ title }) => title === wanted)!.item_keys[0]!;
  await computer.pick(itemKey('Out'), 'exclude');
  const forgotten = { item_key: itemKey('Gone'), content_hash: contentHash(`Gone — ${told('Gone', 12)}`) };
  await standIn.seed('suppressions', { project_id: projectId, host: 'claude', ...forgotten });

  computer.remember('MEMORY', index(20));
  // Two passes with a fault come first, one without suppressions and one without documents. Both
  // meet the new wording but lack a part of what they need to decide.
  for (const path of ['/feryl/suppressions', '/documents']) {
    await standIn.fault({ path, status: 403, times: 1 });
    await computer.sync();
  }
  for (const expected of [['updated', 'archived left_out'], ['synced']]) {
    const report = await computer.sync();
    expect(outcomes(report.notes)).toEqual(expected);
    expect(report.suggestions).toMatchObject([{ reason: 'suppressed_changed', title: 'Gone' }]);
  }
  // Gone is still live with its old text: it is neither updated nor archived while the question is
  // open. Out has left, and Kept has its new number.
  expect(await scene.liveTexts()).toEqual([`Gone — ${told('Gone', 12)}`, `Kept — ${told('Kept', 20)}`]);
});

test('a plan that is forgotten while the other computer has the document raises no question', async () => {
  const { scene, computer, coordinator } = await setUp();
  const other = scene.computer();
  const write = (on: TestComputer, word: string) =>
    on.plan('staging', `# Staging deploys\n\nRun the migrations before the health check queries the ${word} table`);
  for (const on of [computer, other]) {
    write(on, 'newest');
    await on.sync();
  }
  // The document says oldest by now, and the file here still says newest. Forgetting it has to
  // cover both, or the file's wording would come back as a changed one and raise a question.
  write(other, 'oldest');
  await other.sync();
  const { key } = (await computer.sync()).plans[0]!;
  const { report } = await coordinator.forget({ kind: 'plan', key });
  expect(report).toMatchObject({ plans: [], suggestions: [] });
});
