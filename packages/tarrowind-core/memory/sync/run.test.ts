import { execFile, execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { promisify } from 'node:util';
import { appFailures } from '@tarrowind/shared/failures/app.ts';
import { openElsewhere } from '@tarrowind/shared/failures/memory.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { END_MARKER, START_MARKER } from '@tarrowind/shared/memory-section/managed-section.ts';
import { readFiles, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeAgentHomes } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { ODD_SECRET, writeOddFiles } from '@tarrowind/stand-ins/agents/homes/odd-files.ts';
import { expect, test } from 'vitest';
import { readCursorExport } from '../agents/cursor/memories-export.ts';
import { contentHash } from '../host-files/text-identity.ts';
import { acquireMemorySyncLock, FerylSyncBusyError } from '../store/workspace-lock.ts';
import { patientClient } from '../testing/patient-client.ts';
import { fact, outcomes, projectId, SyncScene, TestComputer } from '../testing/sync-scene.ts';

/**
 * Codex is included and the question about AGENTS.md answered beforehand, so a pass can write the
 * index into that file without asking first.
 */
async function fullHome() {
  const scene = await SyncScene.start();
  const computer = new TestComputer(temporaryFolder(), patientClient(scene.accessToken));
  writeAgentHomes({ home: computer.home, root: computer.ferylRoot });
  await computer.choose((state) => {
    state.hosts.codex = { included: true };
    state.delivery = { agentsMd: true, prompt: 'answered' };
  });
  return { scene, computer, read: (name: string) => readFileSync(join(computer.ferylRoot, name), 'utf8') };
}

async function oneComputer() {
  const scene = await SyncScene.start();
  return { scene, standIn: scene.standIn, computer: scene.computer() };
}

test('each memory becomes one document, the agents are told of them, and the next pass writes nothing', async () => {
  const { scene, computer, read } = await fullHome();
  const report = await computer.auto();
  expect(report).toMatchObject({ mode: 'feryl', ok: true, blocked: null, errors: [], suggestionSync: 'ok' });

  const notes = await scene.documents({ kind: 'memory' });
  expect(notes.map(({ title }) => title).sort()).toEqual([
    'Codex memory summary — shop',
    'Commit messages',
    'Flaky basket test',
    'Package manager',
    'Refund rounding',
    'Staging deploys',
  ]);
  // One document names two hosts: what Claude and Codex both remember was merged, not saved twice.
  expect(notes.find(({ title }) => title === 'Refund rounding')?.custom?.vextal_hosts).toEqual(['claude', 'codex']);
  for (const { title } of notes) expect(read('AGENTS.md')).toContain(`- ${title}: `);
  expect(report.plans).toMatchObject([{ title: 'Saved baskets', state: 'created', checklist: { done: 1, total: 2 } }]);
  expect(report.planItems.find(({ title }) => title === 'Guest checkout')).toMatchObject({ pick: 'suggested' });
  expect(new Set(outcomes(report.skills))).toEqual(new Set(['created']));
  // The columns are the host, its status, and the numbers of synced and skipped items. Other tests
  // rely on this order when they take `hosts[1]` for Codex and `hosts[2]` for Cursor.
  expect(report.hosts.map(({ host, status, items }) => [host, status, items.synced, items.skipped])).toEqual([
    ['claude', 'delivered_next_session', 4, 0],
    ['codex', 'delivered_next_session', 3, 1],
    ['cursor', 'synced', 0, 0],
    ['antigravity', 'unscoped', 0, 1],
    ['windsurf', 'unscoped', 0, 1],
  ]);
  expect(await computer.api.listFerylAgents()).toHaveLength(5);
  // A truthy `expires_at` would mean a lease that outlived its pass.
  expect((await scene.standIn.read('leases')).map(({ expires_at }) => expires_at)).not.toContainEqual(
    expect.toSatisfy(Boolean),
  );

  // Forgets the requests of the first pass, so the count below is that of the second alone.
  await scene.standIn.clearRequests();
  const next = await computer.sync();
  // Joined into one string, the methods are checked for number and order at once: seven reads,
  // then a single POST.
  expect((await scene.standIn.requests()).map(({ method }) => method).join()).toBe(`${'GET,'.repeat(7)}POST`);
  expect(new Set(outcomes([...next.notes, ...next.plans, ...next.skills]))).toEqual(new Set(['synced']));
  expect(next.delivery.result).toMatchObject({ written: [], removed: [] });
  expect((await computer.state()).lastReport).toEqual(next);

  // A cloud may carry the folder, and a formatter has its own way with all that lies in it.
  const stateFile = join(computer.ferylRoot, '.vextal/feryl-agents.json');
  // Same values, other whitespace. A pass that compared the file's bytes instead of its content
  // would write it again.
  writeFileSync(stateFile, JSON.stringify(JSON.parse(readFileSync(stateFile, 'utf8'))));
  const files = readFiles(computer.ferylRoot);
  await computer.sync();
  expect(readFiles(computer.ferylRoot)).toEqual(files);
});

test('odd files are passed over with a reason, a key stays at home, and an export joins one pass', async () => {
  const { scene, computer } = await fullHome();
  const { home, ferylRoot: root } = computer;
  writeOddFiles({ home, root });
  const { items } = await readCursorExport(join(home, 'Downloads/cursor-memories.mdc'), home, root);
  const report = await computer.sync({ extraItems: items });

  expect(report.hosts[0]?.notes.map((note) => note.replace(/~.*\//, ''))).toEqual([
    'Passed over huge.md: it is too large.',
    'Passed over linked.md: it is a link.',
  ]);
  // Looks through the recorded requests as a whole, so the key may not turn up in a title, a path
  // or metadata either.
  expect(JSON.stringify(await scene.standIn.requests())).not.toContain(ODD_SECRET);
  expect(report.hosts[2]?.items.synced).toBe(2);
  // This pass gets no `extraItems`, yet the exported memories must stay live: their absence from
  // the agents' files is no deletion.
  await computer.sync();
  expect((await scene.liveTexts()).join()).toMatch(/Product photos.*The café sells/s);
});

test('a plan that an editor saved as ANSI replaces no sound text, and its agent says why', async () => {
  const { scene, computer } = await oneComputer();
  mkdirSync(join(computer.home, '.cursor'));
  const plan = '# Umbau\n\nFür Küchen und Bäder';
  computer.plan('umbau', plan);
  await computer.choose((state) => Object.assign(state, { plansEnabled: true }));
  await computer.sync();
  // In Latin-1 an umlaut is a single byte, which is not valid UTF-8 here. The added word makes the
  // text differ, so an upload of the garbled version would show.
  writeFileSync(join(computer.ferylRoot, '.cursor/plans/umbau.plan.md'), `${plan}, später`, 'latin1');
  const { hosts } = await computer.sync();
  expect(hosts.find(({ host }) => host === 'cursor')?.notes).toEqual([
    expect.stringMatching(/^Passed over .*umbau\.plan\.md: .*not UTF-8/),
  ]);
  // The last sound text stays live. A file that was passed over counts neither as changed nor as
  // deleted.
  expect(await scene.liveTexts('plan')).toEqual([plan]);
  // Once the same words are saved as UTF-8, the update goes through.
  computer.plan('umbau', `${plan}, später`);
  await computer.sync();
  expect(await scene.liveTexts('plan')).toEqual([`${plan}, später`]);
});

test('a dry pass says what would happen and changes nothing, here or there', async () => {
  const { scene, computer } = await fullHome();
  const before = readFiles(computer.home);
  const report = await computer.sync({ dryRun: true });
  // `outcomes` joins a row's state and its reason, here "waiting" and "dry_run".
  expect(new Set(outcomes(report.notes))).toEqual(new Set(['waiting dry_run']));
  expect(report).toMatchObject({ device_id: null, delivery: { mode: 'skipped', hosts: { length: 5 } } });
  expect(readFiles(computer.home)).toEqual(before);
  // Reading from the service is allowed in a dry pass; any other method would be a change.
  expect((await scene.standIn.requests()).filter(({ method }) => method !== 'GET')).toEqual([]);
});

test('without the edition, or without an answer, a pass ends before it takes the lock', async () => {
  const { standIn, computer } = await oneComputer();
  computer.remember('a', fact(1));
  // The test takes the lock and keeps it to the end. So the later passes can only resolve if they
  // stop before asking for it, which the rejection below confirms for an ordinary pass.
  await acquireMemorySyncLock(computer.ferylRoot);
  await expect(computer.sync()).rejects.toThrow(FerylSyncBusyError);

  await standIn.fault({ path: '/feryl', status: 500, body: { error: 'down' }, times: 1 });
  const errors = [appFailures.outage];
  expect(await computer.sync()).toMatchObject({ mode: 'unknown', ok: false, blocked: 'status_unavailable', errors });
  await standIn.update('accounts', standIn.demo.accountId, { feryl: null });
  expect(await computer.sync()).toMatchObject({ mode: 'none', ok: true, blocked: 'not_feryl', notes: [] });
  // A dry pass still lists the notes, each with the reason why it would wait.
  expect(outcomes((await computer.sync({ dryRun: true })).notes)).toEqual(['waiting not_feryl']);
});

// Each case names the path that fails, the `blocked` value expected in the report, and the area
// under which the error is logged.
test.for([
  ['/feryl/suppressions', 'suppressions_unavailable', 'suppressions'],
  ['/documents', 'pull_failed', 'pull'],
  ['/feryl/lease', 'lease_held', 'lease'],
])('when %s fails, nothing is written or archived', async ([path, blocked, area]) => {
  const { scene, standIn, computer } = await oneComputer();
  const old = computer.remember('old', fact(1));
  await computer.sync();
  // Leaves one document to archive and, with the next line, one to create, so that both kinds of
  // change are pending when the service fails.
  await computer.pick(old, 'exclude');
  computer.remember('new', fact(2));
  // Without `times` the fault lasts until `clearFaults`.
  await standIn.fault({ path, status: 403 });

  const report = await computer.sync();
  expect(report).toMatchObject({ ok: false, blocked, errors: [appFailures.notPermitted] });
  expect(computer.log.lines.join()).toContain(`feryl ${area}: `);
  expect(outcomes(report.notes)[0]).toBe(`waiting ${blocked}`);
  expect(await scene.liveTexts()).toEqual([fact(1)]);
  await standIn.clearFaults();
  // Nothing was lost by waiting: the next pass does both the creation and the archiving.
  expect(outcomes((await computer.sync()).notes)).toEqual(['created', 'archived left_out']);
  expect(await scene.liveTexts()).toEqual([fact(2)]);
});

test('a service without suggestions is no failure', async () => {
  const { standIn, computer } = await oneComputer();
  await standIn.fault({ path: '/feryl/suggestions', status: 405 });
  expect(await computer.sync()).toMatchObject({ ok: true, suggestionSync: 'unsupported' });
});

test('files that are open in another program are named, and have their turn in the next pass', async () => {
  const { computer } = await oneComputer();
  // The empty template keeps Git from adding sample files, so `.git/info/exclude` holds just what
  // the test writes there.
  execFileSync('git', ['init', '--template='], { cwd: computer.ferylRoot });
  // Earlier versions left that.
  const section = `${START_MARKER}\n@.vextal/agent-memory.md\n${END_MARKER}\n`;
  const files = { 'CLAUDE.md': `# Mine\n\n${section}`, '.git/info/exclude': '*.log\n' };
  writeFiles(computer.ferylRoot, files);
  // Throwing from the callback makes the rename fail with EPERM, as it does on Windows for a file
  // that another program holds open. Only the two files of the test are held; other effects go
  // through.
  watchEffects(({ kind, path }) => {
    if (kind !== 'rename' || !(relative(computer.ferylRoot, path) in files)) return;
    throw Object.assign(new Error('held open'), { code: 'EPERM' });
  });
  const { ok, errors, hosts } = await computer.sync();
  // Both files are reported, in the order of `files`, so the failure at the first one does not
  // keep the second from being tried.
  expect([ok, errors]).toEqual([false, Object.keys(files).map((path) => openElsewhere.of({ path }))]);
  expect(hosts).toMatchObject([{ host: 'claude', delivery: null }]);
  const left = readFiles(computer.ferylRoot);
  expect(left).toMatchObject(files);
  // Git would not ignore it yet.
  const rule = '.claude/rules/vextal-shared-memory.md';
  // The path is wrapped in an array because `toHaveProperty` would split a plain string at its
  // dots and look for nested fields.
  expect(left).not.toHaveProperty([rule]);

  // Called without a callback, it lets the renames through again.
  watchEffects();
  expect(await computer.sync()).toMatchObject({
    ok: true,
    hosts: [{ delivery: { status: 'delivered' } }],
    delivery: { result: { written: [rule], removed: ['CLAUDE.md'], excludeUpdated: true } },
  });
});

test('an AGENTS.md that Git shares, or is about to, carries memories only after a yes', async () => {
  const { computer, read } = await fullHome();
  // Takes back the answer that `fullHome` gave, so the question is open again.
  await computer.choose((state) => Object.assign(state.delivery, { agentsMd: null, prompt: 'none' }));
  const git = (...words: string[]) => execFileSync('git', words, { cwd: computer.ferylRoot, encoding: 'utf8' });
  // While the answer is pending, AGENTS.md must hold exactly its own text, without any section,
  // and Codex can only search.
  const isAsked = async () => {
    const { delivery, hosts } = await computer.sync();
    expect(delivery).toMatchObject({ agentsMd: false, prompt: 'pending' });
    expect(hosts[1]?.status).toBe('search_only');
    expect(read('AGENTS.md')).toBe('# Harbor Shop\n\nRun the tests before you commit.\n');
  };
  // The file is neither ignored nor tracked yet, so the next `git add` would share it.
  await isAsked();
  // An ignored file stays on this computer, so it gets the memories without a question.
  computer.write('shop/.gitignore', 'AGENTS.md');
  expect((await computer.sync()).delivery).toMatchObject({ agentsMd: true, prompt: 'none' });
  expect(read('AGENTS.md')).toContain('Refund rounding');

  computer.write('shop/.gitignore', '');
  // With the rule gone the question comes back, and the section written a moment ago is taken out
  // again.
  await isAsked();
  git('add', '.');
  // `git add .` staged nothing of `.vextal`, so Git ignores that folder.
  expect(git('ls-files', '.vextal')).toBe('');
  await isAsked();

  await computer.choose((state) => Object.assign(state.delivery, { agentsMd: true, prompt: 'answered' }));
  expect((await computer.sync()).delivery).toMatchObject({ agentsMd: true, prompt: 'answered' });
  expect(read('AGENTS.md')).toContain('Refund rounding');
});

test('what a person writes in a hidden AGENTS.md rests there, and others are told the latest, where `.git` is read-only', async () => {
  const { computer } = await oneComputer();
  const root = computer.ferylRoot;
  // Removes the file that came with the scene, so the pass makes an AGENTS.md of its own.
  rmSync(join(root, 'AGENTS.md'));
  execFileSync('git', ['init', '--template='], { cwd: root });
  mkdirSync(join(computer.home, '.codex'));
  computer.remember('first', fact(1));
  await computer.sync();
  appendFileSync(join(root, 'AGENTS.md'), 'Use tabs.\n');
  const changed: string[] = [];
  watchEffects(({ path }) => {
    // Throws before the path is noted, so `changed` lists only effects that were let through.
    if (path.startsWith(join(root, '.git/'))) throw Object.assign(new Error('refused'), { code: 'EROFS' });
    changed.push(relative(root, path));
  });
  // Two rounds are needed: the first may still take the section out of AGENTS.md, the second must
  // find nothing left to do there.
  for (const number of [2, 3]) {
    // Cleared in each round, so the check after the loop speaks of the last round alone.
    changed.length = 0;
    computer.remember('later', fact(number));
    expect((await computer.sync()).delivery.error).toBe(appFailures.notPermitted);
    const files = readFiles(root);
    // The refused write in `.git` is reported, but Claude's rule file still gets the newest text.
    expect(files['.claude/rules/vextal-shared-memory.md']).toContain(fact(number));
    expect(files['AGENTS.md']).toBe('Use tabs.\n');
  }
  expect(changed).not.toContain('AGENTS.md');
});

test('nobody is asked about an AGENTS.md that Git shares until one of their agents needs it', async () => {
  const { computer } = await oneComputer();
  // Adding AGENTS.md to the index is enough for Git to count it as shared; no commit is needed.
  for (const words of [['init'], ['add', 'AGENTS.md']]) execFileSync('git', words, { cwd: computer.ferylRoot });
  const promptWith = async (agent: string) => {
    mkdirSync(join(computer.home, agent), { recursive: true });
    return (await computer.sync()).delivery.prompt;
  };
  // The folders add up, so the second call has Cursor and Codex. Cursor alone raises no question;
  // Codex does.
  expect([await promptWith('.cursor'), await promptWith('.codex')]).toEqual(['none', 'pending']);
  // Asked by an earlier version, or for an agent that has gone.
  rmSync(join(computer.home, '.codex'), { recursive: true });
  // A pending question is withdrawn once the agent that needed it is gone.
  expect(await promptWith('.claude')).toBe('none');
});

test('no AGENTS.md is made unasked that would keep Codex from the files that it reads in place of one', async () => {
  const { computer } = await oneComputer();
  const file = join(computer.ferylRoot, 'AGENTS.md');
  rmSync(file);
  // An empty `folder` writes the config in the home, "shop/" the one in the project. Each call
  // overwrites the earlier config of that folder and reports whether AGENTS.md exists after a
  // pass.
  const isMade = async (folder: string, files: string) => {
    computer.write(`${folder}.codex/config.toml`, `project_doc_fallback_filenames = [${files}]\n`);
    await computer.sync();
    return existsSync(file);
  };
  expect(await isMade('', '')).toBe(true);
  // The file made by the call before is removed again, since Codex would read it in place of
  // CLAUDE.md.
  expect(await isMade('', '"CLAUDE.md"')).toBe(false);
  expect(await isMade('', '')).toBe(true);
  // The home's config names no fallback at this point, so the project's own is what counts.
  expect(await isMade('shop/', '"RULES.md"')).toBe(false);
  await computer.choose((state) => Object.assign(state.delivery, { agentsMd: true, prompt: 'answered' }));
  // After an explicit yes the file is made although a fallback is named.
  expect(await isMade('shop/', '"RULES.md"')).toBe(true);
});

test('a paid account has no index and no quota, and each plan is made a plan once', async () => {
  const { scene, computer, read } = await fullHome();
  await computer.sync();
  // An enrolment that is not active puts the next pass in the "paid" mode.
  await scene.enrol({ active: false, writes: 5000 });
  computer.write('.claude/skills/large/SKILL.md', fact(1), 60);
  computer.minutesAhead = 11;
  const report = await computer.auto();
  // Another pass, so that a plan posted a second time would show in the requests below.
  await computer.sync();
  expect(report).toMatchObject({ mode: 'paid', ok: true, writes: { written: 1, noop: 0 }, quota: { dailyCap: null } });
  expect(read('AGENTS.md')).not.toContain('vextal');
  // The requests were not cleared, so one match covers all three passes, the first of them under
  // the edition.
  expect(await scene.standIn.requests({ method: 'POST', path: '/plans' })).toMatchObject([{ status: 200 }]);
});

test('what was left out stays out in every checkout of the project', async () => {
  // Each of the two choices is made in a different checkout. The last pass runs in the first one,
  // whose own folder did not see the choice about "b".
  const { scene, computer } = await oneComputer();
  const [first, second] = [computer.ferylRoot, join(computer.home, 'worktree')];
  mkdirSync(second);
  await computer.pick(computer.remember('a', fact(1)), 'exclude');
  computer.ferylRoot = second;
  await computer.sync();
  await computer.pick(computer.remember('b', fact(2)), 'exclude');
  computer.ferylRoot = first;
  computer.remember('c', fact(3));
  await computer.sync();
  expect(await scene.liveTexts()).toEqual([fact(3)]);
});

test("a plan of the repository's own plan folder that was left out is left out in its other checkouts", async () => {
  const { scene, computer } = await oneComputer();
  for (const checkout of ['shop', 'worktree']) {
    computer.write(`${checkout}/.claude/settings.json`, JSON.stringify({ plansDirectory: './plans' }));
    computer.write(`${checkout}/plans/secret.md`, fact(1));
  }
  // A dry pass gives the item's key without uploading the plan that is to be left out.
  await computer.pick((await computer.sync({ dryRun: true })).planItems[0]!.item_key, 'exclude');
  computer.ferylRoot = join(computer.home, 'worktree');
  // The plan is still listed in the other checkout, as excluded, and no document was made of it.
  expect([(await computer.sync()).planItems, await scene.documents()]).toMatchObject([[{ pick: 'excluded' }], []]);
});

test('after a damaged state file, uploads wait until the user has been told and asks for them', async () => {
  const { scene, computer } = await oneComputer();
  const folder = join(computer.ferylRoot, '.vextal');
  computer.remember('a', fact(1));
  // Cut off in the middle, as a write that broke off would leave it.
  writeFileSync(join(folder, 'feryl-agents.json'), '{"schemaVersion": 1, "items": {');

  // Even `syncNow` waits in the first pass, because the user cannot have asked knowingly before
  // the damage was reported. The passes without it go on waiting.
  for (const options of [{ syncNow: true }, { trigger: 'auto' as const }, {}]) {
    expect(outcomes((await computer.sync(options)).notes)).toEqual(['waiting state_damaged']);
  }
  const keptAside = readdirSync(folder).filter((name) => name.endsWith('.damaged'));
  // Exactly one copy is put aside with its bytes unchanged, although three passes have run.
  expect(keptAside.map((name) => readFileSync(join(folder, name), 'utf8'))).toEqual([
    '{"schemaVersion": 1, "items": {',
  ]);
  await computer.sync({ syncNow: true });
  expect(await scene.liveTexts()).toEqual([fact(1)]);
  // The wait is over for good: an automatic pass is no longer blocked either.
  expect((await computer.auto()).blocked).toBeNull();
});

test('a state file that cannot be read fails the pass, and frees the lock', async () => {
  const { scene, computer } = await oneComputer();
  computer.remember('a', fact(1));
  // A folder in place of the file cannot be read at all, unlike damaged JSON, so the pass rejects
  // instead of reporting.
  mkdirSync(join(computer.ferylRoot, '.vextal/feryl-agents.json'));
  await expect(computer.sync()).rejects.toThrow('needs a regular file');
  expect(await scene.liveTexts()).toEqual([]);
  expect(existsSync(join(computer.ferylRoot, '.vextal/feryl-agents.lock'))).toBe(false);
});

test('another enrolment begins without the records of the last', async () => {
  const { scene, standIn, computer } = await oneComputer();
  // "constructor" is also a property that plain objects inherit, so a careless lookup in the
  // records would find something under this name.
  computer.skill('.claude/skills', 'constructor', fact(1));
  await computer.sync();
  const other = standIn.demo.projects[1].id;
  await standIn.update('accounts', standIn.demo.accountId, {
    feryl: { enrolled: true, active: true, project_id: other },
  });
  // As after an outage, in which the folder was found by the last word on the account.
  expect(await computer.sync()).toMatchObject({ mode: 'unknown', blocked: 'status_unavailable' });
  expect(await scene.documents()).toHaveLength(1);
  // "created", though the text has not changed: the record of the first project must not make it
  // look synced.
  expect(outcomes((await computer.sync({ projectId: other })).skills)).toEqual(['created']);
  expect((await scene.documents()).map(({ project_id }) => project_id)).toEqual([projectId, other]);
});

test('a forgotten path holds back what became its document, and not the other lines of its file', async () => {
  const { scene, standIn, computer } = await oneComputer();
  const topic = computer.remember('topic', fact(1));
  computer.remember('MEMORY', `- One — ${fact(2)}\n- Two — ${fact(3)}`);
  const { notes } = await computer.sync();
  const forget = (item_key: string, text: string) =>
    standIn.seed('suppressions', { project_id: projectId, host: 'claude', item_key, content_hash: contentHash(text) });
  // This suppression names the document's path, not the item's key, so the pass has to trace it
  // back to the topic file.
  const { id } = await forget(`web:memory:${notes.find(({ item_keys }) => item_keys[0] === topic)?.path}`, fact(1));
  // The path is that of the whole index, but the hash is of one line, so "Two" must stay shared.
  await forget('web:memory:~/claude-memory/MEMORY.md', `One — ${fact(2)}`);

  // Both forgotten texts are reworded. A changed text no longer has the forgotten hash, so the
  // user is asked instead of it being shared.
  computer.remember('topic', fact(4));
  computer.remember('MEMORY', `- One — ${fact(5)}\n- Two — ${fact(3)}`);
  const report = await computer.sync();
  expect(report.notes).toMatchObject([{ title: 'Two', state: 'synced' }]);
  expect(report.suggestions).toMatchObject([
    { reason: 'suppressed_changed', title: 'One' },
    { reason: 'suppressed_changed', item_key: topic, suppression_id: id, excerpt: fact(4), id: expect.any(String) },
  ]);
  // A computer that has just joined is given both questions too, the first of them from the
  // service.
  expect((await scene.computer().sync()).suggestions).toMatchObject([{ origin: 'server' }, { item_key: topic }]);
});

test('a pass that is killed for good leaves the next one nothing to double and nothing lying about', async () => {
  const { scene, computer } = await oneComputer();
  const program = join(import.meta.dirname, '../testing/one-pass-program.ts');
  // Runs in a process of its own, since SIGKILL would end the test runner as well. The argument is
  // the number of the effect at which it dies, or "never".
  const pass = (diesAt = '') =>
    promisify(execFile)(process.execPath, [
      program,
      computer.home,
      computer.ferylRoot,
      scene.accessToken,
      diesAt || 'never',
    ]);
  const addTwo = (round: number) =>
    [0, 1].map((index) => computer.remember(`m${round}-${index}`, fact(`${round}x${index}`)));
  await computer.sync();
  addTwo(0);
  // A full pass with two new memories prints how many effects it had, which places the deaths
  // below.
  const effects = Number((await pass()).stdout);

  // Between two writes, within the delivery, and with the new state half written.
  const deaths = [10, effects >> 1, effects - 5];
  for (const [round, diesAt] of deaths.entries()) {
    addTwo(round + 1);
    // SIGKILL leaves no chance to clean up, so the lock and half-written files stay behind for the
    // next pass.
    await expect(pass(String(diesAt))).rejects.toMatchObject({ signal: 'SIGKILL' });
    expect(await computer.sync()).toMatchObject({ ok: true, blocked: null });
  }
  // Four rounds of two memories make eight; a write that was sent twice would make more.
  expect(await scene.documents()).toHaveLength(8);
  // Git's own files are taken away first, so that only what the passes left behind is searched.
  rmSync(join(computer.ferylRoot, '.git'), { recursive: true });
  expect(Object.keys(readFiles(computer.ferylRoot)).filter((name) => /\.tmp$|\.lock/.test(name))).toEqual([]);
});
