/** The scan worker beside reading, parsing or compiling the same files; and the app's answers while it scans. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, globSync, readdirSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import type { Figure } from '../figure.ts';
import { fiveRuns, median, mediansInTurns, percentile } from '../measuring/samples.ts';
import { idleStatusTimes, statusTimesDuring } from '../measuring/status-latency.ts';
import {
  csharpFiles,
  goFile,
  madeFolder,
  pythonFile,
  realCorpus,
  SMALL_REPOSITORIES,
  TSCONFIG,
} from '../scanning/corpus.ts';
import { checkFacts } from '../scanning/known-facts.ts';
import { measuredRun, measuredScan, type Run } from '../scanning/measured-run.ts';
import { withStandIn } from '../with-stand-in.ts';

const program = (name: string) => join(import.meta.dirname, '..', 'scanning', name);
const TSC = join(import.meta.dirname, '..', '..', 'node_modules', 'typescript', 'bin', 'tsc');
/**
 * Drops the peak memory of a run, as mediansInTurns is to compare times alone.
 */
const msOf = (run: () => Promise<Run>) => async () => (await run()).ms;

export async function measure(): Promise<Figure[]> {
  // The facts are checked before anything is timed, as the speed of a scan means little if its
  // findings are wrong.
  for (const repository of SMALL_REPOSITORIES) await checkFacts(repository);
  const corpus = realCorpus();
  const large = madeFolder('go-large', 50_000, goFile);
  // The large folder is kept in a variable because the last figure scans it again while asking for
  // the status.
  const figures = [await besideLoop('Go', madeFolder('go-small', 5000, goFile)), await besideLoop('Go', large)];
  for (const count of [400, 1500]) {
    const csharp = madeFolder(`cs-${count}`, count, csharpFiles(corpus));
    figures.push(
      await besideLoop('C#, switch off', csharp, 'cs', false),
      await besideLoop('C#, switch on', csharp, 'cs'),
      await besideLoop('Python, switch on', madeFolder(`py-${count}`, count, pythonFile), 'py'),
    );
  }
  // Only the time is taken from these results, and their two memory figures are dropped. The real
  // packages and the large workspace further down keep all three.
  for (const components of [1, 200]) {
    const [time] = await besideCompiler(`${components} under one tsconfig`, workspaceOf(components), components);
    figures.push(time);
  }
  const [time] = await besideCompiler('40 with a tsconfig each', workspaceOf(40, true), 40);
  figures.push(time, ...(await besideCompiler('real packages', corpus, 7)));
  figures.push(...(await besideCompiler('many of them under one tsconfig', largeWorkspace(corpus), 12)));
  return [...figures, await answersDuringScan(large)];
}

async function besideLoop(
  what: string,
  folder: string,
  language?: 'cs' | 'py',
  polyglot = Boolean(language),
): Promise<Figure> {
  // Without a language the scan is held against reading the files, with one against parsing them.
  // The last parameter follows the language unless it is given, which is how the C# files are also
  // scanned with the switch off.
  const [value, bare] = await mediansInTurns(
    3,
    msOf(() => measuredScan(folder, polyglot ? 1 : 0, polyglot)),
    msOf(() => measuredRun([program('bare-loops.ts'), folder, language ?? ''])),
  );
  return {
    name: `${what}, ${pace(folder, value)}`,
    unit: 'ms',
    value,
    reference: { name: language ? 'parsing each file' : 'reading each file', value: bare },
    aim: { times: language ? 1.3 : 2 },
  };
}

async function besideCompiler(what: string, folder: string, components: number): Promise<[Figure, ...Figure[]]> {
  const scan = await measuredScan(folder, components);
  const checks: Run[] = [];
  // Finds a tsconfig at the root as well as in subfolders. There must be at least one, or the
  // maximum below has no values to choose from.
  for (const tsconfig of globSync(join(folder, '**/tsconfig.json'))) {
    checks.push(await measuredRun([TSC, '-p', tsconfig, '--noEmit', '--singleThreaded']));
  }
  // The compilers run one after another, so their times add up while their memory does not: runs
  // of 3 s with 300 MB and 5 s with 500 MB make 8 s and 500 MB.
  const ms = checks.reduce((sum, check) => sum + check.ms, 0);
  return [
    {
      name: `TypeScript, ${what}, ${pace(folder, scan.ms)}`,
      unit: 'ms',
      value: scan.ms,
      reference: { name: 'tsc --singleThreaded', value: ms },
      aim: { times: 1.1 },
    },
    {
      name: 'peak memory of worker and compiler',
      unit: 'MB',
      value: scan.peakMegabytes,
      reference: { name: 'what a laptop can spare', value: 2048 },
      aim: { times: 1 },
    },
    {
      name: '… beside the compiler alone',
      unit: 'MB',
      value: scan.peakMegabytes,
      reference: { name: 'tsc --singleThreaded', value: Math.max(...checks.map((check) => check.peakMegabytes)) },
    },
  ];
}

/** A thousand scripts that call each other, spread over so many packages. */
function workspaceOf(components: number, withOwnTsconfigs = false): string {
  // Deals the files out in turn: with 40 packages, file 205 lands in p5.
  const pathOf = (index: number) => `p${index % components}/f${index}.ts`;
  const folder = madeFolder(`ts-${components}`, 1000, (index) => {
    const step = (number: number) =>
      `export function step${number}(rows: number[]): string { return rows.map((row) => next.step${number}([row])).join(); }\n`;
    const steps = Array.from({ length: 20 }, (_, number) => step(number)).join('');
    // Each file imports the one at half its index, so 205 calls 102, which calls 51, and most
    // imports cross from one package to another. File 0 imports itself, which ends the chain.
    return [pathOf(index), `import * as next from '../${pathOf(Math.floor(index / 2))}';\n${steps}`];
  });
  const packages = Array.from({ length: components }, (_, index) => `p${index}/`);
  writeFiles(folder, Object.fromEntries(packages.map((path) => [`${path}package.json`, '{}'])));
  // The empty path stands for the root, giving one tsconfig over all packages in place of one in
  // each.
  const tsconfigs = (withOwnTsconfigs ? packages : ['']).map((path) => [`${path}tsconfig.json`, TSCONFIG]);
  writeFiles(folder, Object.fromEntries(tsconfigs));
  return folder;
}

/** Some 12,000 scripts: more than one program can hold in the memory that a scan may take. */
function largeWorkspace(corpus: string): string {
  const folder = join(homedir(), 'ts-large');
  for (const name of ['effect', 'viem', 'three']) {
    // Three packages copied four times make the twelve components that measure names for this
    // folder.
    for (const copy of [1, 2, 3, 4]) {
      cpSync(join(corpus, 'packages', name), join(folder, `${name}${copy}`), { recursive: true });
      rmSync(join(folder, `${name}${copy}`, 'tsconfig.json'));
    }
  }
  writeFiles(folder, { 'tsconfig.json': TSCONFIG });
  return folder;
}

function pace(folder: string, ms: number): string {
  // Counts whatever lies in the folder, package.json and tsconfig.json included. For 5000 files in
  // 2000 ms the rate is 5000 × 1000 / 2000 = 2,500/s.
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const megabytes = files.reduce((sum, file) => sum + statSync(join(file.parentPath, file.name)).size, 0) / 2 ** 20;
  const count = (number: number) => Math.round(number).toLocaleString('en-US');
  return `${count(files.length)} files (${count((files.length * 1000) / ms)}/s, ${((megabytes * 1000) / ms).toFixed(1)} MB/s)`;
}

function answersDuringScan(folder: string): Promise<Figure> {
  return withStandIn(async () => {
    const engine = fork(program('scanning-engine.ts'));
    const ended = once(engine, 'exit').then(() => Promise.reject(new Error('The engine ended; its message is above.')));
    // Without the race, an engine that dies would leave the measurement waiting forever for a
    // message.
    const answer = () => Promise.race([once(engine, 'message'), ended]);
    try {
      // The first message tells that the engine is up, and only after it may the idle times be
      // taken.
      await answer();
      const idle = median(await fiveRuns(async () => percentile(await idleStatusTimes(), 0.99)));
      const scanOnce = () => {
        // The listener is added in the same turn as the send, before any reply can be handled, so
        // the answer cannot be missed.
        engine.send(folder);
        return answer();
      };
      return {
        name: 'status.get, p99, beside scan, upload and watching of 50,000 files',
        runsMs: await fiveRuns(async () => percentile(await statusTimesDuring(scanOnce), 0.99)),
        reference: { name: 'the idle app', value: idle },
        aim: { ms: 10 },
      };
    } finally {
      // This exit rejects the promise above too, but the races have already attached to it, so it
      // does not show up as an unhandled rejection.
      engine.kill();
    }
  });
}
