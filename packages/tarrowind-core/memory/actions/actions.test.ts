import { execFileSync } from 'node:child_process';
import { mkdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { memoryFailures } from '@tarrowind/shared/failures/memory.ts';
import { claudeMemoryFolder, writeCodexHome, writeCursorHome } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { describe, expect, test } from 'vitest';
import { contentHash } from '../host-files/text-identity.ts';
import { fact, MEMORY_FOLDER, SyncScene } from '../testing/sync-scene.ts';
import { coordinatorOf } from '../testing/test-coordinator.ts';
import { addMemoryNote } from './add-note.ts';
import { shareForgottenAgain } from './answer-suggestion.ts';
import { forgetSyncedItem } from './forget.ts';

/**
 * The computer and the coordinator work on the same state, so a test can mix computer.sync() with
 * coordinator.syncNow().
 */
async function setUp() {
  const scene = await SyncScene.start();
  const computer = scene.computer();
  return { scene, standIn: scene.standIn, computer, api: computer.api, ...coordinatorOf(computer) };
}

/** With one memory synced. */
async function synced() {
  const all = await setUp();
  all.computer.remember('refunds', fact(1));
  // The report of this pass gives the key by which forget and resume later name the note.
  const key = (await all.computer.sync()).notes[0]!.key;
  return { ...all, key };
}

test('a preview uploads nothing, and including the agent syncs what it called eligible', async () => {
  const { scene, computer, coordinator } = await setUp();
  writeCodexHome({ home: computer.home, root: computer.ferylRoot });
  const preview = await coordinator.previewHost('codex');
  expect([preview.included, await scene.documents()]).toEqual([false, []]);
  // The preview leaves its trace in the local state only: the time is noted while the host stays
  // out.
  expect((await computer.state()).hosts.codex).toEqual({ included: false, previewedAt: expect.any(String) });

  const report = await coordinator.setHostIncluded('codex', true);
  const eligible = preview.items.filter((item) => item.eligible).map(({ item_key }) => item_key);
  expect(eligible).toHaveLength(3);
  // One note can stand for several items, so their keys are flattened first. Both lists are sorted
  // because their order does not matter.
  expect(report?.notes.flatMap(({ item_keys }) => item_keys).sort()).toEqual(eligible.sort());
  expect((await computer.state()).hosts.codex?.previewedAt).toBeDefined();
});

test('of a private folder that a repository names, only what the user picks is sent', async () => {
  const { scene, standIn, computer, coordinator } = await setUp();
  computer.write('journal/monday.md', fact(1));
  computer.write('journal/tuesday.md', fact(2));
  const nameFolder = (autoMemoryDirectory: string) =>
    computer.write('shop/.claude/settings.local.json', JSON.stringify({ autoMemoryDirectory }));
  nameFolder('~/journal');
  // Once git has the settings, the folder is one that the repository names. The host then counts
  // as unscoped, and both files are found but skipped.
  execFileSync('git', ['add', '--force', '.claude'], { cwd: computer.ferylRoot });
  const report = await coordinator.syncNow();
  expect(report?.hosts[0]).toMatchObject({ host: 'claude', status: 'unscoped', items: { found: 2, skipped: 2 } });

  const { items } = await coordinator.previewHost('claude');
  await coordinator.setItemPick(items.find(({ title }) => title === 'tuesday')!.item_key, 'include');
  // The pick is for the item and not for its wording, so the new text goes out without another
  // pick.
  computer.write('journal/tuesday.md', fact(3));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(3)]);

  // That pick says nothing of a file of the same name elsewhere.
  computer.write('letters/tuesday.md', fact(4));
  nameFolder('~/letters');
  expect((await coordinator.syncNow())?.hosts[0]).toMatchObject({ items: { found: 1, skipped: 1 } });
  // Searches the requests themselves, as a text could be sent without ending up in a live
  // document.
  const sent = JSON.stringify(await standIn.requests());
  for (const secret of [fact(1), fact(4)]) expect(sent).not.toContain(secret);
});

test('forgetting a memory leaves the one alone whose file once had its name', async () => {
  const { scene, computer, coordinator } = await setUp();
  const file = (name: string) => join(computer.home, MEMORY_FOLDER, `${name}.md`);
  computer.remember('notes', fact(1));
  await coordinator.syncNow();
  // After this rename and a new notes.md, two memories have had the name notes: fact(1), now in
  // refunds.md, and fact(2). Only the second is forgotten, so the later change of refunds.md to
  // fact(3) must still be synced.
  renameSync(file('notes'), file('refunds'));
  await coordinator.syncNow();
  computer.remember('notes', fact(2));
  const { notes } = (await coordinator.syncNow())!;
  await coordinator.forget({ key: notes.find(({ title }) => title === 'notes')!.key });
  computer.remember('refunds', fact(3));
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toEqual([fact(3)]);
});

test('a skill that was left out can be included; one that was forgotten has other ways back', async () => {
  const { scene, computer, coordinator } = await setUp();
  computer.skill('.claude/skills', 'release', fact(1), 60);
  const { key, copies, content_hash } = (await coordinator.syncNow())!.skills[0]!;
  const [{ item_key } = { item_key: '' }] = copies;
  // setItemPick resolves with a report that already reflects the pick, so no sync is needed in
  // between.
  const skillsAfter = async (pick: 'include' | 'exclude') => (await coordinator.setItemPick(item_key, pick))?.skills;
  expect(await skillsAfter('exclude')).toMatchObject([{ state: 'excluded', reason: 'left_out' }]);
  expect(await skillsAfter('include')).toMatchObject([{ state: 'synced' }]);
  // Leaving the skill out and including it again must not end with two live documents.
  expect(await scene.liveTexts('skill')).toHaveLength(1);

  const { report } = await coordinator.forget({
    kind: 'skill',
    key,
    items: [{ host: 'claude', item_key, content_hash }],
  });
  expect(report?.skills).toMatchObject([{ state: 'excluded' }]);
  // A skill that was left out and one that was forgotten are both "excluded". Only the reason
  // tells them apart, and a forgotten one has none.
  expect(report?.skills[0]).not.toHaveProperty('reason');
});

test('a Cursor export stays after its one pass, and an empty one starts none', async () => {
  const { scene, computer, coordinator, reports } = await setUp();
  writeCursorHome({ home: computer.home, root: computer.ferylRoot });
  computer.write('empty.md', '');
  await expect(coordinator.importCursorExport(join(computer.home, 'empty.md'))).rejects.toThrow(
    memoryFailures.emptyExport,
  );
  // The empty file is turned down before a pass starts, so no report has come in.
  expect(reports).toEqual([]);
  await coordinator.importCursorExport(join(computer.home, 'Downloads', 'cursor-memories.mdc'));
  // This pass is not told of the file again. The state remembers its path, with the home folder
  // written as ~, and so both notes stay live.
  await coordinator.syncNow();
  expect(await scene.liveTexts()).toHaveLength(2);
  expect((await computer.state()).cursorImports).toEqual(['~/Downloads/cursor-memories.mdc']);
});

describe('adding a note', () => {
  test('frees it of secrets and finds it a path of its own', async () => {
    const { scene, api } = await setUp();
    const paths = [];
    // The same title three times needs three paths: the first is plain, the next two get -2 and
    // -3. The last body holds a made-up token, ghp_ and 9 times 4 = 36 characters.
    for (const body of ['One.', 'Two.', `Use ghp_${'a1B2'.repeat(9)} here.`]) {
      paths.push((await addMemoryNote(api, { title: ' Deploy\n days ', body })).path);
    }
    expect(paths).toEqual(['memory/deploy-days.md', 'memory/deploy-days-2.md', 'memory/deploy-days-3.md']);
    // The pattern accepts whatever stands in for the token, as long as the token is gone and the
    // words around it are still there.
    expect((await scene.liveTexts()).join()).toMatch(/^One\.,Two\.,Use (?!ghp_a1B2).* here\.$/);
  });

  test('refuses what the edition would not take', async () => {
    const { scene, api } = await setUp();
    // "é " takes three bytes in UTF-8, so this is 5461 * 3 + 2 = 16385 bytes, one more than 16
    // KiB, though it has only 10924 characters.
    const large = { title: 'Large', body: `${'é '.repeat(5461)}ab` };
    await expect(addMemoryNote(api, { title: ' ', body: 'x' })).rejects.toThrow(memoryFailures.noTitle);
    await expect(addMemoryNote(api, { title: 'x', body: ' ' })).rejects.toThrow(memoryFailures.noText);
    await expect(addMemoryNote(api, large)).rejects.toThrow(memoryFailures.noteTooLarge);
    // The very same note is taken once the enrolment is inactive, so the size limit hangs on the
    // enrolment and not on the note alone.
    await scene.enrol({ active: false });
    expect(await addMemoryNote(api, large)).toMatchObject({ noop: false });
  });

  test('never doubles one whose reply was lost', async () => {
    const { scene, standIn, api } = await setUp();
    const note = { title: 'Once', body: 'Only once.' };
    await standIn.fault({ path: '/feryl/documents', drop: true, times: 1 });
    await expect(addMemoryNote(api, note)).rejects.toThrow("Couldn't reach Vextal");
    // Unlike the dropped request above, a lost reply must not surface as an error. The call ends
    // with the note in place and noop false, and only the next, identical call finds it there and
    // answers noop true.
    await standIn.fault({ path: '/feryl/documents', loseReply: true, times: 1 });
    expect(await addMemoryNote(api, note)).toMatchObject({ noop: false, path: 'memory/once.md' });
    expect(await addMemoryNote(api, note)).toMatchObject({ noop: true, path: 'memory/once.md' });
    expect(await scene.liveTexts()).toEqual(['Only once.']);
  });
});

describe('forgetting', () => {
  // Each row has a request, its result and the statuses of the documents that remain. "forget" and
  // "stop_sharing" suppress and archive, "archive" suppresses nothing, and "delete" suppresses and
  // leaves no document.
  test.each([
    [{ reason: 'forget' }, { suppressed: 2, archived: true, deleted: false }, ['archived']],
    [{ reason: 'stop_sharing' }, { suppressed: 2, archived: true, deleted: false }, ['archived']],
    [{ reason: 'archive' }, { suppressed: 0, archived: true, deleted: false }, ['archived']],
    [{ reason: 'delete', deleteDocument: true }, { suppressed: 2, archived: false, deleted: true }, []],
  ] as const)('%o', async (request, result, statuses) => {
    const { scene, computer, key } = await synced();
    expect(await forgetSyncedItem(computer, { key, ...request })).toEqual(result);
    expect((await scene.documents()).map(({ status }) => status)).toEqual(statuses);
    // Only an archived note keeps its record in the local state; the other reasons drop it.
    expect(key in (await computer.state()).docs.memory).toBe(request.reason === 'archive');
  });

  // A suppression that fails makes the whole call reject, while a version conflict at the document
  // lets it answer, but without claiming that anything was deleted or archived. Either way the
  // document and its record must survive.
  test.each([
    ['/feryl/suppressions', 500, 'fails'],
    ['/feryl/memory', 409, 'answers'],
  ])('keeps document and record when %s says %d', async (path, status, outcome) => {
    const { scene, standIn, computer, key } = await synced();
    await standIn.fault({ path, status, body: { error: status === 409 ? 'feryl_version_conflict' : 'broken' } });
    // Turns each possible end into a word, so that a false claim of success shows up as such in
    // the comparison.
    const ended = await forgetSyncedItem(computer, { key, reason: 'delete', deleteDocument: true }).then(
      ({ deleted, archived }) => (deleted || archived ? 'claims success' : 'answers'),
      () => 'fails',
    );
    expect([ended, await scene.liveTexts()]).toEqual([outcome, [fact(1)]]);
    expect((await computer.state()).docs.memory[key]).toBeDefined();
  });

  test('holds after a restart and on another computer; a changed source becomes a question', async () => {
    const { scene, computer, coordinator, key } = await synced();
    await coordinator.forget({ key });
    // A new coordinator takes over this computer below, so what still holds must come from the
    // saved state or the service.
    await coordinator.stop();

    const other = scene.computer();
    other.remember('refunds', fact(1));
    const [restarted, elsewhere] = [coordinatorOf(computer).coordinator, coordinatorOf(other).coordinator];
    // The forgotten text itself raises no question on either computer; it is just held back.
    for (const each of [restarted, elsewhere]) expect((await each.syncNow())?.suggestions).toEqual([]);
    expect(await scene.liveTexts()).toEqual([]);

    other.remember('refunds', fact(2));
    // A changed text is not uploaded on its own. It becomes a question, and only the answer
    // "include_again" makes fact(2) live.
    const suggestions = (await elsewhere.syncNow())?.suggestions ?? [];
    expect([suggestions, await scene.liveTexts()]).toMatchObject([[{ reason: 'suppressed_changed' }], []]);
    const { report } = await elsewhere.resolveSuggestion({ action: 'include_again', suggestion: suggestions[0]! });
    expect([report?.suggestions, await scene.liveTexts()]).toEqual([[], [fact(2)]]);
  });

  describe('a memory that the previous version left live, though it was not to be shared any more,', () => {
    // Two computers share the same text, and then the suppression is written straight to the
    // service. Going past the coordinator's forget leaves the document live, which is the state
    // these tests start from. The content hash ties the suppression to fact(1).
    async function stoppedBefore() {
      const all = await synced();
      const other = all.scene.computer();
      const item_key = other.remember('refunds', fact(1));
      await other.sync();
      const source = { project_id: other.projectId, host: 'claude', item_key, content_hash: contentHash(fact(1)) };
      await other.api.ferylSuppress({ ...source, reason: 'stop_sharing' });
      const [document] = await all.scene.documents();
      const passes = async () => {
        // Two rounds over both computers, so that what one does can reach the other, and a wrong
        // step by either shows in the live texts.
        for (const one of [all.computer, other, all.computer, other]) await one.sync();
        return all.scene.liveTexts();
      };
      return { ...all, other, id: document!.id, passes };
    }

    test('is archived once, and comes back when it is taken off the list', async () => {
      const { standIn, computer, other, coordinator, id, passes } = await stoppedBefore();
      // The lease fails once, so the first pass can only leave the note waiting and the second one
      // archives it.
      await standIn.fault({ method: 'POST', path: '/feryl/lease', status: 503, times: 1 });
      for (const state of ['waiting', 'archived']) expect((await computer.sync()).notes).toMatchObject([{ state }]);

      // Before the other computer hears of it, which only has a pass in an outage.
      await standIn.update('documents', id, { status: 'active' });
      await standIn.fault({ method: 'GET', path: '/documents', status: 503 });
      await other.sync();
      await standIn.clearFaults();
      // The document was made active again on the service, and it stays so through four more
      // passes although the suppression is still listed: the archiving happens once, not on every
      // pass.
      expect(await passes()).toEqual([fact(1)]);
      await standIn.update('documents', id, { status: 'archived' });
      expect(await passes()).toEqual([]);
      // As long as this entry stands, a document that was archived on the service stays away. With
      // the entry gone, the passes share the text again.
      const [entry] = await coordinator.listSuppressions();
      await coordinator.removeSuppression(entry!.id);
      expect(await passes()).toEqual([fact(1)]);
    });

    test.each([true, false])('stays if it was edited in Vextal (marked: %s)', async (isMarked) => {
      const { scene, standIn, id, passes } = await stoppedBefore();
      const [{ custom } = {}] = await scene.documents();
      // When isMarked is false, the old custom is written along with the new body, so that the
      // edit shows in the body alone. Otherwise the spread of false adds nothing.
      await standIn.update('documents', id, { body: 'My own.', ...(!isMarked && { custom }) });
      expect(await passes()).toEqual(['My own.']);
    });
  });

  test('deletes no document of another memory that had the same name', async () => {
    const { scene, standIn, computer, coordinator, key } = await synced();
    await coordinator.forget({ key });
    computer.remember('old', fact(1));
    computer.remember('refunds', fact(2));
    // Without a lease the new refunds.md cannot be uploaded: it has the old key but no document
    // yet. Deleting by that key must not fall back on the archived document with fact(1), whose
    // text now belongs to old.md.
    await standIn.fault({ method: 'POST', path: '/feryl/lease', status: 503 });
    expect((await coordinator.syncNow())?.notes).toMatchObject([{ key, state: 'waiting' }]);
    await coordinator.forget({ key, reason: 'delete', deleteDocument: true });
    expect((await scene.documents()).map(({ body }) => body)).toEqual([fact(1)]);
  });

  test('deletes no document of another computer’s memory under the same name', async () => {
    const { scene, standIn } = await synced();
    const other = scene.computer();
    const { coordinator } = coordinatorOf(other);
    other.remember('refunds', fact(2));
    // So nobody could tell yet that the name is taken.
    await standIn.fault({ method: 'GET', path: '/documents', status: 403, times: 1 });
    const { notes } = (await coordinator.syncNow())!;
    // The report was made while documents could not be listed, so its key may be the one that the
    // first computer's document goes by. That document must outlive the delete.
    await coordinator.forget({ key: notes[0]!.key, reason: 'delete', deleteDocument: true });
    expect(await scene.liveTexts()).toEqual([fact(1)]);
  });

  test('an archived note stays away until its source changes, and can still be deleted', async () => {
    const { scene, computer, coordinator, key } = await synced();
    const { report } = await coordinator.forget({ key, reason: 'archive' });
    expect([report?.notes, await scene.liveTexts()]).toMatchObject([[{ state: 'archived' }], []]);
    // A new wording ends the archiving by itself, with no call of resume.
    computer.remember('refunds', fact(2));
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([fact(2)]);

    await coordinator.forget({ key, reason: 'archive' });
    // The second archiving has left the record in place, and through it the document can still be
    // found and deleted.
    expect(await coordinator.forget({ key, reason: 'delete', deleteDocument: true })).toMatchObject({ deleted: true });
  });

  test('an archived note stays away from all checkouts that have its source, until it is included again in one', async () => {
    const { scene, computer, coordinator, key } = await synced();
    const [first = '', second = '', newest = ''] = ['shop', 'shop-2', 'shop-3'].map((name) =>
      join(computer.home, name),
    );
    // Takes one computer from checkout to checkout, since ferylRoot decides which folder a pass is
    // about. The last root stays set for the actions that follow.
    const syncIn = async (...roots: string[]) => {
      for (const root of roots) {
        computer.ferylRoot = root;
        mkdirSync(root, { recursive: true });
        await coordinator.syncNow();
      }
      return scene.liveTexts();
    };
    await syncIn(second, first);
    await coordinator.forget({ key, reason: 'archive' });
    expect(await syncIn(second, first, newest)).toEqual([]);
    // The passes above ended in shop-3, so the note is included again there, and this must free it
    // in the other two checkouts as well.
    await coordinator.resume({ key });
    expect(await syncIn(first, second)).toEqual([fact(1)]);
  });

  test('an archived note stays away though its key changes, as when Codex has another title that begins like its own', async () => {
    const { scene, computer, coordinator } = await setUp();
    await coordinator.setHostIncluded('codex', true);
    // Both titles share "shop " twelve times, 60 characters, and differ only in the last word. A
    // key made from the beginning of a title is therefore the same for both.
    const [first, second] = ['payments', 'search'].map(
      (part, at) => `# Task Group: ${'shop '.repeat(12)}${part}\napplies_to: cwd=${computer.ferylRoot}\n${fact(at)}\n`,
    );
    computer.write('.codex/memories/MEMORY.md', `${first}`);
    await coordinator.forget({ key: (await coordinator.syncNow())!.notes[0]!.key, reason: 'archive' });
    // The new section comes first in the file, where it can take over the key of the archived one.
    // Only its fact(1) may become live, while fact(0) has to stay away.
    computer.write('.codex/memories/MEMORY.md', `${second}${first}`);
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([expect.stringContaining(fact(1))]);
  });

  test('an archived note stays away though another clone words it otherwise, and keeps an edit though its file is renamed', async () => {
    const { scene, standIn, computer, coordinator } = await setUp();
    const wording =
      'Refunds are always rounded down to whole cents before the night job books them in the ledger of the shop';
    const clones = ['shop', 'shop-2'].map((name) => join(computer.home, name));
    rmSync(join(computer.home, '.claude', 'settings.json'));
    const syncIn = async (root = '') => {
      computer.ferylRoot = root;
      mkdirSync(root, { recursive: true });
      return (await coordinator.syncNow())!.notes[0]!;
    };
    // Each clone has a memory folder of its own. The index sets the repeats, so shop gets the
    // plain wording and shop-2 the same with " every day" added once.
    for (const [at, root] of clones.entries())
      computer.write(join(claudeMemoryFolder('', root), 'refunds.md'), `${wording}${' every day'.repeat(at)}`);
    await syncIn(clones[1]);
    const { key } = await syncIn(clones[0]);
    // The two wordings are close enough to count as one memory, so there is one live document and
    // not two.
    expect(await scene.liveTexts()).toHaveLength(1);
    await coordinator.forget({ key, reason: 'archive' });
    await syncIn(clones[1]);
    expect(await scene.liveTexts()).toEqual([]);

    const folder = join(computer.home, claudeMemoryFolder('', clones[0]!));
    renameSync(join(folder, 'refunds.md'), join(folder, 'cents.md'));
    // The renamed file may be reported under another key, so resume below gets the note from this
    // report and not the key from before.
    const renamed = await syncIn(clones[0]);
    const [document] = await scene.documents();
    // The document is already active and edited when the note is resumed, and the text of the file
    // must not replace that edit.
    await standIn.update('documents', document!.id, { status: 'active', body: 'Edited in Vextal.' });
    await coordinator.resume(renamed);
    expect(await scene.liveTexts()).toEqual(['Edited in Vextal.']);
  });

  test.each(['is forgotten and taken back', 'is left out and back, once another computer has shared it anew'])(
    'an archived note is shared again after it %s',
    async (how) => {
      const { scene, api, coordinator, key } = await synced();
      await coordinator.forget({ key, reason: 'archive' });
      // Neither way calls resume. The note was archived first, and that older choice must not keep
      // it away once the later one is undone.
      if (how.startsWith('is forgotten')) {
        await coordinator.forget({ key });
        await shareForgottenAgain(api, (await api.listFerylSuppressions())[0]!.id);
      } else {
        const other = scene.computer();
        const itemKey = other.remember('refunds', fact(1));
        await other.sync();
        await coordinator.syncNow();
        // Clearing the pick with null is not the same as "include": the item goes back to having
        // no pick at all.
        await coordinator.setItemPick(itemKey, 'exclude');
        await coordinator.setItemPick(itemKey, null);
      }
      await coordinator.syncNow();
      expect(await scene.liveTexts()).toEqual([fact(1)]);
    },
  );

  test('an archived note can be included again, until it is archived anew, and keeps an edit', async () => {
    const { scene, standIn, coordinator, key } = await synced();
    const archive = async () => (await coordinator.forget({ key, reason: 'archive' })).report?.notes;
    await archive();
    // The resumed note cannot be uploaded without the lease, so it waits. Archiving it at that
    // moment must win over the resume that is still pending.
    await standIn.fault({ method: 'POST', path: '/feryl/lease', status: 503, times: 1 });
    expect((await coordinator.resume({ key }))?.notes).toMatchObject([{ state: 'waiting' }]);
    expect(await archive()).toMatchObject([{ state: 'archived' }]);
    await coordinator.resume({ key });
    expect(await scene.liveTexts()).toEqual([fact(1)]);

    await archive();
    const { id } = (await scene.documents()).at(-1)!;
    // With the document active and edited before the resume, including the note again must leave
    // the edit in place and not bring back fact(1).
    await standIn.update('documents', id, { status: 'active', body: 'Edited in Vextal.' });
    await coordinator.resume({ key });
    expect(await scene.liveTexts()).toEqual(['Edited in Vextal.']);
  });

  test.each(['shop', 'shop-2'])(
    'an archived note that was restored in Vextal is like any other: once another computer takes it away, %s brings it back',
    async (name) => {
      const { scene, standIn, computer, coordinator, key } = await synced();
      await coordinator.forget({ key, reason: 'archive' });
      const [document] = await scene.documents();
      await standIn.update('documents', document!.id, { status: 'active' });
      // This pass sees the document active again, which ends the archiving made here. When the
      // document is archived once more below, that is no longer this user's choice, so a checkout
      // that has the source shares it again.
      await coordinator.syncNow();
      await standIn.update('documents', document!.id, { status: 'archived' });
      computer.ferylRoot = join(computer.home, name);
      mkdirSync(computer.ferylRoot, { recursive: true });
      await coordinator.syncNow();
      expect(await scene.liveTexts()).toEqual([fact(1)]);
    },
  );

  test('an archived note is like any other once its folder belongs to another project', async () => {
    const { scene, standIn, coordinator, account, key } = await synced();
    await coordinator.forget({ key, reason: 'archive' });
    // The project changes both in the account and in the enrolment, so that the next pass works
    // for the new one. The archiving was made for the first project and does not carry over.
    account.projectId = standIn.demo.projects[1].id;
    await scene.enrol({ project_id: account.projectId });
    await coordinator.syncNow();
    expect(await scene.liveTexts()).toEqual([fact(1)]);
  });

  test('an archived plan can be included again', async () => {
    const { scene, computer, coordinator } = await setUp();
    computer.plan('move', fact(1));
    const { key } = (await coordinator.syncNow())!.plans[0]!;
    // The kind has to be named here and in resume, as the calls without one in these tests are
    // about memories.
    const { report } = await coordinator.forget({ kind: 'plan', key, reason: 'archive' });
    expect(report?.plans).toMatchObject([{ state: 'archived' }]);
    await coordinator.resume({ kind: 'plan', key });
    expect(await scene.liveTexts('plan')).toEqual([fact(1)]);
  });

  test('holds back a note that only a preview has shown', async () => {
    const { scene, computer, coordinator } = await setUp();
    computer.remember('refunds', fact(1));
    // refresh reports the note without uploading it, so forget must work with a key that has no
    // document behind it.
    await coordinator.forget({ key: (await coordinator.refresh())!.notes[0]!.key });
    expect(await scene.documents()).toEqual([]);
  });

  test("holds back Codex's global memory before its first upload", async () => {
    const { scene, standIn, computer, coordinator } = await setUp();
    writeCodexHome({ home: computer.home, root: computer.ferylRoot });
    const keys = async () => (await coordinator.previewHost('codex')).items.map(({ item_key }) => item_key);
    const ofRepository = await keys();
    // A lease that is answered but not acquired lets the passes below report notes without
    // uploading them. That is how the global memory gets a key and a path before it has a
    // document.
    await standIn.fault({ path: '/feryl/lease', status: 200, body: { acquired: false } });
    await coordinator.setHostIncluded('codex', true, true);
    // The global item is the one that the preview did not list before the host was included with
    // the third argument set.
    const global = (await keys()).find((key) => !ofRepository.includes(key))!;
    const { notes } = (await coordinator.setItemPick(global, 'include'))!;
    const { key, path } = notes.find(({ item_keys }) => item_keys.includes(global))!;
    // Uploads are possible from here on, so only the forgetting can keep that path out of the
    // documents.
    await standIn.clearFaults();
    await coordinator.forget({ key });
    expect((await scene.documents()).map((document) => document.path)).not.toContain(path);
  });

  test("holds for another computer's own wording of the same memory", async () => {
    const { scene, computer, coordinator } = await setUp();
    // The other computer has these ten facts under another file name and with one word more. Both
    // count as the same memory, so forgetting one wording turns the other into a question and not
    // into an upload.
    const text = Array.from({ length: 10 }, (_, number) => fact(number)).join(' ');
    computer.remember('refunds', text);
    const key = (await computer.sync()).notes[0]!.key;
    const other = scene.computer();
    other.remember('rounding', `${text} indeed`, 60);
    expect((await other.sync()).notes).toMatchObject([{ reason: 'changed_elsewhere' }]);

    await coordinator.forget({ key });
    const { suggestions } = await other.sync();
    expect([suggestions, await scene.liveTexts()]).toMatchObject([[{ reason: 'suppressed_changed' }], []]);
  });

  test('the question about a forgotten memory that has grown does not quote it to the service', async () => {
    const { standIn, computer, coordinator, key } = await synced();
    await coordinator.forget({ key, reason: 'delete', deleteDocument: true });
    computer.remember('refunds', `# Refunds\n${fact(1)}\n${fact(2)}`);
    // The first sync had to send fact(1), so only the requests after this point count.
    await standIn.clearRequests();
    // The report for the user may quote the memory. The question that is stored on the service
    // must exist too, but without the quote.
    expect((await computer.sync()).suggestions).toMatchObject([{ excerpt: expect.stringContaining(fact(1)) }]);
    expect(await standIn.read('suggestions')).toHaveLength(1);
    expect(JSON.stringify(await standIn.requests())).not.toContain(fact(1));
  });

  test('a pass that is broken off, or cannot tell what was forgotten, sends no question', async () => {
    const { scene, standIn, computer, coordinator } = await synced();
    await standIn.update('documents', (await scene.documents())[0]!.id, { body: 'Edited in Vextal.' });
    computer.remember('refunds', fact(2));
    // A pass that is aborted from the start still reports its question, but must not store it on
    // the service.
    expect((await computer.sync({ signal: AbortSignal.abort() })).suggestions).toHaveLength(1);
    expect(await standIn.read('suggestions')).toEqual([]);

    const item_key = computer.remember('refunds', fact(1));
    await coordinator.forget({ items: [{ host: 'claude', item_key, content_hash: contentHash(fact(1)) }] });
    computer.remember('refunds', fact(2));
    // The text has changed since it was forgotten, but without the list of suppressions the pass
    // cannot tell that, so it must not send a question about it.
    await standIn.fault({ path: '/feryl/suppressions', status: 403 });
    await computer.sync();
    expect(await standIn.read('suggestions')).toEqual([]);
  });
});

describe('answering a question', () => {
  test.each([true, false])('a dismissal lasts, whether the service takes it (%s) or not', async (server) => {
    const { standIn, computer, coordinator, key } = await synced();
    // With 404 the service keeps no questions, so the dismissal must last in the local state. That
    // is why dismissed has one entry in this case and none when the service took the answer.
    if (!server) await standIn.fault({ path: '/feryl/suggestions', status: 404 });
    await coordinator.forget({ key });
    computer.remember('refunds', fact(2));
    const suggestion = (await coordinator.syncNow())!.suggestions[0]!;
    // "resume" is an answer for frozen notes only. The wrong answer is refused, and the question
    // stays open for the dismissal that follows.
    await expect(coordinator.resolveSuggestion({ action: 'resume', suggestion })).rejects.toThrow('Only a frozen note');

    expect(await coordinator.resolveSuggestion({ action: 'dismiss', suggestion })).toEqual({ server, report: null });
    // Dismissing starts no pass, hence the null report, yet the question must be gone from the
    // last report at once.
    expect([(await coordinator.getView()).lastReport?.suggestions, await coordinator.listSuggestions()]).toEqual([
      [],
      [],
    ]);
    expect((await computer.state()).dismissed).toHaveLength(server ? 0 : 1);
    expect((await coordinator.syncNow())?.suggestions).toEqual([]);
  });

  test('a question of another computer stays dismissed, though the service still has it open', async () => {
    const { scene, standIn, computer, coordinator, key } = await synced();
    await coordinator.forget({ key });
    computer.remember('refunds', fact(2));
    await coordinator.syncNow();

    const { coordinator: other } = coordinatorOf(scene.computer());
    const suggestion = (await other.syncNow())!.suggestions[0]!;
    // Only PATCH fails, so the question can still be read but not closed. The dismissal has to
    // hold on this computer against a question that the service goes on listing as open.
    await standIn.fault({ method: 'PATCH', path: '/feryl/suggestions', status: 404 });
    await other.resolveSuggestion({ action: 'dismiss', suggestion });
    expect((await other.syncNow())?.suggestions).toEqual([]);
    expect(await standIn.read('suggestions')).toMatchObject([{ id: suggestion.id, status: 'open' }]);
  });

  test('once the forgotten text is shared again, no computer asks about its change', async () => {
    const { scene, standIn, computer, coordinator, key } = await synced();
    await coordinator.forget({ key });
    computer.remember('refunds', fact(2));
    expect((await coordinator.syncNow())?.suggestions).toHaveLength(1);
    for (const { id } of await coordinator.listSuppressions()) await coordinator.removeSuppression(id);

    // The stored question is still open, but nothing is suppressed any more. Neither this computer
    // nor a new one may show it.
    expect((await coordinator.syncNow())?.suggestions).toEqual([]);
    expect((await coordinatorOf(scene.computer()).coordinator.syncNow())?.suggestions).toEqual([]);
    expect(await standIn.read('suggestions')).toMatchObject([{ status: 'open' }]);
  });

  test('sharing a forgotten text again is no success while the service still lists it', async () => {
    const { standIn, coordinator, key } = await synced();
    await coordinator.forget({ key });
    const [forgotten] = await coordinator.listSuppressions();
    // The entry cannot be removed, so the call must reject; otherwise the user would take a text
    // for shared that is still held back.
    await standIn.fault({ method: 'DELETE', path: '/feryl/suppressions', status: 503 });
    await expect(coordinator.removeSuppression(forgotten!.id)).rejects.toThrow();
  });

  test('"resume" lets the source replace an edit that was made on the service', async () => {
    const { scene, standIn, computer, coordinator } = await synced();
    await standIn.update('documents', (await scene.documents())[0]!.id, { body: 'Edited in Vextal.' });
    computer.remember('refunds', fact(2));
    // Both sides have changed since the last sync, so the pass overwrites neither: the edit stays
    // live, and fact(2) waits for the answer to this question.
    const suggestion = (await coordinator.syncNow())!.suggestions[0]!;
    expect(await scene.liveTexts()).toEqual(['Edited in Vextal.']);
    await coordinator.resolveSuggestion({ action: 'resume', suggestion });
    expect(await scene.liveTexts()).toEqual([fact(2)]);
  });
});
