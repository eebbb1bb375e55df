/*
 * Starts the `npm start` script as a real child process and judges it by what it prints, how it
 * exits and what its windows show. One helper waits for a script to end and gives back its whole
 * result; the other leaves the app running and gathers its output while the test goes on. Tests
 * read the checkout's folder, the control address and the sign-in command out of that output, so
 * the welcome's wording matters to them. Settings reach the children through `process.env`, which
 * is set afresh before each test and has to be ready before a child is started.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { discoverLocalModelServers } from '@tarrowind/core/agent/connections/discovery.ts';
import { catalogAddresses, managedCatalogBase } from '@tarrowind/core/integrations/releases/catalog-download.ts';
import { stageNativeMarketplace } from '@tarrowind/core/integrations/releases/native-marketplace.ts';
import { prepareNativeArtifact } from '@tarrowind/core/integrations/releases/prepare-artifact.ts';
import { isHeadless } from '@tarrowind/platform/desktop/create-desktop.ts';
import { DesktopDriver } from '@tarrowind/platform/desktop/testing/desktop-driver.ts';
import { lacksPrograms, startSessionBus } from '@tarrowind/platform/desktop/testing/private-session.ts';
import { standInProgram } from '@tarrowind/platform/desktop/testing/stand-in-program.ts';
import { TrayHost } from '@tarrowind/platform/desktop/testing/tray-host.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import { StandInAgent } from '@tarrowind/stand-ins/agents/testing/stand-in-agents.ts';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { addCliAgent, sendTask, taskIs } from '../app/testing/agent-steps.ts';
import { linkFolder, press } from '../app/testing/user-steps.ts';
import { RESTART_CODE, TRIAL_PROGRAM } from './trial/trial-app.ts';

const script = (name: string) => join(import.meta.dirname, name);

/**
 * Never rejects: a script that fails resolves as well, with its exit code beside what it printed,
 * so a test can compare all three at once.
 */
function run(name: string, args: string[], cwd?: string) {
  return new Promise<{ code: unknown; stdout: string; stderr: string }>((resolve) => {
    execFile(process.execPath, [script(name), ...args], { cwd }, (error, stdout, stderr) =>
      resolve({ code: error?.code ?? 0, stdout, stderr }),
    );
  });
}

/** Returns once the welcome has been printed. */
async function npmStart(env: NodeJS.ProcessEnv) {
  const start = spawn(process.execPath, [script('start.ts')], {
    env: { ...process.env, ...env },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Listened for straight after the spawn, so that an early exit is not missed. The cleanup and
  // the test can both await this one promise.
  const exited = once(start, 'exit');
  // Registered before the wait for the welcome, so that a start which never prints it is ended
  // too.
  onTestFinished(async () => {
    start.kill();
    await exited;
  });
  let said = '';
  start.stdout.on('data', (chunk) => {
    said += chunk;
  });
  // This text stands in the last line of the welcome, so once it has arrived, the lines above it
  // have too.
  await expect.poll(() => said).toContain('npm run hook');
  return { start, exited, said: () => said };
}

/** Lets a signal do what a screen's "Restart" does, and has the app say how it was started. */
function restartOnSignal(): string {
  // The module is loaded by each Node process that inherits the option, hence its check of
  // `argv[1]`. On SIGUSR2 the app ends by SIGTERM as usual, and the exit listener then puts the
  // restart code in place of the ordinary one.
  const file = join(temporaryFolder(), 'restart.mjs');
  writeFileSync(
    file,
    `if (process.argv[1] === ${JSON.stringify(TRIAL_PROGRAM)}) {
      console.log('app process', process.pid, process.argv.slice(2).join(' '), 'PATH=' + process.env.PATH);
      process.on('SIGUSR2', () => {
        process.on('exit', () => { process.exitCode = ${RESTART_CODE}; });
        process.kill(process.pid, 'SIGTERM');
      });
    }`,
  );
  // Options that were already set stay in front. A file URL writes a space as %20, where a plain
  // path with a space would be split into two options.
  return [process.env.NODE_OPTIONS, `--import=${pathToFileURL(file)}`].filter(Boolean).join(' ');
}

/** Leaves the trial's home as an install from the window does. */
async function installInClaudeCode(trial: string): Promise<void> {
  process.env.VEXTAL_STAND_IN = join(trial, 'stand-in.json');
  const home = join(trial, 'home');
  const artifact = await prepareNativeArtifact('claude-code', {
    catalogUrl: catalogAddresses(managedCatalogBase()).native,
  });
  await artifact.cleanup();
  const claude = new StandInAgent('claude', home, '.claude');
  // The marketplace goes first, because the install below names its plugin together with the
  // marketplace it comes from.
  await claude.run(['plugin', 'marketplace', 'add', await stageNativeMarketplace(home, artifact)]);
  await claude.run(['plugin', 'install', 'vextal@vextal-ai']);
}

// The folder's name is 15 characters taken 6 times, so 90, and a Unix socket's whole path may have
// only about 108 bytes.
beforeEach(() => {
  // So deep that the usual place is too long for a socket.
  process.env.VEXTAL_TRIAL_FOLDER = join(temporaryFolder(), 'a-deep-checkout'.repeat(6));
  process.env.XDG_RUNTIME_DIR = temporaryFolder();
  // Plays a setting of the person's own. If it leaked into the trial, files would turn up in the
  // home folder, which the first test expects to be empty at its end.
  process.env.XDG_CONFIG_HOME = join(homedir(), 'own-settings');
  // npm sets this when it runs the tests, and `start.ts` would resolve a relative `--home` against
  // it.
  delete process.env.INIT_CWD;
});

// Only a headless start prints a sign-in command with the real code in it; with a display the
// welcome has a placeholder there.
test.runIf(isHeadless())(
  "a newcomer without a display signs in and gets context, also after a restart, and nothing of the person's own is touched",
  async () => {
    const { start, exited, said } = await npmStart({ NODE_OPTIONS: restartOnSignal() });
    expect(said()).toContain('the windows run headless');
    expect(said()).toContain(`PATH=${AGENTS_FOLDER}:`);

    const approval = /curl -X POST (\S+)/.exec(said())![1]!;
    expect((await fetch(approval, { method: 'POST' })).ok).toBe(true);
    const checkout = /cd "(.+)"/.exec(said())![1]!;
    const context = async () => (await run('hook.ts', ['How do we handle refunds?'], checkout)).stdout;
    await expect.poll(said).toContain('You are signed in.');
    await expect.poll(context).toContain('Money is whole cents');

    // Each start of the app adds one such line. The slash is the beginning of the app's first
    // argument, a home folder, so a second match means that the app has come up again.
    const processes = () => [...said().matchAll(/app process (\d+) \//g)].map(([, pid]) => Number(pid));
    process.kill(processes()[0]!, 'SIGUSR2');
    await expect.poll(processes).toHaveLength(2);
    // Nobody signs in a second time, so this passes only if the sign-in outlived the restart.
    await expect.poll(context).toContain('Money is whole cents');

    await installInClaudeCode(process.env.VEXTAL_TRIAL_FOLDER!);
    expect(said()).toContain('follows-the-task');
    expect((await discoverLocalModelServers()).map(({ kind }) => kind)).toEqual(['ollama', 'lmstudio']);
    expect(await run('hook.ts', ['How do we handle refunds?'], checkout)).toMatchObject({
      code: 0,
      stderr: expect.stringContaining('Through the plugin in the stand-in claude'),
      stdout: expect.stringContaining('Money is whole cents'),
    });

    // The second start finds a status with another process's number, says so and ends with 0,
    // leaving the first one running.
    const second = await run('start.ts', []);
    expect([second.code, second.stdout]).toEqual([0, expect.stringContaining('already running')]);

    start.kill('SIGINT');
    // The pair is exit code and signal: the script ended by itself with 0 and was not cut off by
    // SIGINT.
    expect(await exited).toEqual([0, null]);
    expect((await run('hook.ts', ['Anybody there?'], checkout)).stderr).toContain('Tarrowind is not running');
    expect(readdirSync(homedir())).toEqual([]);
  },
);

test('a newcomer enables the preview, restarts, makes an agent and reads its answer, all in the windows', async () => {
  const desktop = new DesktopDriver(temporaryFolder());
  const { said } = await npmStart(desktop.env);
  const checkout = /cd "(.+)"/.exec(said())![1]!;
  const signIn = await desktop.page('onboarding.html');
  await press(signIn, 'Sign in with your browser');
  const code = await signIn.getByRole('code').first().innerText();
  // In place of the browser.
  await fetch(`${/control interface is (\S+)/.exec(said())![1]}/codes/${code}/approve`, { method: 'POST' });
  const setup = await desktop.page('setup.html');
  await press(setup, 'Set up remaining later');
  await linkFolder(desktop, 'Harbor Shop', checkout);
  await press(setup, 'Open Tarrowind');

  const before = await desktop.page('manager.html');
  await press(before, 'Agents');
  await press(before, 'Enable preview');
  await press(before, 'Restart Tarrowind');
  // Waited for before the next page is asked for, so that the steps below do not act on the window
  // of the app that is ending.
  await expect.poll(said).toContain('Tarrowind starts again.');

  const manager = await desktop.page('manager.html');
  await press(manager, 'Agents');
  await addCliAgent(desktop, 'Ann', 'Codex');
  await sendTask(manager, 'say: Money is **whole cents**.');
  await taskIs(manager, 'Completed');
  // The stars of the task's Markdown have become a `strong` element, so the answer is shown
  // formatted and not as raw text.
  expect(await manager.locator('.answer strong').textContent()).toBe('whole cents');
});

test.skipIf(lacksPrograms('dbus-daemon'))(
  "a link opens in the person's own browser, not in a new one of the trial's",
  async () => {
    const note = join(temporaryFolder(), 'home-of-the-browser');
    // Written under another name and then moved, so that the note, once it exists, is complete.
    standInProgram('xdg-open', `printf %s "$HOME" > ${note}.part && mv ${note}.part ${note}`);
    await startSessionBus();
    const panel = await TrayHost.start();
    await npmStart({});
    const link = async () => (await panel.readMenu()).find(({ label }) => /^Open vextal/.test(String(label)));
    await expect.poll(link).toBeDefined();
    await panel.clickItem((await link())!);
    await expect.poll(() => existsSync(note)).toBe(true);
    // The app itself runs with the trial's home; the person's is put back only while a link is
    // opened.
    expect(readFileSync(note, 'utf8')).toBe(homedir());
  },
);

test('a wrong option or a home that cannot be written gets one sentence', async () => {
  // A plain file in the place of a folder: making `.config` beneath it fails with ENOTDIR, whoever
  // runs the test.
  const file = join(temporaryFolder(), 'file');
  writeFileSync(file, '');
  expect(await run('start.ts', ['--hom'])).toMatchObject({
    code: 1,
    stderr: "Unknown option '--hom'. Usage: npm start [-- [--home <folder>] [--feryl] [--real-models]]\n",
  });
  expect(await run('start.ts', ['--home', file])).toMatchObject({
    code: 1,
    stderr: `The folder ${file} can't be written (ENOTDIR). Name another with --home.\n`,
  });
});
