import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { storeItemPicks } from '../../actions/pick-items.ts';
import { fact, outcomes, SyncScene, type TestComputer } from '../../testing/sync-scene.ts';
import { suggestionKey } from '../questions.ts';

/**
 * The wordings share this long sentence and differ in the word after it. That keeps them alike,
 * and lets lastWords tell them apart by their final word.
 */
const STORY = 'Run the migrations before deploying to staging, because the health check queries the newest table';

async function setUp() {
  const scene = await SyncScene.start();
  const [a, b] = [scene.computer(), scene.computer()];
  // Holds that further syncs of both computers change nothing, which would fail if they kept
  // replacing each other's text.
  const expectRest = async () => expect(await scene.changesAtRest(a, b)).toEqual([]);
  return { scene, standIn: scene.standIn, a, b, expectRest };
}

/** Notes and plans follow the same rules. Every wording is like the others. */
const KINDS = {
  memory: {
    write: (computer: TestComputer, word: string, minutesAgo = 0) =>
      computer.remember('staging deploys', `${STORY} ${word}`, minutesAgo),
    itemKey: 'claude:memory:custom/staging deploys.md',
    rows: 'notes',
  },
  plan: {
    write: (computer: TestComputer, word: string, minutesAgo = 0) =>
      computer.plan('staging', `# Staging deploys\n\n${STORY} ${word}`, minutesAgo),
    itemKey: 'cursor:plan:workspace/staging.plan.md',
    rows: 'plans',
  },
} as const;
const kinds = ['memory', 'plan'] as const;

/**
 * Computer a uploads the text first, then b syncs the very same one. Both thus start with a memory
 * of the shared document, so a later difference is not a first meeting.
 */
async function sharedText(kind: keyof typeof KINDS) {
  const set = await setUp();
  const { write, rows } = KINDS[kind];
  for (const computer of [set.a, set.b]) {
    write(computer, 'first');
    await computer.sync();
  }
  const [document] = await set.scene.documents();
  const lastWords = async () => (await set.scene.liveTexts(kind)).map((text) => text.split(' ').at(-1));
  return { ...set, write, rows, lastWords, id: document!.id };
}

test.for(kinds)('a %s edited on the service stands; a changed source asks, and "resume" brings it', async (kind) => {
  const { standIn, a, write, rows, lastWords, id, expectRest } = await sharedText(kind);
  // The update leaves `custom` out, and the document then counts as frozen. The source is still
  // 'first', so the row shows the freeze but there is nothing to ask yet.
  await standIn.update('documents', id, { body: 'my own' });
  expect(await a.sync()).toMatchObject({ [rows]: [{ state: 'frozen', frozen: true }], suggestions: [] });

  write(a, 'second');
  const { suggestions } = await a.sync();
  expect(suggestions).toMatchObject([{ reason: 'source_drift', kind, document_id: id }]);
  expect(await lastWords()).toEqual(['own']);

  await a.choose((state) => state.resume.push(suggestions[0]!.key!));
  expect(await a.sync()).toMatchObject({ [rows]: [{ state: 'updated', frozen: false }], suggestions: [] });
  expect(await lastWords()).toEqual(['second']);
  // The resume must clear the mark on the document as well as the entry in the state. A mark left
  // behind would freeze the next pass again.
  expect((await standIn.read('documents', { id }))[0]?.custom).not.toHaveProperty('vextal_frozen');
  expect((await a.state()).resume).toEqual([]);
  await expectRest();
});

test.for(kinds)('a %s edited on the service is not overwritten even when it was not marked', async (kind) => {
  const { standIn, a, write, rows, lastWords, id } = await sharedText(kind);
  const [{ custom } = {}] = await standIn.read('documents', { id });
  // Sending the old `custom` along keeps the freeze mark off, so the hashes alone must reveal the
  // edit. The source still equals what was seen, which gives 'service_changed'. Once it says
  // 'second', neither side matches the remembered 'first', and standingOf gives 'both_changed'.
  await standIn.update('documents', id, { body: 'my own', custom });
  expect(outcomes((await a.sync())[rows])).toEqual(['synced edited_in_vextal']);
  write(a, 'second');
  expect(await a.sync()).toMatchObject({ [rows]: [{ state: 'conflict' }], suggestions: { length: 1 } });
  expect(await lastWords()).toEqual(['own']);
});

test.for(kinds)(
  'a %s changed on one computer is left by the other; changed on both, it is asked about',
  async (kind) => {
    const { a, b, write, rows, lastWords, expectRest } = await sharedText(kind);
    write(a, 'second');
    await a.sync();
    // For b the source is still the 'first' it remembers while the document says 'second'. That is
    // 'service_changed', so b leaves the document alone.
    expect(outcomes((await b.sync())[rows])).toEqual(['synced changed_elsewhere']);
    await expectRest();

    // An answer on the service counts once: else the two accepted texts would replace each other for ever.
    for (const [computer, word] of [
      [b, 'third'],
      [a, 'fourth'],
    ] as const) {
      // Kept to show that the conflict itself writes nothing: the document holds the same words
      // until the suggestion is accepted and the same computer syncs again.
      const before = await lastWords();
      write(computer, word);
      const report = await computer.sync();
      expect(report).toMatchObject({ [rows]: [{ state: 'conflict', frozen: true }] });
      expect(await lastWords()).toEqual(before);
      await computer.api.resolveFerylSuggestion({ id: report.suggestions[0]!.id!, action: 'accept' });
      await computer.sync();
      expect(await lastWords()).toEqual([word]);
      await expectRest();
    }
  },
);

test('a dismissed conflict asks for no more attention, though the service lists it as open', async () => {
  const { a, b, write } = await sharedText('memory');
  write(a, 'second');
  write(b, 'third');
  await a.sync();
  const report = await b.sync();
  expect(report.ok).toBe(false);
  // The key is stored in this computer's own state, so the row goes from 'conflict' to 'frozen'
  // and the report is ok again, with the text still not uploaded.
  await b.choose((state) => state.dismissed.push(suggestionKey(report.suggestions[0]!)));
  expect(await b.sync()).toMatchObject({ ok: true, notes: [{ state: 'frozen' }], suggestions: [] });
});

// The minutes say how old b's text is, so 5 makes it older than the document and -5 newer. In the
// first case seenNow remembers b's hash as source_hash and b yields; in the second it does not,
// and the source counts as changed.
test.for([
  ['memory', 5, 'first'],
  ['memory', -5, 'second'],
  ['plan', 5, 'first'],
  ['plan', -5, 'second'],
] as const)(
  'of two like texts (%s) that never met, the newer stands: %i minutes',
  async ([kind, minutesAgo, stands]) => {
    const { scene, a, b, expectRest } = await setUp();
    KINDS[kind].write(a, 'first');
    await a.sync();
    KINDS[kind].write(b, 'second', minutesAgo);
    await b.sync();
    await expectRest();
    expect(await scene.liveTexts(kind)).toEqual([expect.stringMatching(`${stands}$`)]);
  },
);

// A clock 60 minutes ahead dates a text of 5 minutes ago 55 minutes into the future. Adding a lag
// of -60 minutes puts it 5 minutes in the past again, so 'first' stands. The second row mirrors
// this, and there 'second' stands.
test.for([
  [60, 5],
  [-60, -5],
] as const)(
  'the newer text stands by the service’s time, though this clock is %i minutes off',
  async ([off, minutesAgo]) => {
    const { scene, a, b } = await setUp();
    KINDS.memory.write(a, 'first');
    await a.sync();
    b.minutesAhead = off;
    KINDS.memory.write(b, 'second', minutesAgo);
    await b.sync();
    expect(await scene.liveTexts('memory')).toEqual([expect.stringMatching(`${off > 0 ? 'first' : 'second'}$`)]);
  },
);

test.for(kinds)(
  'leaving out a %s archives our own document once, and never the one that the other computer makes',
  async (kind) => {
    const { scene, a, b, rows, expectRest } = await sharedText(kind);
    await a.pick(KINDS[kind].itemKey, 'exclude');
    expect(outcomes((await a.sync())[rows])).toEqual(['archived left_out']);
    await b.sync();
    await expectRest();
    // The archived document is the shared one. The active one was made by b, which still has the
    // text, and a must leave it alone in the passes of expectRest.
    expect((await scene.documents()).map(({ status }) => status)).toEqual(['archived', 'active']);
  },
);

test('a left-out plan that the user restores stays, and one that they include comes back, in another checkout', async () => {
  const { scene, standIn, a, id } = await sharedText('plan');
  // Moves the computer to another checkout and puts the document's present text there before
  // syncing. As the text is the same, a change of wording cannot explain the outcome.
  const passIn = async (checkout: string) => {
    a.ferylRoot = join(a.home, checkout);
    a.write(`${checkout}/.cursor/plans/staging.plan.md`, (await standIn.read('documents', { id }))[0]!.body);
    await a.sync();
    return scene.liveTexts('plan');
  };
  await passIn('clone');
  await storeItemPicks(a, [KINDS.plan.itemKey], 'exclude');
  expect(await passIn('clone')).toEqual([]);
  await standIn.update('documents', id, { status: 'active' });
  expect(await passIn('shop')).toHaveLength(1);
  await standIn.update('documents', id, { status: 'archived' });
  await storeItemPicks(a, [KINDS.plan.itemKey], null);
  expect(await passIn('shop')).toHaveLength(1);
});

test('a left-out plan goes though its agent has changed it since the last upload, but not while plans are off', async () => {
  const { scene, standIn, a, write } = await sharedText('plan');
  // Not synced before the pick, so the document still says 'first' while the file says 'second'.
  // The difference must not keep the document from being archived.
  write(a, 'second');
  await storeItemPicks(a, [KINDS.plan.itemKey], 'exclude');
  // The order matters, as both turns work on the same state: the pass with plans off must leave
  // the document, and must not forget that it is still to be archived.
  for (const [plansEnabled, left] of [
    [false, 1],
    [true, 0],
  ] as const) {
    await a.choose((state) => Object.assign(state, { plansEnabled }));
    await a.sync();
    expect(await scene.liveTexts('plan')).toHaveLength(left);
  }
  // A paid account would make a plan of its document.
  await scene.enrol({ active: false });
  await a.sync();
  expect(await standIn.requests({ method: 'POST', path: '/plans' })).toEqual([]);
});

test('a left-out plan goes though a copy of it was deleted just before', async () => {
  const { scene, a } = await sharedText('plan');
  a.plan('copy', `# Staging deploys\n\n${STORY} first`);
  await a.sync();
  // The deletion and the pick fall between the same two syncs, so one pass meets a vanished copy
  // and a left-out one of the same document.
  rmSync(join(a.home, 'shop/.cursor/plans/copy.plan.md'));
  await storeItemPicks(a, [KINDS.plan.itemKey], 'exclude');
  await a.sync();
  expect(await scene.liveTexts('plan')).toEqual([]);
});

test('a left-out plan goes though the pass that had marked it was killed before it could archive it', async () => {
  const { scene, a } = await sharedText('plan');
  await storeItemPicks(a, [KINDS.plan.itemKey], 'exclude');
  const stateFile = join(a.ferylRoot, '.vextal/feryl-agents.json');
  let atDeath = '';
  // Saves the state file as it is at the moment of the archiving call, then fails that call once.
  vi.spyOn(a.api, 'setDocumentStatus').mockImplementationOnce(async () => {
    atDeath = readFileSync(stateFile, 'utf8');
    throw new Error('The process was killed.');
  });
  await a.sync();
  // Drops whatever the surviving pass wrote after the failure. The next pass then starts from what
  // a killed process would have left on disk.
  writeFileSync(stateFile, atDeath);
  await a.sync();
  expect(await scene.liveTexts('plan')).toEqual([]);
});

test('a left-out plan that the user restores stays, also if the reply to its archiving was lost', async () => {
  const { scene, standIn, a, id } = await sharedText('plan');
  await storeItemPicks(a, [KINDS.plan.itemKey], 'exclude');
  // The archiving takes effect but its reply is lost, so the first pass cannot tell that it
  // succeeded. The second has to settle this before the user restores the document, or the third
  // would archive it again.
  await standIn.fault({ method: 'POST', path: '/documents/*/status', loseReply: true, times: 1 });
  await a.sync();
  await a.sync();
  await standIn.update('documents', id, { status: 'active' });
  await a.sync();
  expect(await scene.liveTexts('plan')).toHaveLength(1);
});

test('a plan has one row when it loses its place because the newest of its copies was left out', async () => {
  const { scene, a } = await setUp();
  // With one place for plans, age decides. 'staging' and 'copy' are one plan of 60 minutes, ahead
  // of 'exit' at 70. Without 'staging' that plan is as old as 'copy', 90 minutes, and loses the
  // place to 'exit'.
  await scene.leaveRoomFor({ files: 5, plans: 1 });
  a.plan('staging', '# Staging deploys\n\nNewest', 60);
  a.plan('copy', '# Staging deploys\n\nOldest', 90);
  await a.sync();
  a.plan('exit', '# Agency exit', 70);
  await a.pick(KINDS.plan.itemKey, 'exclude');
  expect(outcomes((await a.sync()).plans)).toEqual(['created', 'archived']);
});

test('left-out plans that had become one leave none of their documents behind, though they have changed', async () => {
  const { scene, a } = await setUp();
  const title = '# Staging deploys';
  // The rounds first make two plans with different headings, then give them one text, then change
  // both under the shared heading. Two documents exist by then, and leaving both files out must
  // archive both.
  for (const [one, two] of [
    [title, '# Agency exit'],
    [title, title],
    [`${title}\n\nLater`, `${title}\n\nAlso later`],
  ]) {
    a.plan('one', `${one}`);
    a.plan('two', `${two}`);
    await a.sync();
  }
  for (const name of ['one', 'two']) await a.pick(`cursor:plan:workspace/${name}.plan.md`, 'exclude');
  await a.sync();
  expect(await scene.liveTexts('plan')).toEqual([]);
});

test.for<[string, string, (computer: TestComputer) => unknown]>([
  ['copy', 'plans are switched off', (a) => a.choose((state) => Object.assign(state, { plansEnabled: false }))],
  ['copy', 'it cannot be read', (a) => a.plan('kept', 'Not UTF-8: \0')],
  ['namesake', 'it is deleted', (a) => rmSync(join(a.home, 'shop/.cursor/plans/kept.plan.md'))],
])('a plan whose %s was left out stays shared though %s', async ([other, , change]) => {
  const { scene, a } = await sharedText('plan');
  // Plans with the same outline become one, whatever else they say.
  const kept = `# Staging deploys\n\n${fact(1)}`;
  // A namesake is left out before 'kept' exists, so the two are not joined. In the other cases
  // 'kept' first joins the shared plan as its copy, and the pick comes afterwards.
  if (other === 'namesake') await a.pick(KINDS.plan.itemKey, 'exclude');
  await a.sync();
  a.plan('kept', kept);
  await a.sync();
  await a.pick(KINDS.plan.itemKey, 'exclude');
  await change(a);
  await a.sync();
  expect(await scene.liveTexts('plan')).toEqual([kept]);
});

test('of two notes that grow alike one is archived, also when the first pass to see it may not write', async () => {
  const { scene, standIn, a } = await setUp();
  a.remember('one', fact(1));
  a.remember('two', fact(2));
  await a.sync();
  a.remember('two', fact(1));
  // The request succeeds but grants no lease, and just once. The first pass can therefore merely
  // note the archiving, and the second must still carry it out.
  await standIn.fault({ method: 'POST', path: '/feryl/lease', status: 200, body: { acquired: false }, times: 1 });
  expect(outcomes((await a.sync()).notes)[1]).toBe('waiting archive_pending');
  expect(outcomes((await a.sync()).notes)).toEqual(['provenance', 'archived merged']);
  expect(await scene.liveTexts()).toEqual([fact(1)]);
});

test('a plan beyond the cap is archived, and made anew when it fits again', async () => {
  const { scene, a } = await setUp();
  // 'p0' is the oldest at 100 minutes and 'p19' the youngest at 81. The 21st plan therefore pushes
  // out 'p0', which gives one created, 19 synced and one archived row.
  for (let number = 0; number < 20; number++) a.plan(`p${number}`, `# Plan${number}`, 100 - number);
  await a.sync();
  a.plan('newest', '# Newest');
  expect(outcomes((await a.sync()).plans)).toEqual(['created', ...Array(19).fill('synced'), 'archived']);
  expect(await scene.liveTexts('plan')).not.toContain('# Plan0');

  // The text is the same as before and only its date is new. That makes 'p0' fit again, and the
  // count stays at 20 because an older plan gives way.
  a.plan('p0', '# Plan0');
  await a.sync();
  expect(await scene.liveTexts('plan')).toEqual(expect.arrayContaining(['# Plan0', '# Newest']));
  expect(await scene.liveTexts('plan')).toHaveLength(20);
});

test('a plan that somebody else archived says so, and comes back when it changes', async () => {
  const { a, write, id, lastWords } = await sharedText('plan');
  await a.api.setDocumentStatus(id, 'archive');
  expect(outcomes((await a.sync()).plans)).toEqual(['archived archived_in_vextal']);
  write(a, 'second');
  await a.sync();
  expect(await lastWords()).toEqual(['second']);
});

test('a skill that met a conflict stays frozen until it is resumed', async () => {
  const { scene, standIn, a } = await setUp();
  a.skill('.claude/skills', 'deploy', fact(1));
  await a.sync();
  a.skill('.claude/skills', 'deploy', fact(2));
  // The refusal comes once, so the 'frozen' of the next pass rests on the remembered conflict and
  // not on a new answer from the service.
  await standIn.fault({ path: '/feryl/documents', status: 409, body: { error: 'feryl_version_conflict' }, times: 1 });
  expect(outcomes((await a.sync()).skills)).toEqual(['conflict']);
  expect(await a.sync()).toMatchObject({ skills: [{ state: 'frozen' }], suggestions: [{ key: 'deploy' }] });
  await a.choose((state) => state.resume.push('deploy'));
  expect(outcomes((await a.sync()).skills)).toEqual(['updated']);
  expect(outcomes((await a.sync()).skills)).toEqual(['synced']);
  expect(await scene.liveTexts('skill')).toEqual([expect.stringContaining(fact(2))]);
});
