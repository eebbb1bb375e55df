import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { userConfigPath } from '@tarrowind/shared/files/user-config.ts';
import { sha256Hex } from '@tarrowind/shared/sha256.ts';
import { crashAtEveryEffect } from '@tarrowind/shared/testing/crash-harness.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { beforeEach, expect, test, vi } from 'vitest';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { agentHost } from '../../engine/api/agent-host.ts';
import type { ApiClient } from '../../engine/api/client.ts';
import { readSyncState, updateSyncState } from '../state/sync-state.ts';
import type { PullOptions } from './pull-plans.ts';
import { editPlan, planPath, planText, pullHere, seedPlan } from './testing/plan-files.ts';

const [shop, tides] = demo.projects;
let standIn: StandIn;
let api: ApiClient;

beforeEach(async () => {
  standIn = await startStandIn();
  await standIn.signIn();
  api = await createAccountApiClient(demo.accountId);
});

/**
 * The default client is looked up at each call, so it is the one that beforeEach made for the
 * running test.
 */
const pull = (options: Partial<PullOptions> = {}, client = api) => pullHere(client, options);
const syncedIds = async () => Object.values((await readSyncState()).documents).map((entry) => entry.document_id);

test('a changed plan replaces its file, and an unchanged one touches neither an edit nor the state', async () => {
  const plan = await seedPlan(standIn);
  await pull();
  // A text that is put in place by a rename would bring the mode of a new file, so a narrowed one
  // has to be carried over.
  chmodSync(planPath(plan), 0o600);
  await standIn.update('documents', plan.id, { body: 'Second step' });
  expect(await pull()).toMatchObject({ pulled: [`plans/${basename(planPath(plan))}`], kept: [] });
  expect(statSync(planPath(plan)).mode & 0o777).toBe(0o600);

  // The service's version has not moved since the last pull, so its text hashes to what the entry
  // holds and the edited file is passed over. With nothing written and nothing vanished, the state
  // is not rewritten either, hence no "create" below.
  editPlan(plan);
  const effects: string[] = [];
  watchEffects(({ kind }) => void effects.push(kind));
  expect(await pull()).toMatchObject({ pulled: [], unchanged: [expect.any(String)] });
  expect(planText(plan)).toContain('Second step\nMy own step');
  expect(effects).not.toContain('create');
});

test.each([
  ['before the pull', undefined],
  ['while the new text is written', 'flush'],
  ['in an editor that keeps the file open', 'rename'],
])('an edit made %s is kept beside the file', async (_, moment) => {
  const plan = await seedPlan(standIn);
  await pull();
  await standIn.update('documents', plan.id, { body: 'Their step' });
  if (!moment) editPlan(plan);
  else {
    watchEffects(({ kind, path }) => {
      // Only the rename reported for the plan's own path counts, since other files may be renamed
      // during a pull.
      if (kind !== moment || (kind === 'rename' && path !== planPath(plan))) return;
      // Stops watching before the edit, or a later effect of the same kind would add the line a
      // second time.
      watchEffects();
      editPlan(plan);
      // Throwing here makes the rename fail as it does where an editor holds the file. The pull
      // must then still bring in the new text and keep the edit.
      if (kind === 'rename') throw Object.assign(new Error('held open'), { code: 'EBUSY' });
    });
  }
  const { kept } = await pull();
  expect(planText(plan)).toMatch(/\nTheir step\n$/);
  expect(kept.map((path) => readFileSync(path, 'utf8'))).toEqual([expect.stringMatching(/First step\nMy own step\n$/)]);
  // PlanWatcher reports names that end in ".md", so a kept copy with that ending would be taken
  // for a plan.
  expect(kept[0]).not.toMatch(/\.md$/);
});

test('a pulled plan is on the disk before its entry, beside which the old text would count as an edit', async () => {
  const folder = dirname(planPath(await seedPlan(standIn)));
  const effects: string[] = [];
  watchEffects(({ kind, path }) => {
    // The prefix also covers the lock and other files named after the state file. The first effect
    // on one of them ends the recording, so the list holds only what came before the entry.
    if (path.startsWith(userConfigPath('state.json'))) watchEffects();
    else if (path.startsWith(folder)) effects.push(kind);
  });
  await pull();
  // The new text is flushed, renamed into place, and then the folder is flushed so that the rename
  // itself lasts.
  expect(effects.slice(-3)).toEqual(['flush', 'rename', 'flush']);
});

test('a kill at any moment of such a pull loses no edit and leaves no half file', async () => {
  const plan = await seedPlan(standIn);
  await pull();
  const synced = { text: planText(plan), state: readFileSync(userConfigPath('state.json'), 'utf8') };
  const edited = `${synced.text}My own step\n`;
  // Title, status and binding stay the same, so only the body differs from the synced text: "First
  // step" becomes "Their step".
  const theirs = synced.text.replace('First', 'Their');
  await standIn.update('documents', plan.id, { body: 'Their step' });
  // Answered from memory, since the harness pulls dozens of times, each in a home without a sign-in.
  const listing = await api.listPlans({ project_id: null });
  const service = {
    listPlans: async () => listing,
    getPlan: async () => ({ body: 'Their step' }),
  } as object as ApiClient;
  // A racing clock, or each killed pull would wait two seconds for a lock that it can no longer take.
  let now = Date.now();
  // Each reading is 500 ms after the last, so a two-second wait is over after about four of them.
  vi.spyOn(Date, 'now').mockImplementation(() => (now += 500));

  await crashAtEveryEffect({
    // Every run starts with an edited file beside the entry of the unedited text, so the pull has
    // an edit to put aside before it may write.
    prepare: (home) =>
      writeFiles(home, {
        [`.claude/plans/${basename(planPath(plan))}`]: edited,
        '.config/vextal/state.json': synced.state,
      }),
    work: () => pull({}, service),
    // The next start just pulls again, so killing that too would only repeat these deaths, twenty times each.
    outcome: async () => {
      // Checked before the next pull can repair anything: the file holds one whole text or the
      // other.
      expect([edited, theirs]).toContain(planText(plan));
      const lock = userConfigPath('state.json.lock');
      // Dates the lock of the killed pull back to 1970, so that the next pull sees it as
      // abandoned.
      if (existsSync(lock)) utimesSync(lock, 0, 0);
      await pull({}, service);
      // The pattern names the files to leave out, so "copies" holds just the texts put aside.
      // There must be exactly one, even if the killed pull had already made it.
      return {
        plan: planText(plan),
        copies: Object.values(readFiles(agentHost('claude-code').plansDir(), /\.(tmp|md)$/)),
        hashes: Object.values((await readSyncState()).documents).map((entry) => entry.content_hash),
      };
    },
    allowed: [{ plan: theirs, copies: [edited], hashes: [sha256Hex(theirs)] }],
  });
});

test("a full pull forgets its own project's deleted plans and nobody else's", async () => {
  const [deleted, unfetched, fileless, personal] = [
    await seedPlan(standIn, { project_id: shop.id }),
    await seedPlan(standIn, { project_id: shop.id }),
    await seedPlan(standIn, { project_id: tides.id }),
    await seedPlan(standIn),
  ];
  for (const projectId of [shop.id, tides.id, null]) await pull({ projectId });
  const before = await syncedIds();
  await standIn.remove('documents', deleted.id);
  await standIn.remove('documents', personal.id);
  await standIn.fault({ path: `/plans/${unfetched.id}`, status: 403 });
  rmSync(planPath(fileless));

  // Any "since", even the earliest, makes the pull partial, and a plan missing from a partial
  // listing proves nothing.
  await pull({ projectId: shop.id, since: new Date(0).toISOString() });
  expect(await syncedIds()).toEqual(before);
  // This drops the deleted plan, whose file is bound to this project and whose id now yields 404,
  // and the fileless one, whatever its project. The unfetched plan is still listed, so it stays.
  await pull({ projectId: shop.id });
  // With several accounts, a missing plan without a project may be someone else's, so the personal
  // one survives until the next pull.
  await pull({ severalAccounts: true });
  expect(await syncedIds()).toEqual(before.filter((id) => id !== deleted.id && id !== fileless.id));
  await pull();
  expect(await syncedIds()).not.toContain(personal.id);
  expect(planText(deleted)).toContain('First step');
});

test('a plan that another program is about to push is left alone', async () => {
  const plan = await seedPlan(standIn);
  // Only the presence of the path in the queue counts, so an empty record is enough.
  await updateSyncState((state) => Object.assign(state, { plan_push_queue: { [planPath(plan)]: {} } }));
  expect((await pull()).unchanged).toHaveLength(1);
  expect(existsSync(planPath(plan))).toBe(false);
});

test('a listing with paths for ids and with broken records yields its sound plans only', async () => {
  const plan = await seedPlan(standIn);
  const listed = { document_id: plan.id, title: plan.title, status: 'draft', project_id: null, version_number: 1 };
  // In order: no record, an id whose first eight characters contain a slash, a title that is no
  // string, no id, and the one sound plan.
  const plans = [null, { ...listed, document_id: '../../x' }, { ...listed, title: 7 }, { title: 'No id' }, listed];
  await standIn.fault({ path: '/plans', status: 200, body: { plans } });
  // Every detail request succeeds, so a bad record that got past the checks would show up as a
  // file.
  await standIn.fault({ path: '/plans/*', status: 200, body: { body: 'Text' } });
  await pull();
  expect(Object.keys(readFiles(process.env.HOME!, /^\.config/))).toEqual([`.claude/plans/${basename(planPath(plan))}`]);
});

// A dropped connection has no status and 429 is a passing one, so both ask for another try. A 404
// is a final answer about that plan and leaves the pull complete.
test.each([
  [{ drop: true }, false],
  [{ status: 429 }, false],
  [{ status: 404 }, true],
])('after %j for one plan the pull is complete: %s', async (fault, complete) => {
  const [lost, fetched] = [await seedPlan(standIn), await seedPlan(standIn)];
  await standIn.fault({ path: `/plans/${lost.id}`, ...fault });
  expect((await pull()).complete).toBe(complete);
  expect(await syncedIds()).toEqual([fetched.id]);
});

test('the files written before a failure are on record, so as not to count as edits, and what they held is told', async () => {
  const [first, blocked] = [await seedPlan(standIn), await seedPlan(standIn)];
  // A folder in the place of the file makes this plan fail. The first must come earlier in the
  // listing, as plans are written in that order.
  mkdirSync(planPath(blocked), { recursive: true });
  // This text has no entry to compare it with, so it is kept as if it were an edit.
  writeFileSync(planPath(first), 'My own step');
  const onKept = vi.fn();
  await expect(pull({ onKept })).rejects.toThrow('EISDIR');
  expect(onKept.mock.calls).toMatchObject([[{ documentId: first.id, title: first.title }]]);
  expect(await syncedIds()).toEqual([first.id]);
});

test('an account of the memory-sync edition pulls nothing', async () => {
  // The gate turns this account away before anything is listed, which gives an empty, incomplete
  // result instead of an error.
  const account = await standIn.seed('accounts', {
    name: 'F',
    feryl: { enrolled: true, active: true, project_id: null },
  });
  await seedPlan(standIn, { account_id: account.id });
  expect(await pull({}, await createAccountApiClient(account.id))).toMatchObject({ pulled: [], complete: false });
});
