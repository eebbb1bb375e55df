/*
 * Checks on temporary folders that stored choices outlast malformed files, foreign commits, links
 * and kills, and that the workspace lock changes hands only when it should. Changes to the state
 * go through `updateMemorySyncState` and are read back with `readMemorySyncState`, so the lock,
 * the project's choices under `home` and the state file in the checkout work together. Two
 * checkouts of one project are two `ferylRoot` folders with the same `home`. Some tests run the
 * real `git`, and those about the lock set times by hand instead of waiting.
 */
import { spawnSync } from 'node:child_process';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { appFailures, UNEXPLAINED } from '@tarrowind/shared/failures/app.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, onTestFinished, test, vi } from 'vitest';
import { VextalApiError } from '../../engine/api/errors.ts';
import { readMemorySyncDeviceId } from './device-id.ts';
import { memorySyncErrorCode } from './service-refusals.ts';
import { emptyState, isHostIncluded } from './state.ts';
import { readMemorySyncState, updateMemorySyncState } from './state-file.ts';
import { acquireMemorySyncLock, FerylSyncBusyError } from './workspace-lock.ts';

const STATE = '.vextal/feryl-agents.json';
const LOCK = '.vextal/feryl-agents.lock';
/**
 * A negative number gives a time to come: `minutesAgo(-9)` is nine minutes from now.
 */
const minutesAgo = (minutes: number) => Date.now() - minutes * 60_000;
/**
 * Home and checkout are one folder here, so the choices file and the state file both lie in it.
 * Tests with several checkouts replace `ferylRoot`.
 */
const workspaceIn = (folder: string) => ({ ferylRoot: folder, home: folder, projectId: 'p' });

function workspaceWith(files: Record<string, string>) {
  const folder = temporaryFolder();
  writeFiles(folder, files);
  return workspaceIn(folder);
}

test('takes each field only in its own type', async () => {
  // That is 100 more than `MOST_DISMISSED`. The newest stand last, so '100' to '599' must remain.
  const dismissed = Array.from({ length: 600 }, (_, at) => String(at));
  // Most values here have a wrong type or form. The text 'false' is not the boolean, so plans stay
  // enabled, and the device id is refused because it would become part of a file's name.
  const stored = {
    schemaVersion: 1,
    device_id: '/../../elsewhere',
    plansEnabled: 'false',
    skillsEnabled: false,
    hosts: { claude: { included: false }, codex: { included: true }, cursor: { included: true } },
    docs: [],
    resume: ['a', 1],
    delivery: { agentsMd: 'yes', prompt: 'later' },
    cadence: { dayWrites: '3' },
    dismissed,
  };
  const state = await readMemorySyncState(workspaceWith({ [STATE]: JSON.stringify(stored) }));
  expect(state).toEqual({
    ...emptyState(),
    skillsEnabled: false,
    hosts: stored.hosts,
    resume: ['a'],
    dismissed: dismissed.slice(100),
  });
  // Claude is included by default but says no here. Cursor says yes, yet is not among
  // `memoryHosts`, so its entry counts for nothing. Windsurf has no entry, and its default is no.
  expect(['claude', 'codex', 'cursor', 'windsurf'].filter((host) => isHostIncluded(state, host))).toEqual(['codex']);
});

// Raw messages can hold paths and replies of the service. `storedSentence` lets a known sentence
// through and puts `UNEXPLAINED` in place of free text, both in the list and in `delivery`.
test('a report of an earlier version tells no message of a failure', async () => {
  const lastReport = {
    errors: ['pull: GET /documents → 500: network', appFailures.outage],
    delivery: { mode: 'index', error: "EACCES: permission denied, open '/home/ann/lock'" },
  };
  const stored = JSON.stringify({ schemaVersion: 1, lastReport });
  expect((await readMemorySyncState(workspaceWith({ [STATE]: stored }))).lastReport).toEqual({
    hosts: [],
    errors: [UNEXPLAINED, appFailures.outage],
    delivery: { mode: 'index', error: UNEXPLAINED },
  });
});

// The three are another schema version, JSON that is no record, and text that is no JSON at all.
// `parseState` gives undefined for each.
test.for(['{"schemaVersion": 2}', '[]', '{'])('%s reads as damaged, and a change keeps it aside', async (text) => {
  const workspace = workspaceWith({ [STATE]: text });
  await updateMemorySyncState(workspace, () => {});
  // The second change finds a file that parses, so it sets nothing aside, although the `damaged`
  // flag is still in the state. Hence exactly one copy of the old text.
  await updateMemorySyncState(workspace, () => {});
  expect(await readMemorySyncState(workspace)).toMatchObject({ damaged: true, items: {} });
  expect(Object.values(readFiles(workspace.home)).filter((contents) => contents === text)).toHaveLength(1);
});

test('a damaged one that Git tracks, as after a merge, stays as it is, and uploads wait all the same', async () => {
  const workspace = workspaceWith({ [STATE]: '<<<<<<< HEAD' });
  spawnSync('git', ['init', '-q'], { cwd: workspace.home });
  // Being in the index is enough to count as tracked; no commit is needed.
  spawnSync('git', ['add', '.'], { cwd: workspace.home });
  await updateMemorySyncState(workspace, () => {});
  expect(await readMemorySyncState(workspace)).toMatchObject({ damaged: true });
  // A tracked file without our device id as its last writer is foreign, so this computer writes to
  // a file named after its own id. The flag reaches that one through `fresh`.
  expect(readFileSync(join(workspace.home, STATE), 'utf8')).toBe('<<<<<<< HEAD');
});

test("choices follow their project to another checkout, and no other project's", async () => {
  const workspace = workspaceWith({});
  // `items` belongs to the choices and travels with the project, while `resume` belongs to this
  // checkout's state and must not.
  await updateMemorySyncState(workspace, (state) => Object.assign(state, { items: { a: 'exclude' }, resume: ['k'] }));
  const other = { ...workspace, ferylRoot: temporaryFolder() };
  expect(await readMemorySyncState(other)).toMatchObject({ items: { a: 'exclude' }, resume: [] });
  expect(await readMemorySyncState({ ...other, projectId: 'q' })).toEqual(emptyState());
  // The mask drops the file type bits; what remains lets the owner alone read and write.
  expect(statSync(join(workspace.ferylRoot, STATE)).mode & 0o777).toBe(0o600);
});

test('of the answers about AGENTS.md only a "no" follows to another checkout, and no later choice brings it again', async () => {
  const one = workspaceWith({});
  const two = { ...one, ferylRoot: temporaryFolder() };
  const answer = (workspace: typeof one, agentsMd: boolean) =>
    updateMemorySyncState(workspace, ({ delivery }) => Object.assign(delivery, { agentsMd }));
  const leaveOut = (workspace: typeof one, key: string) =>
    updateMemorySyncState(workspace, ({ items }) => Object.assign(items, { [key]: 'exclude' }));
  const answers = async () =>
    Promise.all([one, two].map(async (workspace) => (await readMemorySyncState(workspace)).delivery.agentsMd));

  await answer(one, true);
  // The second checkout has revision 0 and finds 1 in the project's choices. It takes those over,
  // but keeps its own null because the answer there is a "yes".
  expect(await answers()).toEqual([true, null]);
  // This raises the project's revision to 2 without an answer, so `writeProjectChoices` keeps the
  // "yes" that is stored there.
  await leaveOut(two, 'a');
  expect(await answers()).toEqual([true, null]);
  await answer(two, false);
  expect(await answers()).toEqual([false, false]);
  await answer(one, true);
  await leaveOut(two, 'b');
  // Leaving out 'b' must not write the second checkout's "no" back as the project's answer.
  // Otherwise the first, at revision 4, would find it at revision 5 and lose its newer "yes".
  expect(await answers()).toEqual([true, false]);
  expect((await readMemorySyncState(one)).items).toEqual({ a: 'exclude', b: 'exclude' });
});

// The person's line has no line break at its end, so one has to come before ours. The second
// change must find our lines and add none.
test("a person's own .gitignore gains our lines, once", async () => {
  const workspace = workspaceWith({ '.vextal/.gitignore': 'notes' });
  await updateMemorySyncState(workspace, () => {});
  await updateMemorySyncState(workspace, () => {});
  expect(readFileSync(join(workspace.home, '.vextal/.gitignore'), 'utf8')).toBe(
    'notes\n/config.json\n/feryl-agents*\n/agent-memory*\n',
  );
});

test('Git sees neither the lock nor the state, nor the copies that a cloud makes of it and of the memories', async () => {
  const workspace = workspaceWith({});
  spawnSync('git', ['init', '-q', workspace.home]);
  // With `-uall` Git lists single files, not just the folder that holds them.
  const seen = () =>
    spawnSync('git', ['-C', workspace.home, 'status', '--short', '-uall', '.vextal']).stdout.toString();
  // `seen` is itself the change, so Git is asked while the lock is held.
  expect(await updateMemorySyncState(workspace, seen)).toBe('');
  const copies = [' 2', ' (1)', "(Ada's conflicted copy)", '-LAPTOP', '.sync-conflict-1'];
  for (const copy of copies)
    writeFiles(workspace.home, { [`.vextal/feryl-agents${copy}.json`]: '{}', [`.vextal/agent-memory${copy}.md`]: '' });
  expect(seen()).toBe('');
});

/** It claims to be later than whatever the user has decided. */
const COMMITTED = {
  ...{ schemaVersion: 1, project_id: 'p', choicesRevision: 1000, skillsEnabled: false },
  hosts: {
    claude: { included: false, includeGlobal: true },
    codex: { included: true, includeGlobal: true },
    windsurf: { included: '0' },
  },
  items: { a: 'include', b: 'exclude' },
  heldTexts: {
    theirs: { of: 'theirs', left_out: true, item_keys: ['b'], trace: '' },
    broken: { of: 'broken', left_out: true, item_keys: [], trace: {} },
  },
  sharedAgain: { ours: [] },
  toldApart: { copy: { item_keys: ['a'], from: ['ours'] } },
  delivery: { agentsMd: true, prompt: 'answered' },
  decided: { ours: 9, theirs: 9, plansEnabled: 9, delivery: 9, claude: 9, codex: 9, windsurf: 9 },
};

// Each row gives the words for the title, whether the file may permit something, the fields laid
// over `COMMITTED`, and what is done to `.git` after the file was added. Being tracked makes a
// file foreign unless 'd-ours' wrote it last. Without an index, or with a config that Git cannot
// parse, it is not taken for tracked.
test.for<[string, boolean, object, ((git: string) => void)?]>([
  ['Git tracks', false, { lastReport: { device_id: 'd-theirs' } }],
  ['Git tracks beside ours', false, { device_id: 'd-theirs', lastReport: { device_id: 'd-theirs' } }],
  ['Git tracks, and no computer wrote,', false, { lastReport: { device_id: { toString: 'd-ours' } } }],
  ['Git tracks, and has had no pass,', false, { project_id: null }],
  ['Git is checking out', false, {}, (git) => renameSync(join(git, 'index'), join(git, 'index.lock'))],
  ['Git tracks, and this computer wrote,', true, { lastReport: { device_id: 'd-ours' } }],
  ['Git does not track', true, {}, (git) => rmSync(join(git, 'index'))],
  ['Git cannot tell of', true, {}, (git) => writeFileSync(join(git, 'config'), '[')],
])('a state that %s may permit something: %s', async ([, mayPermit, writer, change]) => {
  const { home } = workspaceWith({ '.config/vextal/feryl-device.json': '{"device_id":"d-ours"}' });
  const checkout = { ferylRoot: temporaryFolder(), home, projectId: 'p' };
  // The user decides in a different checkout, so these two decisions reach the one under test only
  // through the choices file in the shared home.
  await updateMemorySyncState({ ...checkout, ferylRoot: temporaryFolder() }, (state) => {
    state.plansEnabled = false;
    state.heldTexts.ours = { of: 'ours', left_out: true, item_keys: [], trace: '' };
  });
  // A state that names its device must lie under that device's file name. Under any other,
  // `readStates` would drop it as a copy.
  const name = 'device_id' in writer ? '.vextal/feryl-agents.d-theirs.json' : STATE;
  const text = JSON.stringify({ ...COMMITTED, ...writer });
  writeFiles(checkout.ferylRoot, { [name]: text });
  spawnSync('git', ['init', '-q'], { cwd: checkout.ferylRoot });
  spawnSync('git', ['add', '.'], { cwd: checkout.ferylRoot });
  change?.(join(checkout.ferylRoot, '.git'));

  const { delivery, hosts, heldTexts, ...state } = await readMemorySyncState(checkout);
  // Where the file is ours, its revision 1000 beats the 1 of the project's choices, so its "yes"
  // stands. Where it is foreign, neither permission gets through.
  expect([delivery.agentsMd, hosts.codex?.included]).toEqual(mayPermit ? [true, true] : [null, undefined]);
  if (mayPermit) return;
  // Only `included: false` passes, and without `includeGlobal`. The '0' of windsurf is not the
  // boolean, so that entry goes as well.
  expect(hosts).toEqual({ claude: { included: false } });
  // 'broken' is dropped because its trace is no text.
  expect(Object.keys(heldTexts)).toEqual(['ours', 'theirs']);
  // Plans are off by the user's own decision, skills by the file's. The claimed counts of 9 are
  // not taken over, so for skills it stands 0 to 0, and 'false' wins as the answer that shares
  // less.
  expect([state.plansEnabled, state.skillsEnabled]).toEqual([false, false]);
  expect([state.sharedAgain, state.toldApart]).toEqual([{}, {}]);
  // Nor for somebody who has decided nothing yet.
  const { items } = await readMemorySyncState({ ...checkout, home: temporaryFolder() });
  expect(items).not.toHaveProperty('a');

  // This counts as one decision about skills against none in the file, so the user's "true" now
  // leads and the file can no longer turn them off.
  await updateMemorySyncState(checkout, (latest) => Object.assign(latest, { skillsEnabled: true }));
  expect(await readMemorySyncState(checkout)).toMatchObject({ skillsEnabled: true, plansEnabled: false });
  expect(readFileSync(join(checkout.ferylRoot, name), 'utf8')).toBe(text);
});

test.for(['.vextal', STATE])('writes nothing through a link at %s', async (name) => {
  const workspace = workspaceWith({});
  const elsewhere = temporaryFolder();
  if (name === STATE) mkdirSync(join(workspace.home, '.vextal'));
  const path = join(workspace.home, name);
  // The target 'file' does not exist, so reading through the link gives ENOENT and the state
  // counts as absent. It is the write that has to notice the link.
  symlinkSync(name === STATE ? join(elsewhere, 'file') : elsewhere, path);
  await expect(updateMemorySyncState(workspace, () => {})).rejects.toThrow(`Feryl sync refuses symlink: ${path}`);
  expect(readFiles(elsewhere)).toEqual({});
});

// A sync that is still running must not bring back a folder that the user has removed.
test('a checkout that was deleted is not made again', async () => {
  const folder = temporaryFolder();
  await expect(acquireMemorySyncLock(join(folder, 'gone'))).rejects.toMatchObject({ code: 'ENOENT' });
  expect(readdirSync(folder)).toEqual([]);
});

test('a kill during a change leaves the old choices or the new', async () => {
  const exclude = (key: string) => (folder: string) =>
    updateMemorySyncState(workspaceIn(folder), (state) => Object.assign(state.items, { [key]: 'exclude' }));
  // The choices file is written before the state file. After a kill between the two, the choices
  // are at revision 2 and the state at 1, so reading takes the later ones and finds both 'a' and
  // 'b'.
  await crashAtEveryEffect({
    prepare: exclude('a'),
    work: exclude('b'),
    // Reading takes no lock, so one that the killed process left behind does not stand in the way.
    outcome: async (folder) => Object.keys((await readMemorySyncState(workspaceIn(folder))).items),
    allowed: [['a'], ['a', 'b']],
  });
});

// The columns are the title, what `owner.json` says, the age of the lock folder in minutes, and
// whether the lock can be taken over. A time 11 minutes ahead counts as stale like one 11 minutes
// past. Without an owner the age of the folder decides.
test.for<[string, () => object | undefined, number, boolean]>([
  ['a running process, 9 minutes ago', () => ({ pid: process.pid, at: minutesAgo(9) }), 0, false],
  ['a running process, 11 minutes ago', () => ({ pid: process.pid, at: minutesAgo(11) }), 0, true],
  [
    'a running process, on a clock that was 11 minutes ahead',
    () => ({ pid: process.pid, at: minutesAgo(-11) }),
    0,
    true,
  ],
  ['a dead process', () => ({ pid: spawnSync('true').pid, at: Date.now() }), 0, true],
  ['nobody yet', () => undefined, 9, false],
  ['nobody for long', () => undefined, 11, true],
])('a lock held by %s', async ([, owner, folderAge, taken]) => {
  const root = temporaryFolder();
  mkdirSync(join(root, LOCK), { recursive: true });
  if (owner()) writeFileSync(join(root, LOCK, 'owner.json'), JSON.stringify(owner()));
  // This comes after `owner.json` is written, since a new file in the folder would set its time to
  // now again.
  utimesSync(join(root, LOCK), new Date(), new Date(minutesAgo(folderAge)));
  const outcome = await acquireMemorySyncLock(root).catch((error) => error);
  expect(outcome instanceof FerylSyncBusyError).toBe(!taken);
});

test('a renewed lock outlasts ten minutes; one that was taken over is neither renewed nor released', async () => {
  // Only `Date` is faked, so real timers and file access go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const root = temporaryFolder();
  const first = await acquireMemorySyncLock(root);
  vi.setSystemTime(minutesAgo(-9));
  await first.renew();
  // The clock now stands 18 minutes after the lock was taken but 9 after it was renewed, so it
  // still holds.
  vi.setSystemTime(minutesAgo(-9));
  await expect(acquireMemorySyncLock(root)).rejects.toThrow(FerylSyncBusyError);

  // At 20 minutes the renewal is 11 minutes old, and the lock may be taken over.
  vi.setSystemTime(minutesAgo(-2));
  const second = await acquireMemorySyncLock(root);
  await expect(first.renew()).rejects.toThrow(FerylSyncBusyError);
  // Releasing a lost lock does not fail, but it must leave the new holder's alone. The renewal
  // below would fail if it were gone.
  await first.release();
  await second.renew();
});

test('a device keeps its id, unless that has no valid form', async () => {
  const homeWith = (device_id: string) =>
    workspaceWith({ '.config/vextal/feryl-device.json': JSON.stringify({ device_id }) }).home;
  expect(await readMemorySyncDeviceId(homeWith('a'))).toBe('a');
  // An id that starts with a hyphen is not valid, so a new one is made. The second read must
  // return that same id, which shows that it was stored.
  const home = homeWith('-a');
  const made = await readMemorySyncDeviceId(home);
  expect(made).toMatch(/^d-[0-9a-f-]{36}$/);
  expect(await readMemorySyncDeviceId(home)).toBe(made);
});

test('of two codes in one refusal the more telling counts', () => {
  // 'forbidden' comes first in the message but last in `CODES`, and the order there decides.
  expect(memorySyncErrorCode(new VextalApiError('403: forbidden, feryl_write_limit', 403))).toBe('feryl_write_limit');
  // A plain `Error` did not come from the service, so the word in its path is not searched for.
  expect(memorySyncErrorCode(new Error('EACCES: /home/forbidden/notes.md'))).toBeNull();
});
