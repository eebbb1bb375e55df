import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { demo } from '@tarrowind/stand-ins/service/data/demo-ids.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { describe, expect, test } from 'vitest';
import { createAccountApiClient } from '../../engine/account/account-clients.ts';
import { agentHost } from '../../engine/api/agent-host.ts';
import { updateSyncState } from '../state/sync-state.ts';
import { pushPlanFile } from './push-plan-file.ts';
import { type PlanAccount, planSettleMs, pushLocalPlans } from './push-plans.ts';
import { planPushContext } from './session-feature.ts';
import { editPlan, planPath, planText, pullHere, seedPlan, sentEdits } from './testing/plan-files.ts';

const [shop] = demo.projects;

/** The demo account and a team's, each with one project, in that order. */
async function twoAccounts() {
  const standIn = await startStandIn();
  await standIn.signIn();
  const team = await standIn.seed('accounts', { name: 'Team' });
  const project = await standIn.seed('projects', { name: 'Secret', account_id: team.id });
  const account = async (id: string, projectId: string): Promise<PlanAccount> => ({
    id,
    api: await createAccountApiClient(id),
    projectIds: [projectId],
    takesPart: true,
  });
  const [mine, theirs] = [await account(demo.accountId, shop.id), await account(team.id, project.id)];
  const host = agentHost('claude-code');
  const missing = new Map();
  return {
    standIn,
    mine,
    theirs,
    push: (accounts = [mine, theirs], settleMs = 0) =>
      pushLocalPlans(accounts, { host, settleMs, missing, onKept: () => {} }),
    async pulledPlan(owner: PlanAccount, projectId: string | null) {
      const plan = await seedPlan(standIn, { account_id: owner.id, project_id: projectId });
      await pullHere(owner.api, { projectId, severalAccounts: true });
      return plan;
    },
  };
}

const bodyAt = async (standIn: StandIn, id: string) => (await standIn.read('documents', { id }))[0]?.body;

test("an edit goes out once, when it has settled; the agent's own files never do", async () => {
  const { standIn, mine, push, pulledPlan } = await twoAccounts();
  const plan = await pulledPlan(mine, shop.id);
  const name = basename(planPath(plan));
  writeFiles(agentHost('claude-code').plansDir(), { 'own.md': '# Own\n\nText', [`${name}.unsent-1`]: planText(plan) });
  editPlan(plan, 'My own step\n\n');

  expect(await push(undefined, 90_000)).toMatchObject({ pushed: [], deferred: [name] });
  // As after a clock that was ahead.
  const tomorrow = new Date(Date.now() + 24 * 60 * 60_000);
  utimesSync(planPath(plan), tomorrow, tomorrow);
  expect(await push(undefined, 90_000)).toMatchObject({ pushed: [`${name} (v2)`], failed: [] });
  expect(await push()).toMatchObject({ pushed: [], failed: [], skipped: expect.arrayContaining([name, 'own.md']) });
  expect(await bodyAt(standIn, plan.id)).toBe('First step\nMy own step');
  expect(await standIn.requests({ method: 'POST', path: '/plans' })).toEqual([]);
});

test.each(['its project', 'no project', 'a project that is linked no more'])(
  'the text of a plan with %s reaches its own account only',
  async (kind) => {
    const { standIn, mine, theirs, push, pulledPlan } = await twoAccounts();
    const plan = await pulledPlan(theirs, kind === 'no project' ? null : theirs.projectIds[0]!);
    if (kind === 'a project that is linked no more') theirs.projectIds = [];
    editPlan(plan);

    expect((await push([mine, { ...theirs, takesPart: false }])).pushed).toEqual([]);
    expect((await push([mine])).pushed).toEqual([]);
    expect(await push()).toMatchObject({ pushed: [expect.any(String)], failed: [] });
    expect(await sentEdits(standIn)).toEqual([{ account: theirs.id, plan: plan.id }]);
  },
);

test('a deleted plan fails once for each text, in whatever encoding; an outage until it is over', async () => {
  const { standIn, mine, push, pulledPlan } = await twoAccounts();
  const [deleted, other] = [await pulledPlan(mine, shop.id), await pulledPlan(mine, shop.id)];
  const failures = async () => (await push()).failed.map(({ text }) => /→ (\d+)/.exec(text)?.[1]).sort();
  await standIn.remove('documents', deleted.id);
  await standIn.fault({ method: 'PATCH', status: 500, times: 2 });
  editPlan(deleted);
  editPlan(other);

  expect(await failures()).toEqual(['404', '500']);
  expect(await failures()).toEqual(['500']);
  editPlan(deleted);
  expect(await failures()).toEqual(['404']);
  writeFileSync(planPath(deleted), planText(deleted), 'utf16le');
  expect([await failures(), await failures()]).toEqual([['404'], []]);
  expect(await bodyAt(standIn, other.id)).toContain('My own step');
});

test('an edit made while the marker is rewritten survives and is pushed next', async () => {
  const { standIn, mine, push, pulledPlan } = await twoAccounts();
  const plan = await pulledPlan(mine, shop.id);
  editPlan(plan, 'Untidy\n');
  watchEffects(({ kind }) => {
    if (kind !== 'flush') return;
    watchEffects();
    editPlan(plan, 'Meanwhile');
  });
  await push();
  await push();
  expect(await bodyAt(standIn, plan.id)).toBe('First step\nUntidy\n\nMeanwhile');
});

describe('pulls and pushes in turn', () => {
  async function withPulledPlan() {
    const { standIn, mine, push, pulledPlan } = await twoAccounts();
    const plan = await pulledPlan(mine, shop.id);
    const pull = () => pullHere(mine.api, { projectId: shop.id, severalAccounts: true });
    const rewrite = (from: string | RegExp, to: string) =>
      writeFileSync(planPath(plan), planText(plan).replace(from, to));
    return { standIn, plan, push, pull, rewrite };
  }

  test('the old file of a retitled plan follows too, so that its edit undoes nothing', async () => {
    const { standIn, plan, push, pull } = await withPulledPlan();
    const retitled = await standIn.update('documents', plan.id, { title: 'Renamed', body: 'Their step' });
    await pull();
    editPlan(plan);
    await push();
    await pull();
    expect(await standIn.read('documents', { id: plan.id })).toMatchObject([
      { title: 'Renamed', body: 'Their step\nMy own step' },
    ]);
    expect(planText(retitled)).toBe(planText(plan));

    editPlan(plan, 'In the old file');
    editPlan(retitled, 'In the new file');
    expect(await push()).toMatchObject({ pushed: { length: 1 }, deferred: { length: 1 } });
    const [kept] = (await pull()).kept;
    const left = [await bodyAt(standIn, plan.id), readFileSync(kept!, 'utf8')];
    expect(
      left
        .join()
        .match(/In the \w+/g)
        ?.sort(),
    ).toEqual(['In the new', 'In the old']);
  });

  test.each([
    ['with the same text', (standIn: StandIn, id: string) => standIn.update('documents', id, { version_number: 2 })],
    [
      'with another status only',
      (standIn: StandIn, id: string) => standIn.update('documents', id, { status: 'approved', version_number: 2 }),
    ],
    [
      'that the reply does not name',
      (standIn: StandIn, id: string) =>
        standIn.fault({ method: 'GET', path: `/plans/${id}`, status: 200, body: { body: 'Their step' } }),
    ],
  ])('a new version %s holds no edit back', async (_, change) => {
    const { standIn, plan, push } = await withPulledPlan();
    await change(standIn, plan.id);
    editPlan(plan);
    expect(await push()).toMatchObject({ pulled: [], pushed: { length: 1 } });
    expect(await bodyAt(standIn, plan.id)).toBe('First step\nMy own step');
  });

  test("a newer text takes the place of its own plan alone, though the reply doesn't name that", async () => {
    const { standIn, plan, push } = await withPulledPlan();
    const { id, title, status, project_id } = plan;
    const own = { 'own.md': '# Own\n\nText' };
    writeFiles(agentHost('claude-code').plansDir(), own);
    const body = { title, status, project_id, version_number: 2, body: 'Their step' };
    await standIn.fault({ method: 'GET', path: `/plans/${id}`, status: 200, body });
    editPlan(plan);
    expect(await push()).toMatchObject({ pulled: { length: 1 }, pushed: [], failed: [] });
    expect(readFiles(agentHost('claude-code').plansDir())).toMatchObject(own);
    expect(planText(plan)).toMatch(new RegExp(`doc=${id} [^]*Their step\n$`));
  });

  test('a key that the user writes into a plan stays here, in the plan as long as its line does', async () => {
    const { standIn, plan, push, pull, rewrite } = await withPulledPlan();
    const key = `ghp_${'a1B2'.repeat(9)}`;
    rewrite('# A plan', `# Plan for ${key}`);
    editPlan(plan, `Deploy with ${key}`);
    const own = planText(plan);
    await push();
    // As after the loss of the record.
    for (const documents of [undefined, {}]) {
      await updateSyncState((state) => Object.assign(state, documents && { documents }));
      expect((await pull()).kept).toEqual([]);
      expect((await push()).pushed).toEqual([]);
      expect(planText(plan)).toBe(own);
    }
    expect(await standIn.read('documents', { id: plan.id })).toMatchObject([
      {
        title: 'Plan for [REDACTED-github-pat-classic]',
        body: 'First step\nDeploy with [REDACTED-github-pat-classic]',
        version_number: 2,
      },
    ]);

    const theirs = 'Their step\nDeploy with [REDACTED-github-pat-classic]';
    await standIn.update('documents', plan.id, { body: theirs, version_number: 3 });
    expect((await pull()).kept).toEqual([]);
    const merged = planText(plan);
    expect(merged).toBe(own.replace('First step', 'Their step'));
    expect((await push()).pushed).toEqual([]);

    await standIn.update('documents', plan.id, { body: 'Their step', version_number: 4 });
    const { kept } = await pull();
    expect(kept.map((path) => readFileSync(path, 'utf8'))).toEqual([merged]);
    expect(planText(plan)).toMatch(/Their step\n$/);
    expect(JSON.stringify(await standIn.requests())).not.toContain(key);
  });

  test('keys that look alike once they are redacted, some over several lines, come back in their order', async () => {
    const { standIn, plan, push, pull, rewrite } = await withPulledPlan();
    const keys = ['A', 'B'].map((letter) => `ghp_${letter.repeat(36)}`);
    const colleagues = '[REDACTED-github-pat-classic]';
    const block = (name: string) => `-----BEGIN PRIVATE KEY-----\n${name}\n\n${name}\n-----END PRIVATE KEY-----`;
    rewrite(
      'First step',
      [colleagues, ...keys, 'First step', `Old: ${block('old')}`, block('one'), block('two')].join('\n'),
    );
    const own = planText(plan);
    await push();
    const sent = await bodyAt(standIn, plan.id);
    expect(sent).not.toMatch(/AAA|old|one|two/);
    await standIn.update('documents', plan.id, { body: sent!.replace('First step', 'Their step'), version_number: 3 });
    expect((await pull()).kept).toEqual([]);
    expect(planText(plan)).toBe(own.replace('First step', 'Their step'));
  });

  test('a heading with which the user opened the body stays', async () => {
    const { standIn, plan, push, pull, rewrite } = await withPulledPlan();
    rewrite('First step', '# Goals\nFirst step');
    await push();
    await standIn.update('documents', plan.id, { body: '# Goals\nTheir step' });
    await pull();
    editPlan(plan);
    await push();
    expect(await bodyAt(standIn, plan.id)).toBe('# Goals\nTheir step\nMy own step');
  });

  test("the echo of a push brings the markers back, but does not displace the agent's next edit", async () => {
    const { standIn, plan, push, pull, rewrite } = await withPulledPlan();
    rewrite(/<!--.*-->\n/g, '');
    await push();
    editPlan(plan);
    expect(await pull()).toMatchObject({ pulled: [], kept: [] });
    await push();
    await pull();
    expect(await bodyAt(standIn, plan.id)).toBe('First step\nMy own step');
    expect(planText(plan)).toContain(`project=${shop.id}`);
  });

  test('an edit that arrived, though its reply was lost, is not set aside', async () => {
    const { standIn, plan, push, pull, rewrite } = await withPulledPlan();
    rewrite(/<!--.*-->\n/g, '');
    editPlan(plan);
    await standIn.fault({ method: 'PATCH', loseReply: true, times: 1 });
    expect((await push()).pushed).toEqual([]);
    expect(await pull()).toMatchObject({ pulled: { length: 1 }, kept: [] });
    expect(planText(plan)).toContain('My own step');
  });

  test('the untouched file of a plan that moved to an unlinked project is not pushed', async () => {
    const { standIn, plan, push, pull } = await withPulledPlan();
    await standIn.update('documents', plan.id, { project_id: demo.projects[1].id, body: 'Their step' });
    await pull();
    await push();
    expect(await bodyAt(standIn, plan.id)).toBe('Their step');
  });
});

test('an emptied plan is not sent', async () => {
  const { mine, push, pulledPlan } = await twoAccounts();
  const plan = await pulledPlan(mine, shop.id);
  writeFileSync(planPath(plan), planText(plan).replace('First step', ''));
  expect((await push()).failed).toEqual([
    { accountId: mine.id, text: `${basename(planPath(plan))}: plan body is empty` },
  ]);
});

describe('a plan that an editor saves in another encoding', () => {
  test.each([
    ['ANSI', (text: string) => Buffer.from(text, 'latin1')],
    ['UTF-16', (text: string) => Buffer.from(`\uFEFF${text}`, 'utf16le')],
    ['UTF-16 without a mark', (text: string) => Buffer.from(text, 'utf16le')],
    ['half of a character', (text: string) => Buffer.from(text).subarray(0, -1)],
  ])('is neither sent nor changed, and goes out once it is UTF-8 again: %s', async (_, encode) => {
    const { standIn, mine, theirs, push, pulledPlan } = await twoAccounts();
    const plan = await pulledPlan(mine, shop.id);
    const edited = `${planText(plan)}Für Küchen: ü`;
    const saved = encode(edited);
    writeFileSync(planPath(plan), saved);
    expect(await push([mine, theirs], 90_000)).toMatchObject({ deferred: { length: 1 }, failed: [] });
    const text = expect.stringMatching(`^${basename(planPath(plan))}: .*UTF-8`);
    for (let pass = 0; pass < 2; pass++) expect((await push()).failed).toEqual([{ accountId: mine.id, text }]);
    expect(readFileSync(planPath(plan)).equals(saved)).toBe(true);
    expect(await sentEdits(standIn)).toEqual([]);

    writeFileSync(planPath(plan), `\uFEFF${edited}`);
    expect(await push()).toMatchObject({ pushed: { length: 1 }, failed: [] });
    expect(await bodyAt(standIn, plan.id)).toBe('First step\nFür Küchen: ü');
  });

  test("gives way to a colleague's newer text, and is kept beside it byte for byte", async () => {
    const { standIn, mine, pulledPlan } = await twoAccounts();
    const plan = await pulledPlan(mine, shop.id);
    const saved = Buffer.from(`${planText(plan)}Für Küchen`, 'latin1');
    writeFileSync(planPath(plan), saved);
    await standIn.update('documents', plan.id, { body: 'Their step', version_number: 2 });
    const { kept } = await pullHere(mine.api, { projectId: shop.id, severalAccounts: true });
    expect(kept.map((path) => readFileSync(path))).toEqual([saved]);
    expect(planText(plan)).toContain('Their step');
  });

  test('while its last text is on the way stays as it is', async () => {
    const { standIn, mine, push, pulledPlan } = await twoAccounts();
    const plan = await pulledPlan(mine, shop.id);
    editPlan(plan, 'Für Bäder\n');
    const saved = Buffer.from(planText(plan), 'latin1');
    await standIn.fault({ method: 'PATCH', delayMs: 200, times: 1 });
    const pushing = push();
    await expect.poll(() => sentEdits(standIn)).toHaveLength(1);
    writeFileSync(planPath(plan), saved);
    expect((await pushing).pushed).toHaveLength(1);
    expect(readFileSync(planPath(plan)).equals(saved)).toBe(true);
    expect((await push()).failed).toHaveLength(1);
  });
});

test.each([
  ['0', 0],
  ['250', 250],
  [' ', 90_000],
  ['-1', 90_000],
  ['Infinity', 90_000],
])('the settle delay for %j is %d ms', (setting, delay) => {
  process.env.VEXTAL_PLAN_SETTLE_MS = setting;
  expect(planSettleMs()).toBe(delay);
});

describe('a new plan', () => {
  const origin = { accountId: demo.accountId, projectId: shop.id, sessionId: 's1', gitBranch: 'origin/refunds' };
  const feature_id = randomUUID();

  function recordFeature(changes: object) {
    const ids = { account_id: demo.accountId, project_id: shop.id, feature_id };
    const s1 = { ...ids, via: 'branch', git_branch: 'refunds', at: Date.now(), ...changes };
    return updateSyncState((state) => Object.assign(state, { session_features: { s1 } }));
  }

  test('is created once, with its session, branch and feature, and gets its marker', async () => {
    const { standIn, mine } = await twoAccounts();
    const cwd = temporaryFolder();
    const path = join(cwd, 'new.md');
    const git = (line: string) => execFileSync('git', line.split(' '), { cwd, stdio: 'ignore' });
    git('init -b refunds');
    git('-c user.name=a -c user.email=a@b.example commit --allow-empty -m a');
    git(`remote add origin https://${shop.remote}`);
    writeFileSync(path, '# New\nText');
    await recordFeature({});

    const options = { accountId: mine.id, sessionId: 's1', cwd, gitRemote: shop.remote };
    const { document_id, created } = await pushPlanFile(mine.api, path, options);
    expect(created).toBe(true);
    expect(readFileSync(path, 'utf8')).toBe(
      `# New\n\n<!-- vextal-binding: doc=${document_id} project=${shop.id} -->\n\nText\n`,
    );
    expect(await pushPlanFile(mine.api, path, options)).toMatchObject({ document_id, unchanged: true });
    expect(await standIn.requests({ method: 'POST', path: '/plans' })).toMatchObject([
      { body: { title: 'New', body: 'Text', session_id: 's1', git_branch: 'refunds', feature_id } },
    ]);
  });

  test.each([
    [{ via: 'pin', git_branch: 'other' }, true],
    [{ git_branch: 'other' }, false],
    [{ via: 'guess' }, false],
    [{ at: Date.now() - 15 * 86_400_000 }, false],
    [{ at: Date.now() + 86_400_000 }, false],
    [{ project_id: 'other' }, false],
    [{ feature_id: 'f1' }, false],
  ])('names the feature recorded with %j: %s', async (changes, named) => {
    await recordFeature(changes);
    expect(await planPushContext(origin)).toEqual({
      session_id: 's1',
      git_branch: 'refunds',
      ...(named && { feature_id }),
    });
  });
});
