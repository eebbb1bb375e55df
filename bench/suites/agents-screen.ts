/** What the Agents screen costs in a minute while it is open and no task runs. */

import { existsSync, readFileSync } from 'node:fs';
import { mkdir, realpath, symlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { AGENTS_FOLDER } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { AUTOSTART_ARGUMENT } from '../../app/shell/start-at-login/registration.ts';
import { addCliAgent, enablePreview } from '../../app/testing/agent-steps.ts';
import { launchApp } from '../../app/testing/launch-app.ts';
import { press } from '../../app/testing/user-steps.ts';
import { buildPages } from '../../scripts/build-pages.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import type { Figure } from '../figure.ts';
import { withStandIn } from '../with-stand-in.ts';

const MINUTE_MS = 60_000;
/**
 * 60,000 / 1,800 is 33.3, so 33 whole ticks.
 */
const TICKS_A_MINUTE = Math.floor(MINUTE_MS / 1_800);
const ALLOWED_REQUESTS = 20;
/** For the work that follows the showing of the screen. */
const PAUSE_MS = 3_000;

export async function measure(): Promise<Figure[]> {
  await Promise.all([buildPages(), packRuntime(), enablePreview(homedir())]);
  return withStandIn(idleMinute);
}

/**
 * Sets up a project and one agent through the real screens, lets the app settle, and then counts
 * for a minute without touching it. It needs a fresh home: making the folder or the link a second
 * time would throw.
 */
async function idleMinute(standIn: StandInControl): Promise<Figure[]> {
  await mkdir(join(homedir(), 'shop'));
  // The service's project and the later link to it both get this one resolved path, so they agree
  // even where the home is reached through a symbolic link.
  const cwd = await realpath(join(homedir(), 'shop'));
  const project = await standIn.seed('projects', { name: 'shop', local_paths: [cwd] });

  await mkdir(join(homedir(), '.local', 'bin'), { recursive: true });
  await symlink(join(AGENTS_FOLDER, 'codex'), join(homedir(), '.local', 'bin', 'codex'));

  // Launched as a trial, it keeps the key of its protected storage in this home.
  const app = launchApp({ home: homedir(), args: [AUTOSTART_ARGUMENT], installation: {} });
  try {
    await app.desktop.clickTray('Open Agents / running tasks…');
    const manager = await app.desktop.page('manager.html');
    await manager.getByText('Create your first agent').waitFor();
    // The arguments are written into the script as a JSON array and spread there, as in
    // `linkProject(...["/home/shop","a","p"])`, so quotes or backslashes in a path cannot break
    // it.
    await manager.evaluate(`tarrowind.linkProject(...${JSON.stringify([cwd, standIn.demo.accountId, project.id])})`);
    await press(manager, 'Refresh');
    await manager.getByText('tasks at once on this computer').waitFor();
    await addCliAgent(app.desktop, 'Builder', 'Codex');
    await press(manager, '← Agents');
    await sleep(PAUSE_MS);

    // Cleared only after the setup and the pause, so that the requests of linking and adding the
    // agent do not count.
    await standIn.clearRequests();
    // The logs are not emptied as the requests are, so the starts up to now are taken off
    // afterwards.
    const programsBefore = programsStarted();
    await sleep(MINUTE_MS);
    const asked = await standIn.requests();
    return [
      {
        name: 'service requests in a minute with Agents open',
        unit: 'requests',
        value: asked.length,
        reference: { name: 'what is allowed', value: ALLOWED_REQUESTS },
        aim: { times: 1 },
      },
      {
        name: 'CLIs started in that minute',
        unit: 'wakes',
        value: programsStarted() - programsBefore,
        reference: { name: 'ticks of the poll', value: TICKS_A_MINUTE },
        aim: { times: 0.5 },
      },
    ];
  } finally {
    await app.stop();
  }
}

/**
 * Counts the starts in the logs of the three CLIs. A log that does not exist counts as no starts.
 * Each line is a JSON record, and the last piece of the split is dropped: it is empty after a
 * final newline, which `JSON.parse` would refuse, or else a line still being written.
 */
function programsStarted(): number {
  const logs = ['.codex', '.claude', '.cursor'].map((folder) => join(homedir(), folder, 'stand-in.log'));
  const lines = logs.filter(existsSync).flatMap((log) => readFileSync(log, 'utf8').split('\n').slice(0, -1));
  return lines.filter((line) => JSON.parse(line).event === 'start').length;
}
