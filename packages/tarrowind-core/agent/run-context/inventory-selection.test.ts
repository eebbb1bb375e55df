/*
 * Checks how documents are picked from a project's inventory, for a task and for a lookup, and at
 * which stage a bad inventory or document is refused. The inventory is fetched from a demo service
 * and can be altered on its way to `selectFromInventory`; single documents are falsified at the
 * service instead. The last test concerns the record of changed sources alone and needs no
 * service.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { type Lookup, selectFromInventory } from './inventory-selection.ts';
import type { StageMarker } from './read-back.ts';
import { normalizeSourceCurrency, UNAVAILABLE_SOURCE_CURRENCY } from './source-currency.ts';
import { demoScope } from './testing/demo-scope.ts';

/**
 * Consistent in itself: one source checked, none changed. The tests below bend one field at a
 * time.
 */
const CURRENT = { status: 'current', changed: 0, checked: 1, unchecked: 0, unverified: 0, summary: 'All well' };

async function setUp() {
  const made = await demoScope();
  const { api, projectId } = made.scope;
  const fetchInventory = (lookup?: Lookup) =>
    api.request<{ documents: object[] }>(
      'GET',
      `/agent/native/context-inventory?project_id=${projectId}${lookup ? '&recall=search' : ''}`,
    );
  // Shared by all calls of one setup and overwritten by each, so it must be read right after the
  // call that failed.
  const diagnostic: StageMarker = { stage: 'identity' };
  const select = async (lookup?: Lookup, changes: object = {}) => {
    // The changes are laid over a real reply, so a test breaks nothing but what it names.
    const inventory = async () => ({ ...(await fetchInventory(lookup)), ...changes });
    const request = { ...made.scope, diagnostic, task: 'Fix the LOGIN flow, ok?', lookup, inventory };
    return (await selectFromInventory(request)).documents;
  };
  const titles = async (lookup?: Lookup) => (await select(lookup)).map(({ title }) => title);
  // Gives `none` when the selection succeeds, so that passing and failing cases fit into one
  // table.
  const failingStage = (changes?: object) =>
    select(undefined, changes).then(
      () => 'none',
      () => diagnostic.stage,
    );
  return { ...made, fetchInventory, select, titles, failingStage };
}

test('a task gets the mandatory documents by id, then the best matches of title and path', async () => {
  const { add, titles } = await setUp();
  // Both words occur, but only in the path. It still ranks below `Login`, which has a single word
  // in its title.
  await add('Notes', { path: 'login/flow.md' });
  await add('Login flow', { path: 'auth/login.md' });
  // Added before the pin but with a higher id: the expected order shows that mandatory documents
  // go by id, not by age.
  await add('Rule', { id: 'f0000000-0000-4000-8000-000000000000', required: true });
  await add('Pin', { id: '10000000-0000-4000-8000-000000000000', pinned: true });
  await add('Login');
  // Stays out although the task says `ok` and the body holds both other words: neither that short
  // word nor a body counts as a match.
  await add('Ok', { body: 'login flow' });
  // Matches by title, yet a task is not given background notes; only a lookup finds them.
  await add('Login, in the background', { status: 'background' });
  expect(await titles()).toEqual(['Pin', 'Rule', 'Login flow', 'Login', 'Notes']);
});

test('matches take only the room that the mandatory documents leave', async () => {
  const { standIn, scope, select } = await setUp();
  const document = { project_id: scope.projectId, kind: 'memory', title: 'Login', body: 'x' } as const;
  // Fourteen equal matches, of which at most twelve are taken, for a task and a lookup alike.
  await standIn.seedMany('documents', Array(14).fill(document));
  expect(await select()).toHaveLength(12);
  expect(await select({ query: 'login' })).toHaveLength(12);
  // 250 mandatory documents leave room for 6 of the matches, since 256 is the limit for both
  // together.
  await standIn.seedMany('documents', Array(250).fill({ ...document, required: true }));
  expect(await select()).toHaveLength(256);
});

test('a lookup finds background notes too, the latest first, and tells how their sources stand', async () => {
  const { add, select, titles } = await setUp();
  const metadata = { research_sources: { sources: [{ source: 'web', id: 'a', revision: '1' }] } };
  const rule = await add('Rule', { required: true });
  // Names a source but has no record of how it stands, which is reported as unavailable and not as
  // current.
  await add('Größe, old', { updated_at: '2020-01-01T00:00:00.000Z', metadata });
  await add('Größe, new', { status: 'background', metadata, source_currency: CURRENT });
  // The lower-case query finds the capitalised title, `ö` and `ß` included. The required rule is
  // absent, because a lookup does not add mandatory documents.
  expect(await select({ query: 'größe' })).toMatchObject([
    { title: 'Größe, new', referenceOnly: true, sourceCurrency: CURRENT },
    { title: 'Größe, old', referenceOnly: false, sourceCurrency: UNAVAILABLE_SOURCE_CURRENCY },
  ]);
  expect(await titles({ documentId: rule.id })).toEqual(['Rule']);
  // An unknown id is an empty result and not a failure.
  expect(await titles({ documentId: randomUUID() })).toEqual([]);
});

test('an inventory that cannot be trusted fails at the stage that says why', async () => {
  const { add, fetchInventory, failingStage } = await setUp();
  await add('Login');
  const [entry] = (await fetchInventory()).documents;
  // The order of the checks decides some stages: the 257 required ids are not listed either, but
  // the limit is checked first. The padding alone fills the 4 MiB, so the rest of the reply
  // exceeds it. Capital hex digits do not pass as a hash.
  for (const [changes, stage] of [
    [{ recall_mode: 'search' }, 'shape'],
    [{ padding: 'x'.repeat(4 * 1024 * 1024) }, 'shape'],
    [{ project_id: randomUUID() }, 'boundary'],
    [{ complete: false }, 'resolveReceipt'],
    [{ inventory_revision: 'A'.repeat(64) }, 'resolveReceipt'],
    [{ pinned_ids: [randomUUID()] }, 'resolveReceipt'],
    [{ required_ids: Array.from({ length: 257 }, () => randomUUID()) }, 'contextLimit'],
    [{ documents: [entry, entry] }, 'shape'],
    [{ documents: [{ ...entry, updated_at: 'soon' }] }, 'shape'],
  ] as const) {
    expect(await failingStage(changes), Object.keys(changes)[0]).toBe(stage);
  }
});

test('a document must still be the listed one, and open to the task', async () => {
  const { standIn, add, falsify, failingStage } = await setUp();
  const { id } = await add('Login', { kind: 'skill', pinned: true });
  await add('Flow');
  // The draft passes only while the skill's own metadata pins it: with empty metadata, or with a
  // draft status inside the metadata, it fails. The last body has 4,000,001 characters but
  // 8,000,002 bytes, as `é` takes two, and so exceeds the 8,000,000 allowed.
  for (const [changes, stage] of [
    [{ version_id: randomUUID() }, 'version'],
    [{ locked_to_owners: undefined }, 'version'],
    [{ project_id: null }, 'version'],
    [{ scope: 'public' }, 'version'],
    [{ status: 'draft' }, 'none'],
    [{ status: 'draft', metadata: {} }, 'version'],
    [{ metadata: { pinned: true, status: 'draft' } }, 'version'],
    [{ content: 'é'.repeat(4_000_001) }, 'contextLimit'],
  ] as const) {
    await falsify(id, changes);
    expect(await failingStage(), JSON.stringify(changes).slice(0, 100)).toBe(stage);
    // Without this, one case's false answer would still be in force during the next.
    await standIn.clearFaults();
  }
  // A read that fails outright has a stage of its own, apart from a document that arrives but
  // differs.
  await standIn.fault({ path: `/documents/${id}`, status: 500 });
  expect(await failingStage()).toBe('document');
});

test('a record of changed sources is tidied, and one that contradicts itself is none', () => {
  const changed = { ...CURRENT, status: 'changed', changed: 1 };
  // Each field is untidy in its own way: the unknown reason, the unreadable date and the extra key
  // are dropped, the reasons are put in order, and the line break in the summary becomes one
  // space.
  const untidy = { reasons: ['retracted', 'other', 'edited'], changed_at: 'soon', summary: 'a \n b', more: 1 };
  expect(normalizeSourceCurrency({ ...changed, ...untidy })).toEqual({
    ...changed,
    reasons: ['edited', 'retracted'],
    summary: 'a b',
  });
  // In turn: changed with none changed, current with one changed, 101 checked, and an array.
  // `filter` keeps whatever is accepted, so the empty result means that all four were turned down.
  const invalid = [{ ...changed, changed: 0 }, { ...CURRENT, changed: 1 }, { ...CURRENT, checked: 101 }, []];
  expect(invalid.filter(normalizeSourceCurrency)).toEqual([]);
});
