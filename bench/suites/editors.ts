/** What the safety of Cursor's and Antigravity's updates costs, and what the app's other work feels of them. */
import { mkdirSync, mkdtempSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as sleep } from 'node:timers/promises';
import type { IdeHostId } from '@tarrowind/core/integrations/releases/artifact-allowlist.ts';
import { quickManager } from '@tarrowind/core/integrations/testing/quick-manager.ts';
import { inspect } from '@tarrowind/core/integrations/testing/test-manager.ts';
import { codingAgentNames } from '@tarrowind/shared/coding-agents.ts';
import { watchEffects } from '@tarrowind/shared/files/disk.ts';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import * as antigravity from '@tarrowind/stand-ins/agents/homes/antigravity-plugins.ts';
import * as cursor from '@tarrowind/stand-ins/agents/homes/cursor-plugins.ts';
import { withStandInAgents } from '@tarrowind/stand-ins/agents/search-path.ts';
import type { StandInControl } from '@tarrowind/stand-ins/service/testing/stand-in-control.ts';
import { packRuntime } from '../../scripts/pack-runtime.ts';
import { Scene } from '../context/scene.ts';
import type { Figure } from '../figure.ts';
import { median, mediansInTurns, repeat, timed } from '../measuring/samples.ts';
import { statusTimesDuring } from '../measuring/status-latency.ts';
import { withStandIn } from '../with-stand-in.ts';

const FILES = 19;
/**
 * 32 characters times 128 make 4096 bytes.
 */
const TEXT = '// A line of a bundled program.\n'.repeat(128);
const DATABASE_MB = 500;
const IDLE_MS = 1000;

/**
 * Read once, before HOME is changed: homedir() follows HOME, so asking later would put each new
 * home inside the one before.
 */
const benchHome = homedir();
const newFolder = () => mkdtempSync(join(benchHome, 'run-'));

export async function measure(): Promise<Figure[]> {
  // These name settings folders outright and would win over the new homes, so they are removed to
  // let HOME alone decide.
  for (const name of ['XDG_CONFIG_HOME', 'CODEX_HOME', 'CLAUDE_CONFIG_DIR']) delete process.env[name];
  const figures = [await update('cursor'), await update('antigravity'), await inspection()];
  process.env.HOME = benchHome;
  return [...figures, await withStandIn(statusDuringAnUpdate)];
}

/**
 * Fills a small plugin up to 19 files; one that already has as many gets none. The version stands
 * in each added file, so an update from 0.9.0 to 1.0.0 has to change them all.
 */
function pluginOf(hostId: IdeHostId, version: string): Record<string, string> {
  const files = (hostId === 'cursor' ? cursor.smallCursorPlugin : antigravity.smallAntigravityPlugin)(version);
  for (let n = Object.keys(files).length; n < FILES; n++) files[`dist/hooks/hook-${n}.js`] = `// ${version}\n${TEXT}`;
  return files;
}

/** Moves this process into a new home that has 0.9.0, and gives a manager for which 1.0.0 is published. */
function managerInNewHome(hostId: IdeHostId) {
  const [home, pluginDirectory] = [newFolder(), join(newFolder(), 'plugin')];
  // Changes the whole process, so two managers cannot work side by side unless HOME is set again
  // before each is used.
  process.env.HOME = home;
  writeFiles(pluginDirectory, pluginOf(hostId, '1.0.0'));
  if (hostId === 'cursor') {
    cursor.writeCleanCursor(home);
    cursor.writeInstalledCursorPlugin(home, { files: pluginOf(hostId, '0.9.0') });
  } else {
    antigravity.writeCleanAntigravity(home);
    antigravity.writeInstalledAntigravityPlugin(home, 'managed-ide', pluginOf(hostId, '0.9.0'));
  }
  const program = hostId === 'cursor' ? hostId : undefined;
  return quickManager({ hostId, program, release: { version: '1.0.0', pluginDirectory } });
}

async function update(hostId: IdeHostId): Promise<Figure> {
  // Every round updates a fresh home. Inspecting and planning come before the clock, so the time
  // is that of applying the plan alone.
  async function timeOne(): Promise<number> {
    const manager = managerInNewHome(hostId);
    await manager.inspectAll();
    const plan = await manager.prepareUpdatePlan(hostId);
    return timed(async () => {
      // applyPlan reports a failure in its result, so an update that failed would otherwise count
      // as a quick one.
      const { error } = await manager.applyPlan(plan);
      if (error) throw new Error(error);
    });
  }
  // A first update, whose time is dropped, counts the flushes. The watcher is removed before the
  // measuring, so the number stays fixed as the amount of work for writeAndFlush.
  let flushes = 0;
  watchEffects(({ kind }) => void (kind === 'flush' && flushes++));
  await timeOne();
  watchEffects();
  const [value, bare] = await mediansInTurns(7, timeOne, () => timed(() => writeAndFlush(flushes)));
  return {
    name: `update of ${FILES} files in ${codingAgentNames[hostId]}`,
    unit: 'ms',
    value,
    reference: { name: `${flushes} flushed writes`, value: bare },
    aim: { times: 1.5 },
  };
}

async function writeAndFlush(times: number): Promise<void> {
  const folder = newFolder();
  for (let n = 0; n < times; n++) {
    // The file is closed at the end of each turn of the loop, even after an error. The wx flag
    // refuses a file that exists, so each write makes a new one.
    await using file = await open(join(folder, String(n)), 'wx');
    await file.writeFile(TEXT);
    await file.sync();
  }
}

async function inspection(): Promise<Figure> {
  // Prepares its home and database once, before any timing, and returns the part that is repeated.
  function inspectionBeside(megabytes: number) {
    const manager = managerInNewHome('cursor');
    const home = homedir();
    cursor.writeRetiredImport(home, { active: true });
    fillDatabase(join(home, cursor.CURSOR_PATHS.database), megabytes);
    return () => {
      // Both homes are prepared before the first round and then used in turns, so HOME has to be
      // set back to this one each time.
      process.env.HOME = home;
      return timed(async () => {
        const { cursorBackendImportActive } = await inspect(manager, 'cursor');
        if (!cursorBackendImportActive) throw new Error('The database was not read, so the time says nothing.');
      });
    };
  }
  const [value, empty] = await mediansInTurns(25, inspectionBeside(DATABASE_MB), inspectionBeside(0));
  return {
    name: `inspection with a state.vscdb of ${DATABASE_MB} MB`,
    unit: 'ms',
    value,
    reference: { name: 'with an empty one', value: empty },
    aim: { times: 2 },
  };
}

/** Many rows, with keys on both sides of the one that is asked for: only a search by the index is quick. */
function fillDatabase(path: string, megabytes: number): void {
  using database = new DatabaseSync(path);
  // One transaction without a journal makes filling quick. A failure halfway could not be rolled
  // back, which matters little for a file made for this run.
  database.exec('PRAGMA journal_mode = OFF; BEGIN');
  const insert = database.prepare('INSERT INTO ItemTable VALUES (?, zeroblob(2000))');
  // 500 rows of 2000 bytes are 1 MB, so 500 MB take 250,000 rows. With 0 the table gets no rows
  // and the size check below always passes.
  for (let row = 0; row < megabytes * 500; row++) insert.run(`${row % 2 ? 'chat' : 'workbench'}.${row}`);
  // Has to come before the size is read, since pages may wait in memory until the commit.
  database.exec('COMMIT');
  if (statSync(path).size < megabytes * 1e6) throw new Error('The database is smaller than the figure says.');
}

async function statusDuringAnUpdate(standIn: StandInControl): Promise<Figure> {
  await packRuntime();
  Object.assign(process.env, withStandInAgents(process.env));
  const home = join(benchHome, 'busy-home');
  mkdirSync(home);
  cursor.writeCleanCursor(home);
  const scene = await Scene.open(standIn, home, 1);
  try {
    await scene.probe('installInCursor');
    let minor = 0;
    const runs = await repeat(3, async () => {
      // Publishes 1.1.0, 1.2.0 and 1.3.0 in turn, so that each round has a newer version to move
      // to.
      await standIn.publishPlugin({ host: 'cursor', version: `1.${++minor}.0` });
      // The idle times are taken in every round just before its update, so a slow drift of the
      // machine touches both sides.
      const idle = await statusTimesDuring(() => sleep(IDLE_MS));
      return { idle, busy: await statusTimesDuring(() => scene.probe('updateCursor')) };
    });
    return {
      name: 'status.get during an update of Cursor',
      unit: 'ms',
      value: median(runs.flatMap(({ busy }) => busy)),
      reference: { name: 'idle', value: median(runs.flatMap(({ idle }) => idle)) },
      aim: { times: 2 },
    };
  } finally {
    // Closes the scene even when an update fails, so that the engine does not outlive the figure.
    await scene.close();
  }
}
