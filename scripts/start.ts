/** `npm start`: the app, with the stand-in of the service unless `VEXTAL_API_URL` names a real one. */
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { isHeadless } from '@tarrowind/platform/desktop/create-desktop.ts';
import type { LoginStart } from '@tarrowind/shared/app-records/account.ts';
import { tarrowindStatus } from '@tarrowind/shared/control-socket/calls.ts';
import { resetTarrowindClientCache, tarrowindRequest } from '@tarrowind/shared/control-socket/client.ts';
import { tarrowindSocketPath } from '@tarrowind/shared/control-socket/socket-path.ts';
import type { DaemonStatus } from '@tarrowind/shared/control-socket/status.ts';
import { errorCode, errorMessage } from '@tarrowind/shared/errors.ts';
import { ensureFolder } from '@tarrowind/shared/files/ensure-folder.ts';
import { replaceFile } from '@tarrowind/shared/files/writing/replace-file.ts';
import { writeCleanCursor } from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { withWindowsAgents } from '@tarrowind/stand-ins/agents/homes/windows-agents.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import { buildApp } from './build-app.ts';
import { buildPages } from './build-pages.ts';
import { packRuntime } from './pack-runtime.ts';
import { ensureDemoCheckouts } from './trial/demo-checkouts.ts';
import { ensureDemoMemories } from './trial/demo-memories.ts';
import { environmentWithHome } from './trial/home-environment.ts';
import { ensureStandIn, STAND_IN_FILE, type TrialStandIns } from './trial/local-service.ts';
import { TrialApp } from './trial/trial-app.ts';
import { SOCKET_NOTE, trialPath } from './trial/trial-folder.ts';

/**
 * Has to stand above the `try`, which calls `readChoices` while the module is still loading.
 * Functions further down can be called by then, but a `const` could not be read yet.
 */
const USAGE = 'Usage: npm start [-- [--home <folder>] [--feryl] [--real-models]]';

try {
  process.exit(await start(readChoices()));
} catch (error) {
  console.error(errorMessage(error));
  process.exit(1);
}

/** Runs the app to its end, and answers its exit code. */
async function start({ home: chosen, feryl, realModels }: Choices): Promise<number> {
  // A value of nothing but spaces counts as unset.
  const realService = Boolean(process.env.VEXTAL_API_URL?.trim());
  const home = chosen ?? (realService ? homedir() : trialPath('home'));
  // Comes before the builds, so that a wrong folder is reported without waiting for them.
  await ensureWritable(home);
  // These do not need each other's results and run side by side; if one fails, the start fails.
  // The list of checkouts is empty outside the trial's home, which also leaves out the memories
  // and the hint about the hook.
  const [standIn, checkouts] = await Promise.all([
    realService ? undefined : ensureStandIn({ feryl, realModels }),
    home === trialPath('home') ? ensureDemoCheckouts(home) : [],
    buildApp(),
    buildPages(),
    packRuntime(),
  ]);
  if (home === trialPath('home')) writeCleanCursor(home);
  if (checkouts[0]) ensureDemoMemories(home, checkouts[0]);
  const ownAgents = environmentWithHome({ ...process.env, ...(standIn && { VEXTAL_STAND_IN: STAND_IN_FILE }) }, home);
  const withOthers = process.platform === 'win32' ? withWindowsAgents : withStandInAgents;
  // A trial never runs the person's own agents.
  const env = home === trialPath('home') ? withOthers(ownAgents, home) : ownAgents;
  // The path is worked out from the app's environment, which may differ from this process's own,
  // and is noted before the app starts.
  await replaceFile(SOCKET_NOTE, tarrowindSocketPath(env));

  // The stand-in lives in this process, which therefore stays until the app has sent its last and gone.
  const app = new TrialApp(env);
  const status = await firstStatus(env, () => app.pid === undefined);
  // An app that was already running may be the one that answers on the socket. Only when the
  // process numbers match is it the one started here, which gets the welcome. With no status at
  // all nothing is printed, and the exit code speaks for itself.
  if (status && status.pid === app.pid) {
    await welcome({ home, env, status, standIn, checkout: checkouts[0] });
    // Not awaited: it polls beside the app, and the `process.exit` above ends it if nobody ever
    // signs in.
    if (!status.auth.account_ready) void confirmSignIn(env);
  } else if (status) {
    console.log(`Tarrowind is already running (process ${status.pid}); it shows its window.`);
  }
  return app.exited;
}

interface Choices {
  home: string | undefined;
  /** The demo account is on the Feryl edition. */
  feryl: boolean;
  /** Providers and local model servers are the real ones, though the service is the stand-in. */
  realModels: boolean;
}

function readChoices(): Choices {
  try {
    const {
      home,
      feryl = false,
      'real-models': realModels = false,
    } = parseArgs({
      options: { home: { type: 'string' }, feryl: { type: 'boolean' }, 'real-models': { type: 'boolean' } },
    }).values;
    // An empty string is not `undefined`, so it would pass for a chosen home, and `.config` would
    // be made in the current folder.
    if (home === '') throw new Error('--home needs a folder');
    // npm runs scripts in the checkout's root and tells where the person stands.
    return { home: home && resolve(process.env.INIT_CWD ?? '.', home), feryl, realModels };
  } catch (cause) {
    // Keeps the text up to the first full stop that a space follows. For `--hom`, Node's longer
    // advice is cut to "Unknown option '--hom'", and the usage comes after it. A dot within a path
    // does not cut.
    throw new Error(`${errorMessage(cause).split(/\.\s/)[0]}. ${USAGE}`, { cause });
  }
}

async function ensureWritable(home: string): Promise<void> {
  try {
    await ensureFolder(join(home, '.config'));
    // A folder that exists already may still refuse writing, which creating it would not show.
    await access(join(home, '.config'), constants.W_OK);
  } catch (cause) {
    throw new Error(`The folder ${home} can't be written (${errorCode(cause)}). Name another with --home.`, { cause });
  }
}

/** The status of whichever app serves the socket, or nothing when ours ends before any does. */
async function firstStatus(env: NodeJS.ProcessEnv, hasEnded: () => boolean): Promise<DaemonStatus | undefined> {
  for (;;) {
    // Asked before the request, so that one more request is made after the app has ended. It may
    // have given way to another app, whose status is then still found.
    const isLastTry = hasEnded();
    resetTarrowindClientCache();
    const status = await tarrowindStatus({ env });
    if (status || isLastTry) return status;
    // There is no time limit: as long as the app lives without answering, this goes on asking.
    await sleep(100);
  }
}

/**
 * `standIn` is missing with a real service, and `checkout` outside the trial's home; the welcome
 * then leaves out the lines that need them.
 */
interface Running {
  home: string;
  env: NodeJS.ProcessEnv;
  status: DaemonStatus;
  standIn: TrialStandIns | undefined;
  checkout: string | undefined;
}

async function welcome(running: Running): Promise<void> {
  const { home, status, standIn, checkout } = running;
  const lines = [`Tarrowind ${status.daemon_version} is running. Ctrl+C ends it.`, `  Home folder  ${home}`];
  if (standIn) lines.push(`  Service      a stand-in with a demo account; its control interface is ${standIn.control}`);
  if (standIn) lines.push('  Phone        "npm run phone" in another terminal');
  if (standIn && standIn.models !== 'real') {
    lines.push(
      '  Models       stand-ins (--real-models leaves them out). Add a local model, or a provider with any key,',
      '               and choose "follows-the-task": it obeys lines like "say: hello" and "write: a.md = text"',
    );
  }
  // Without a window to show a code, the hint starts the sign-in itself and can print the finished
  // command. With a display the code is known only once the window shows it.
  if (isHeadless()) lines.push('', 'There is no display, so the windows run headless.', ...(await signInHint(running)));
  else if (standIn && !status.auth.account_ready) {
    // By "curl", PowerShell understands a command of its own.
    const curl = process.platform === 'win32' ? 'curl.exe' : 'curl';
    lines.push(
      '',
      'Sign in from the window. If no browser opens, approve the code that it shows from another terminal:',
      `  ${curl} -X POST ${standIn.control}/codes/<the code>/approve`,
    );
  }
  if (checkout) {
    lines.push('', 'Once signed in, see what a coding agent would read:');
    lines.push(`  cd "${checkout}"`, '  npm run hook -- "How do we handle refunds?"');
  }
  // Printed in one piece after the hint has been fetched, so that no other output of this process
  // falls between the lines.
  console.log(lines.join('\n'));
}

async function signInHint({ env, status, standIn }: Running): Promise<string[]> {
  if (status.auth.account_ready) return ['You are signed in.'];
  // This begins a real sign-in, whose code then stands in the hint. No answer becomes advice in
  // the welcome, and the app goes on running.
  const login = await tarrowindRequest<LoginStart>('login.start', {}, { env });
  if (!login) return ['The service did not start a sign-in. Check its address and start again.'];
  return standIn
    ? ['Sign in from another terminal:', `  curl -X POST ${standIn.control}/codes/${login.user_code}/approve`]
    : [`Sign in with the code ${login.user_code} in any browser:`, `  ${login.verification_uri_complete}`];
}

async function confirmSignIn(env: NodeJS.ProcessEnv): Promise<void> {
  // Sleeps first, since the caller has just seen that nobody is signed in. A missing status, as
  // while the app restarts, counts as not signed in, so the loop outlasts a restart.
  do {
    await sleep(1000);
    resetTarrowindClientCache();
  } while (!(await tarrowindStatus({ env }))?.auth.account_ready);
  console.log('You are signed in.');
}
