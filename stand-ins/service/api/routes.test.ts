import { expect, test } from 'vitest';
import { demo } from '../data/demo-ids.ts';
import { apiCaller } from '../testing/api-caller.ts';
import { startStandIn } from '../testing/start-stand-in.ts';

const [shop, tides] = demo.projects;

async function setUp() {
  const standIn = await startStandIn();
  return { standIn, ...(await apiCaller(standIn)) };
}

test('membership and set-up are checked at every call', async () => {
  const { standIn, api } = await setUp();
  const team = await standIn.seed('accounts', { name: 'Team' });
  // Names the account to act for. Without this header a call goes to the user's default account.
  const asTeam = { 'vextal-account-id': team.id };
  expect((await api('GET /me')).body.accounts).toMatchObject([{ kind: 'personal' }, { id: team.id, role: 'owner' }]);
  expect((await api('GET /projects', undefined, asTeam)).body.projects).toEqual([]);

  // The same token is used before and after, so the 403 shows that membership is read at each call
  // and not kept from an earlier one.
  await standIn.update('accounts', team.id, { members: {} });
  expect(await api('GET /projects', undefined, asTeam)).toMatchObject({ status: 403, body: { code: 'not_member' } });
  await standIn.update('users', demo.userId, { setup_finished: false });
  expect(await api('GET /me')).toMatchObject({ status: 403, body: { code: 'no_profile' } });
});

// Creating a plan writes "work", which private mode refuses with 423 and read-only mode lets
// through. The stream is no declared write, but it is a 404 in private mode because it would have
// to be stored. The two `until` values cover a mode without an end and one with a date.
test.each([
  { level: 'private', until: 'infinity', code: 'private_mode', plan: 423, stream: 404 },
  { level: 'read_only', until: '2999-01-01T00:00:00.000Z', code: 'read_only_mode', plan: 201, stream: 200 },
])('the mode "$level" refuses its writes and shows in every reply', async ({ level, until, code, plan, stream }) => {
  const { api } = await setUp();
  const headers = { 'vextal-private-until': until, 'vextal-private-level': level };
  expect(await api('PUT /account/private-mode', { until, level })).toMatchObject({
    headers,
    body: { active: true, until, level },
  });
  // The mode's headers are added after a refusal has become a reply, so a 423 carries them too.
  expect(await api('POST /memory/remember', { text: 'x' })).toMatchObject({ status: 423, headers, body: { code } });
  expect((await api('POST /plans', { title: 'a', body: 'b' })).status).toBe(plan);
  expect((await api('POST /resolve/v2', { resolve_id: 'r', turn_id: 't', task: 'x' })).status).toBe(stream);
  // Resolving at once only reads for the caller, so it works in both modes.
  expect(await api('POST /resolve', { task: 'x' })).toMatchObject({ status: 200, headers });

  // A null and a date in the past must both switch the mode off, in the body as in the headers.
  for (const over of [null, '2001-01-01T00:00:00.000Z']) {
    const off = await api('PUT /account/private-mode', { until: over });
    expect(off.body).toEqual({ active: false, until: null, level: null, allowed: true });
    expect(off.headers).not.toHaveProperty('vextal-private-until');
  }
});

test('a session may ask for private mode unless its account forbids it', async () => {
  const { standIn, api } = await setUp();
  // The header asks for private mode for this call alone; the account's own mode stays off.
  const remember = () => api('POST /memory/remember', { text: 'x' }, { 'vextal-private': '1' });
  expect((await remember()).status).toBe(423);
  await standIn.update('accounts', demo.accountId, { private_allowed: false });
  // "denied" tells the session that its wish was not granted, although the write went through.
  expect(await remember()).toMatchObject({ status: 200, headers: { 'vextal-private-until': 'denied' } });
});

test('a folder finds its project by remote, else by the deepest path, in any of the accounts', async () => {
  const { standIn, api } = await setUp();
  const team = await standIn.seed('accounts', { name: 'Team', enforce_done_deployed: true });
  await api('POST /projects', { name: 'Outer', local_paths: ['/code'] });
  await standIn.seed('projects', { account_id: team.id, name: 'Inner', local_paths: ['/code/app'] });
  // The first case lies in Inner's folder, yet a remote goes before a path: "x/y" fits no project,
  // and the SSH form is reduced to "git.example/harbor/shop". In the second, both "/code/" and
  // "/code/app/" hold the folder and the longer one wins. "/code/apple/" does not start with
  // "/code/app/", as paths are compared with a closing slash, so Outer gets it. The last folder is
  // in no project.
  const cases = [
    [
      { cwd: '/code/app', git_remotes: ['x/y', 'git@git.example:harbor/shop.git'] },
      { project_id: shop.id, reason: 'git-remote' },
    ],
    [
      { cwd: '/code/app/src' },
      { name: 'Inner', reason: 'local-path', account_id: team.id, enforce_done_deployed: true },
    ],
    [{ cwd: '/code/apple' }, { name: 'Outer' }],
    [
      { cwd: '/elsewhere', git_remote: null },
      { project_id: null, reason: 'none' },
    ],
  ] as const;
  for (const [place, match] of cases) expect((await api('POST /projects/resolve', place)).body).toMatchObject(match);
});

test('plans have versions, are listed by project and time, and belong to one account', async () => {
  const { standIn, api } = await setUp();
  await standIn.seed('documents', { kind: 'plan', title: 'Old', body: 'o', updated_at: '2001-01-01T00:00:00.000Z' });
  // Nulls for the folder and the remote are accepted and match no project, which makes the plan
  // personal.
  const { body: plan } = await api('POST /plans', { title: 'Mine', body: 'one', cwd: null, git_remote: null });
  const path = `/plans/${plan.document_id}`;
  // Only the body is sent; the next check shows that the title was kept.
  expect((await api(`PATCH ${path}`, { body: 'two', commit_message: 'edit' })).body.version_number).toBe(2);
  expect((await api(`GET ${path}`)).body).toMatchObject({ title: 'Mine', body: 'two', scope: 'personal' });
  // Both states are stored, the first text as a version of its own, so the edit does not lose it.
  expect(await standIn.read('versions', { document_id: plan.document_id })).toMatchObject([
    { body: 'one' },
    { body: 'two', commit_message: 'edit' },
  ]);

  const listed = async (query: string) => (await api(`GET /plans?${query}`)).body.plans;
  expect(await listed('project_id=null')).toMatchObject([{ title: 'Old' }, { title: 'Mine' }]);
  // The cursor lies between Old, from 2001, and the plan just made.
  expect(await listed('project_id=null&updated_after=2002-01-01T00:00:00.000Z')).toMatchObject([{ title: 'Mine' }]);
  expect(await listed(`project_id=${tides.id}`)).toMatchObject([{ title: 'Calendar export', scope: 'project' }]);

  const team = await standIn.seed('accounts', { name: 'Team' });
  // The user belongs to both accounts, so the 404 comes from the plan's account and not from
  // membership.
  expect((await api(`PATCH ${path}`, { body: 'three' }, { 'vextal-account-id': team.id })).status).toBe(404);
  expect((await api('POST /plans', { title: 'No body' })).status).toBe(400);
});

test('a contract gets a version only when it changed, whatever the baseline', async () => {
  const { api } = await setUp();
  // These nulls claim that no contract exists yet. They are sent unchanged with the later calls,
  // when that is no longer true, and must not cause a refusal.
  const baseline = { expected_document_id: null, expected_version_number: null, expected_content_hash: null };
  const sync = async (content: string) =>
    (await api('POST /workspace-contract/sync', { project_id: shop.id, title: 'Rules', content, ...baseline })).body;
  const { document_id } = await sync('a');
  // Equal content keeps both the document and version 1; only the changed text below moves it to
  // 2.
  expect(await sync('a')).toEqual({ document_id, version_number: 1, changed: false });
  expect(await sync('b')).toEqual({ document_id, version_number: 2, changed: true });
});

test('memories are kept once, and a rejected one stays out', async () => {
  const { standIn, api } = await setUp();
  const place = { project_id: shop.id, use_project: true };
  const remember = async (text: string) => (await api('POST /memory/remember', { text, ...place })).body;
  const first = await remember('Use tabs');
  // Differs from the first text only in case and spacing, so it must count as the same memory, and
  // the first wording stays.
  expect(await remember(' use  TABS ')).toMatchObject({ ok: true, outcome: 'corroborated' });
  expect(await standIn.memories()).toMatchObject([{ body: 'Use tabs', project_id: shop.id }]);

  // The index holds two entries. "Use tabs" is known and only corroborated, while Builds, whose
  // text is in the satellite, is new: hence 2 parsed, 1 persisted and 1 corroborated.
  const native = {
    memory_index_md: '# Memory\n- Use tabs\n- [Builds](builds.md)',
    satellites: [{ name: 'builds.md', content: 'Slow' }],
  };
  expect((await api('POST /memory/ingest-native', { ...native, ...place })).body).toMatchObject({
    entries_parsed: 2,
    proposals_persisted: 1,
    proposals_corroborated: 1,
  });
  // The rejected document stays in the store, and it is what keeps the same text from being
  // remembered again.
  await standIn.update('documents', first.document_id, { status: 'rejected' });
  expect(await remember('Use tabs')).toMatchObject({ ok: false, outcome: 'suppressed_tombstone' });
});

test('the done-gate, the edition and the report follow the data', async () => {
  const { standIn, api } = await setUp();
  await api('PUT /account/enforce-done-deployed', { enabled: true });
  expect((await api('GET /account/enforce-done-deployed')).body).toEqual({ enabled: true });

  expect((await api('GET /feryl')).status).toBe(404);
  const feryl = { enrolled: true, active: true, project_id: shop.id };
  // The 404 above turns into an answer through the account's row alone.
  await standIn.update('accounts', demo.accountId, { feryl });
  expect((await api('GET /feryl')).body).toMatchObject({ feryl });

  // An audit from 2001 lies outside the seven days, so its 5 tokens must not be counted.
  await standIn.seed('audits', { tokens_saved: 5, created_at: '2001-01-01T00:00:00.000Z' });
  expect((await api('GET /report?days=7')).body.tokens_saved_estimate).toBe(0);
  // Outside private mode a resolve records an audit with the tokens it saved, which the next
  // report picks up.
  await api('POST /resolve', { task: 'refunds', project_id: shop.id });
  expect((await api('GET /report?days=7')).body.tokens_saved_estimate).toBeGreaterThan(0);
});
