/*
 * Plays two members of one account who share a project and a bare git repository, each with a
 * home, a clone and a running app of their own. startColleague prepares one of them and returns
 * the means to sync through that app's socket and to pass work on through git. The test then
 * changes a contract on one side and a plan on both, and compares what the service stores with
 * what each app reports.
 */
import { execFileSync } from 'node:child_process';
import { appendFileSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { TARROWIND_SOCKET_ENV } from '@tarrowind/shared/control-socket/protocol.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { writeWorkspaceBinding } from '@tarrowind/shared/workspace/binding.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import { expect, onTestFinished, test } from 'vitest';
import { builtAlteredMain } from '../../app/testing/built-app.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { planFileName } from '../../packages/tarrowind-core/context/plans/plan-file.ts';
import { AT_LOGIN, strayFailures, trayLines } from './testing/journey.ts';

/** One of a team, with a home and an app of their own, and a linked clone of the team's repository. */
async function startColleague(standIn: StandIn, userId: string, repository: string) {
  const { accountId, projects } = standIn.demo;
  const home = temporaryFolder();
  const clone = join(home, 'shop');
  // The identity is given with each call, so commits work whatever git settings the machine has.
  const git = (...args: string[]) => {
    execFileSync('git', ['-c', 'user.name=x', '-c', 'user.email=x', ...args], { stdio: 'pipe' });
  };
  git('clone', repository, clone);
  await writeWorkspaceBinding(clone, { account_id: accountId, project_id: projects[0].id });
  await standIn.signIn({ userId, accountId, home });

  const app = launchApp({
    home,
    args: [AT_LOGIN],
    installation: { runtimeBundle: temporaryFolder() },
    alteredMain: await builtAlteredMain(),
  });
  onTestFinished(() => app.stop());
  // Requests over the socket begin only once the app shows that it is signed in.
  await expect.poll(() => trayLines(app)).toContain('Vextal — signed in');
  // The path lies in this colleague's home, so no request can reach the other one's app.
  const env = { [TARROWIND_SOCKET_ENV]: join(home, '.config/vextal/run/tarrowind.sock') };
  const ask = (method: string, body = {}) => tarrowindRequest(method, body, { env, timeoutMs: 60_000 });
  await ask('workspace.resolve', { cwd: clone });
  return {
    app,
    home,
    contract: join(clone, 'CONTRACT.md'),
    sync: () => ask('sync.now'),
    pull: () => git('-C', clone, 'pull'),
    commitAll() {
      git('-C', clone, 'add', '--all');
      git('-C', clone, 'commit', '-m', 'Work');
      git('-C', clone, 'push');
    },
  };
}

test("colleagues who share a repository and a project lose no link, rule or step to each other's apps", async () => {
  const standIn = await startStandIn();
  const { accountId, userId, projects } = standIn.demo;
  const { id: colleagueId } = await standIn.seed('users', { email: 'ben@harbor.example' });
  await standIn.update('accounts', accountId, { members: { [userId]: 'owner', [colleagueId]: 'member' } });
  const repository = temporaryFolder();
  execFileSync('git', ['init', '--bare', repository], { stdio: 'pipe' });
  const start = (id: string) => startColleague(standIn, id, repository);
  const [ana, ben] = await Promise.all([start(userId), start(colleagueId)]);
  const bothSync = async () => {
    // Each sync ends before the next begins. The second round lets Ana receive what Ben sent after
    // her first turn.
    for (const { sync } of [ana, ben, ana, ben]) await sync();
  };

  writeFileSync(ana.contract, 'Old rules');
  ana.commitAll();
  ben.pull();
  await bothSync();
  // Ana's change is not committed, so Ben's clone still holds the old rules while his app syncs.
  writeFileSync(ana.contract, 'New rules');
  await bothSync();
  const [contract] = await standIn.read('documents', { kind: 'contract' });
  // The first text is version 1 and Ana's change version 2. Had Ben's older copy been sent as a
  // change, the old rules would be back under a higher number.
  expect(contract).toMatchObject({ body: 'New rules', version_number: 2 });

  const [plan] = await standIn.read('documents', { kind: 'plan', project_id: projects[0].id });
  // Plans are kept below each home, not in the clone, so git carries none of these edits across.
  const planFile = join('.claude/plans', planFileName(plan!.id, plan!.title)!);
  appendFileSync(join(ana.home, planFile), '- [x] Of Ana');
  appendFileSync(join(ben.home, planFile), '- [x] Of Ben');
  // Only hers has settled. Of two steps sent in the same instant, the service would keep the later one alone.
  utimesSync(join(ana.home, planFile), 0, 0);
  await bothSync();
  const setAside = () =>
    ben.app.desktop.asked().flatMap((asked) => {
      // Takes the path behind the `~` up to the end of the word that starts with unsent-:
      // "~/a/unsent-b1" gives "/a/unsent-b1", which is then read below Ben's home. Entries of
      // another kind or without such a path add nothing.
      const file = asked.kind === 'notice' && /~(\S+unsent-\w+)/.exec(asked.body)?.[1];
      return file ? [readFileSync(join(ben.home, file), 'utf8')] : [];
    });
  // Exactly one file was set aside, and it holds Ben's step, while the service has Ana's.
  await expect.poll(setAside).toEqual([expect.stringContaining('Of Ben')]);
  expect(await standIn.read('documents', { id: plan!.id })).toMatchObject([
    { body: expect.stringContaining('Of Ana') },
  ]);
  // Failures are spread into the same list, so a single one would make it longer than the two
  // empty outputs.
  expect([ana, ben].flatMap(({ app }) => [app.output, ...strayFailures(app)])).toEqual(['', '']);
});
