/*
 * Plays one long day in a single home: setup, agent sessions, a scan, a memory sync, tasks in the
 * app and from a phone, then private mode, a quit and a second launch. The steps build on each
 * other, so what one leaves behind (linked folder, agents, paired phone, approved role) is needed
 * by later ones. Distinctive texts are handed out on the way and looked for at the end, in the
 * requests that the service has recorded and in the files of the home. A new step that makes the
 * app speak or write therefore has to fit those closing checks too.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { standInProgram } from '@tarrowind/platform/desktop/testing/stand-in-program.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { standInAgents } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { leadToModels, startModels } from '@tarrowind/stand-ins/models/testing/start-models.ts';
import { PhoneAccessClient } from '@tarrowind/stand-ins/phone/phone-access-client.ts';
import { type StandIn, startStandIn } from '@tarrowind/stand-ins/service/testing/start-stand-in.ts';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { addCliAgent, addModelAgent, sendTask, taskIs } from '../../app/testing/agent-steps.ts';
import { approveRole, fillInRole, shopBuilder } from '../../app/testing/device-steps.ts';
import type { LaunchedApp } from '../../app/testing/launch-app.ts';
import { agentRow, goTo, installInSetup, linkFolder, press } from '../../app/testing/user-steps.ts';
import { ensureDemoCheckouts } from '../../scripts/trial/demo-checkouts.ts';
import { launchWithRuntime, trayLines } from './testing/journey.ts';
import { filesWith, processesOf } from './testing/left-behind.ts';
import { pairPhone } from './testing/pair-phone.ts';
import { onlyWindow, signIn, usersBrowser } from './testing/sign-in-steps.ts';

/**
 * Agents ask this by day and in private mode, and the closing check looks for it in the home's
 * files, so it has to be wording that nothing else would write there.
 */
const PROMPT = 'How do we handle refunds?';
const MODEL_KEY = 'key-of-the-harbor-4711';
/** A paragraph each, and pinned: more than one phase of a prompt's context can hold. */
const RULES = ['Branches', 'Reviews', 'Releases', 'Secrets'];

/** What agents are told in the course of the day. They repeat it. */
const TASKS = {
  ofClaude: 'Nine gulls sit on the sign.',
  ofModel: 'Seven lanterns hang there.',
  fromPhone: 'The phone was here.',
  inStage: 'The window is dressed.',
  inFolder: 'A seal sleeps on the pier.',
  whilePrivate: 'The tide comes at nine.',
};
/** What is written down in private mode, for the agents and as the project's contract. */
const PRIVATE_NOTE = 'The night word is heron.';

/** All that the service may still be asked in private mode, by the first word of a path where nothing is sent, and why. */
const STILL_ASKED = {
  'GET account': 'whether it is over',
  'GET me': 'who may work on a folder',
  'GET projects': 'who may work on a folder',
  'POST projects/resolve': 'whose a folder is',
  'POST resolve': 'the context of a prompt, which it then forgets',
  'GET documents': 'what the team knows, which agents go on reading',
  'GET feryl': 'what the team knows',
  'GET plans': 'what the team plans',
  'GET feeds': 'the news of the team',
  'GET realtime': 'where those news come from',
  'GET agent': 'what paired devices want, to tell them why it is refused',
  'GET dist': 'the newest plugins',
};

// Only on Linux is the key dialog a program that is looked for on the path, and are the processes of a home known.
test.runIf(process.platform === 'linux')(
  'a first day leads from an empty home through setup, agents, phone and workflow into private mode, and goes on after a night',
  async () => {
    // This comes before the launch because it changes the environment and puts the programs in
    // place that the app is going to find.
    const { home, standIn, claude, browser, checkout, known } = await layOut();
    const app = await launchWithRuntime();
    await signIn(app, browser);
    await browser.close();
    const setup = await onlyPatientWindow(app, 'setup.html');
    await installInSetup(setup, 'Claude Code');
    await installInSetup(setup, 'Codex');
    await press(setup, 'Set up remaining later');
    await linkFolder(app.desktop, 'Harbor Shop', checkout);
    await press(setup, 'Open Tarrowind');

    const first = await onlyPatientWindow(app, 'manager.html');
    await first.getByRole('button', { name: /^App connections 2 with Vextal/ }).click();
    const card = agentRow(first, 'Claude Code');
    await card.getByText('Installed · waiting for first task').waitFor();
    // The session asks from within the linked checkout, and its context has to name the project's
    // own rule as well as the four seeded ones.
    const byDay = await claude.session(PROMPT, checkout);
    for (const title of ['Money is whole cents', ...RULES]) expect(byDay.context).toContain(title);
    await card.getByText('Active', { exact: true }).waitFor();
    await byDay.end();
    await scanFolder(first);
    await syncMemory(first, checkout);
    // The next start reads there that Claude Code has worked in the other checkout too.
    writeFiles(home, { '.claude.json': JSON.stringify({ projects: { [known]: {} } }) });

    await goTo(first, 'Settings');
    await first.getByText('Enable preview').click();
    await press(first, 'Restart Tarrowind');
    // The restart ends the launched process with code 0. The same handle then finds the manager
    // window of the process that has followed it.
    expect(await app.exited).toBe(0);
    const manager = await onlyPatientWindow(app, 'manager.html');
    await runTasks(app, manager);
    const phone = await workWithPhone(standIn, manager, checkout);

    await press(manager, 'Home');
    await manager.getByRole('radio', { name: 'Private' }).click();
    await manager.getByText(/Private mode is on/).waitFor();
    expect(await phone.type(`start 1 say: ${TASKS.whilePrivate}`)).toMatch(/^Private mode is on for this account\./);
    // The day's traffic is dropped here, so expectSilence judges just what is asked from now on,
    // in private mode.
    await standIn.clearRequests();
    const access = new PhoneAccessClient(standIn);
    // This command is left lying until the next morning. Its answer is looked for after the switch
    // back to normal mode, which shows that it was kept and not lost.
    const waiting = await access.start('codex', `say: ${TASKS.whilePrivate}`);
    await giveCauseToSpeak(app, manager, checkout);
    // Private mode must not cost the agents their context. This session is also what causes the
    // POST resolve that expectSilence insists on.
    const byNight = await claude.session(PROMPT, checkout);
    for (const title of ['Money is whole cents', ...RULES]) expect(byNight.context).toContain(title);
    await byNight.end();
    await quit(app, home);

    // It starts in the same home, so private mode, the linked project and both app connections
    // have to come back from what was stored there.
    const next = await launchWithRuntime();
    const morning = await onlyPatientWindow(next, 'manager.html');
    await morning.getByRole('radio', { name: 'Private', checked: true }).waitFor();
    await morning.getByRole('region', { name: 'Linked projects' }).getByText('Harbor Shop').waitFor();
    await morning.getByRole('button', { name: /^App connections 2 with Vextal/ }).waitFor();
    // Checked after the second start and before the switch to Normal, so it covers the evening,
    // the quit and the app's start in private mode.
    await expectSilence(standIn);
    await next.desktop.clickTray('Integrations: 2/4 ready…');
    await agentRow(morning, 'Codex').getByText('Up to date').waitFor();

    await press(morning, 'Home');
    await morning.getByRole('radio', { name: 'Normal' }).click();
    // The command from the evening runs now, and its single answer shows that it ran once.
    await expect.poll(() => access.texts(waiting, 'assistant')).toEqual([TASKS.whilePrivate]);
    await expect.poll(() => phone.type('roles')).toContain('Shop builder by Ann: ready');
    await press(morning, 'Agents');
    await press(morning, 'Open Ann tasks');
    await morning.getByRole('region', { name: 'Task history' }).getByText(TASKS.fromPhone).waitFor();
    await press(morning, 'New task');
    // The task is meant to be still running at the quit below, which then has to end an agent in
    // the middle of its work.
    await sendTask(morning, 'wait: 600');
    await taskIs(morning, 'Working');
    await addKnownFolder(next, morning, known);
    await quit(next, home);

    // A global match gives null when it finds nothing, so null stands for a log without warnings
    // or errors.
    expect([app.output, next.output, next.log().match(/^\S+ (warn|error|fatal) .*$/gm)]).toEqual(['', '', null]);
    // The search comes after the quit, when the app can no longer write or remove files.
    await expectNothingInTheClear(standIn, home);
  },
);

/** The service, the agents and models, and a home with nothing in it but the person's checkouts. */
async function layOut() {
  const home = homedir();
  const standIn = await startStandIn();
  const { accountId, projects } = standIn.demo;
  await standIn.update('accounts', accountId, { feryl: { enrolled: true, active: true, project_id: projects[0].id } });
  // The sentence has 34 characters with its space, so each body has 408 and the four rules
  // together 1632.
  const body = 'Ask before you do it another way. '.repeat(12);
  for (const title of RULES) {
    await standIn.seed('documents', { account_id: accountId, kind: 'memory', title, body, pinned: true });
  }
  // The check named here comes back in workWithPhone as the label of the field that takes a test
  // file.
  await standIn.seed('personas', { project_id: null, definition: { ...shopBuilder, checks: ['The shop opens'] } });
  await leadToModels({ providers: await startModels({ key: MODEL_KEY }) });
  // The app gets the key from the output of the dialog program, so a program that merely prints it
  // takes the place of a person typing.
  standInProgram('zenity', `echo ${MODEL_KEY}`);
  const { claude, codex } = standInAgents();
  claude.install();
  codex.install();
  const [browser, [checkout = '', known = '']] = await Promise.all([usersBrowser(), ensureDemoCheckouts(home)]);
  // So that what the app leaves there is found too.
  process.env.TMPDIR = join(home, 'tmp');
  // The variable alone creates nothing; the folder has to exist before a program puts temporary
  // files there.
  mkdirSync(process.env.TMPDIR);
  // The app that has started itself again is no child of this process.
  onTestFinished(() => {
    // Processes are found by their home and not by their parent, so this also reaches a restarted
    // app and agents left over from a failed run.
    for (const pid of processesOf(home).keys()) process.kill(pid, 'SIGKILL');
  });
  return { home, standIn, claude, browser, checkout, known };
}

async function onlyPatientWindow(app: LaunchedApp, file: string): Promise<Page> {
  const page = await onlyWindow(app, file);
  // The minute holds for later waits on this page that name no timeout of their own. The polls of
  // the test runner keep theirs.
  page.setDefaultTimeout(60_000);
  return page;
}

async function scanFolder(manager: Page): Promise<void> {
  // The search stays within the dialog because the page behind it has a button with the same name,
  // as with Scan now.
  const answer = (name: string) => manager.getByRole('alertdialog').getByRole('button', { name }).click();
  await press(manager, 'Projects');
  await manager.getByRole('button', { name: /Personal workspace/ }).click();
  await press(manager, 'Add as local source');
  await answer('Add source');
  await press(manager, 'Scan now');
  await answer('Scan now');
  await manager.getByText('Completed', { exact: true }).waitFor();
}

function writeMemory(checkout: string, name: string, text: string): void {
  // The agent keeps its memories in a folder that depends on the home and the checkout, so both
  // have to be the ones that the app sees.
  const folder = claudeMemoryFolder(homedir(), checkout);
  writeFiles(folder, { [`${name}.md`]: `---\nname: ${name}\n---\n${text}\n` });
}

async function syncMemory(manager: Page, checkout: string): Promise<void> {
  writeMemory(checkout, 'refunds', 'A refund needs a second pair of eyes.');
  await press(manager, 'Vextal Feryl');
  await press(manager, 'Sync now');
  // The text was written to the agent's own memory folder; finding it in the checkout's AGENTS.md
  // shows that the sync has carried it across.
  await expect
    .poll(() => readFileSync(join(checkout, 'AGENTS.md'), 'utf8'))
    .toContain('A refund needs a second pair of eyes.');
}

async function runTasks(app: LaunchedApp, manager: Page): Promise<void> {
  await press(manager, 'Agents');
  await addCliAgent(app.desktop, 'Ann', 'Claude Code');
  // The first line makes the agent run a command, which waits for Approve once below; the second
  // is the answer it gives afterwards.
  await sendTask(manager, `run: echo painted > sign.txt\nsay: ${TASKS.ofClaude}`);
  await press(manager, 'Approve once');
  await taskIs(manager, 'Completed');
  await press(manager, '← Agents');
  await addModelAgent(app.desktop, 'Mender', 'follows-the-task');
  await sendTask(manager, `say: ${TASKS.ofModel}`);
  await taskIs(manager, 'Completed');
}

/**
 * Tries three ways to give work from the phone: a task for an agent, a stage for an approved role,
 * and a message to a folder. Each needs its own permission in the manager window first. The phone
 * is handed back because it is used again in private mode and the next morning.
 */
async function workWithPhone(standIn: StandIn, manager: Page, checkout: string) {
  await press(manager, 'Open navigation');
  const phone = await pairPhone(manager, standIn);
  await manager.getByLabel('Allow trusted devices to control this project').check();
  await press(manager, 'Save remote access');
  await manager.getByText(/^Enabled for this project\./).waitFor();
  await phone.type(`start 1 say: ${TASKS.fromPhone}`);
  expect(await phone.type('wait')).toContain(`${TASKS.fromPhone}\nThe task has ended: completed.`);

  // An empty test passes, so the role's check succeeds without the agent having to build anything.
  writeFiles(checkout, { 'shop.test.mjs': "import test from 'node:test';\ntest('opens', () => {});\n" });
  await press(manager, 'Refresh devices');
  await fillInRole(manager, 'Ann');
  await manager.getByLabel('The shop opens').fill('shop.test.mjs');
  await press(manager, 'Review workflow access');
  await approveRole(manager);
  await phone.type(`stage 1 say: ${TASKS.inStage}`);
  // The s flag lets the dots run across line breaks, since answer, check and outcome may stand on
  // different lines.
  expect(await phone.type('wait')).toMatch(/The window is dressed\..*passed: The shop opens.*completed, passed/s);

  await press(manager, 'Projects');
  await manager.getByRole('button', { name: /Personal workspace/ }).click();
  await manager.getByText('and their project links').click();
  await press(manager, 'Allow phone access');
  // The permission reaches the service some time after the click, so the phone waits until the
  // folder is listed there.
  await expect.poll(() => standIn.read('hosts')).toMatchObject([{ projects: [{ name: 'Harbor Shop' }] }]);
  await phone.type(`send 1 codex say: ${TASKS.inFolder}`);
  expect(await phone.type('wait')).toContain(TASKS.inFolder);
  return phone;
}

/** Does what in normal mode would send something. */
async function giveCauseToSpeak(app: LaunchedApp, manager: Page, checkout: string): Promise<void> {
  writeMemory(checkout, 'night', PRIVATE_NOTE);
  writeFiles(checkout, { 'CONTRACT.md': PRIVATE_NOTE });
  // The tray line is found by its beginning because the rest of it may vary.
  await app.desktop.clickTray(trayLines(app).find((line) => line.startsWith('Sync: ')));
  await press(manager, 'Vextal Feryl');
  await press(manager, 'Sync now');
  await manager.getByText('Nothing was uploaded in private or read-only mode.').waitFor();
  await press(manager, 'Projects');
  await press(manager, 'Scan now');
  // By day the scan went on to Completed; in private mode it stays in the queue.
  await manager.getByText('Queued', { exact: true }).waitFor();
}

/** Until then, nothing has taken the folder for linked that only Claude Code's own list names. */
async function addKnownFolder({ desktop }: LaunchedApp, manager: Page, folder: string): Promise<void> {
  await press(manager, 'Open navigation');
  await press(manager, 'Home');
  // A locator is looked up anew at each use, so the same one counts one project now and finds the
  // second after linking.
  const linked = manager.getByRole('region', { name: 'Linked projects' }).getByRole('listitem');
  expect(await linked.count()).toBe(1);
  // The pick is queued before the press, so that the folder dialog finds its answer waiting.
  desktop.queuePick(folder);
  await press(manager, 'Add project');
  // The radio has to be checked already, which shows that the app matched the folder to its
  // project by itself.
  await manager.getByRole('radio', { name: /^Tide Tables/, checked: true }).waitFor();
  await press(manager, 'Link project');
  await manager.getByText('2 local folders across 2 linked projects').waitFor();
  await press(manager, 'Home');
  await linked.filter({ hasText: 'Tide Tables' }).waitFor();
}

async function expectSilence(standIn: StandIn): Promise<void> {
  const heard = await standIn.requests();
  // Paths lose their prefix, and a GET keeps just its first word. So GET /api/v1/projects/7
  // becomes "GET projects", while POST /api/v1/projects/resolve stays "POST projects/resolve",
  // since what is sent has to be allowed path by path.
  const questions = heard.map(({ method, path }) => {
    const asked = path.replace(/^\/(api\/v1\/)?/, '');
    return `${method} ${method === 'GET' ? asked.split('/')[0] : asked}`;
  });
  // Without this, an empty record would pass the checks below.
  expect(questions).toContain('POST resolve');
  expect(questions.filter((question) => !Object.hasOwn(STILL_ASKED, question))).toEqual([]);
  // The whole record is searched as text, so it does not matter in which part of a request a
  // phrase would turn up.
  for (const text of [PRIVATE_NOTE, ...Object.values(TASKS)]) expect(JSON.stringify(heard)).not.toContain(text);
}

/** No process that the app has started in any way may outlive it. */
async function quit({ desktop }: LaunchedApp, home: string): Promise<void> {
  const before = processesOf(home);
  await desktop.clickTray('Quit Vextal Tarrowind');
  // Two lists are joined: processes that belong to the home now, and those from before the quit
  // whose number is still in /proc. The second catches one that lives on but can no longer be
  // assigned to the home.
  const left = () => [...processesOf(home), ...[...before].filter(([pid]) => existsSync(`/proc/${pid}`))];
  await expect.poll(left).toEqual([]);
}

async function expectNothingInTheClear(standIn: StandIn, home: string): Promise<void> {
  // The agents' hooks read the sign-in there.
  const tokenFile = '.config/vextal/token.json';
  const { access_token, refresh_token } = JSON.parse(readFileSync(join(home, tokenFile), 'utf8'));
  // Each token has to be in exactly one file; an empty list would fail as well, as the hooks could
  // not sign in then.
  for (const token of [access_token, refresh_token]) expect(filesWith(home, token)).toEqual([tokenFile]);
  // The service knows the lease of each phone command, so they are read there and then searched
  // for like the model key.
  const leases = (await standIn.read('phoneCommands')).map(({ lease_token }) => lease_token);
  for (const secret of [MODEL_KEY, ...leases]) expect(filesWith(home, secret)).toEqual([]);

  // The agents keep their own conversations.
  const ours = (text: string) => filesWith(home, text).filter((file) => !/^\.(claude|codex)\//.test(file));
  // The private note is not among these texts, because the test itself wrote it into the checkout.
  for (const task of Object.values(TASKS)) expect(ours(task)).toEqual([]);
  // A turn's context outlives a restart, and the service's answer repeats the prompt.
  expect(ours(PROMPT).filter((file) => !file.startsWith('.config/vextal/resolve-runs/'))).toEqual([]);
  expect(filesWith(join(home, 'tmp'), '')).toEqual([]);
}
