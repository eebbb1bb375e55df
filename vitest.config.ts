import { existsSync, globSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { defaultExclude, defineConfig } from 'vitest/config';
import { BaseSequencer, type ProjectConfig, type TestSpecification } from 'vitest/node';

/** Large files run first. These take long though they are small, and would else keep a whole run waiting at its end. */
const LONG = /\/(journeys|workflows|kills|marketplace|stand-ins)\/|crash|whole-way|single-instance|in-the-app|no-loss/;

// With every core at work, threads that wake each other for each small read take a fifth of the time.
process.env.UV_THREADPOOL_SIZE ??= '1';
// Larger pages of memory save a tenth of it, most of all where tests start many processes.
process.env.GLIBC_TUNABLES ??= 'glibc.malloc.hugetlb=1';

const isLong = ({ moduleId }: TestSpecification) => LONG.test(moduleId);

class LongOnesSoon extends BaseSequencer {
  /** A process that is at work goes on to the next file only if that is of the same project. */
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    return [...Map.groupBy(sorted, ({ project }) => project).values()].flatMap(longOnesSoon);
  }
}

/** Long ones start many processes, which hold each other up unless other work runs in between. */
function longOnesSoon(files: TestSpecification[]): TestSpecification[] {
  const [long, others] = [files.filter(isLong), files.filter((file) => !isLong(file))];
  return [
    ...long.flatMap((file, index) => [file, ...others.slice(2 * index, 2 * index + 2)]),
    ...others.slice(2 * long.length),
  ];
}

/** How a test runs, in whichever project. */
const EACH_TEST: ProjectConfig = {
  setupFiles: ['packages/shared/testing/isolate-each-test.ts', 'packages/shared/testing/keep-off-desktop.ts'],
  // Processes, not threads: each needs its own environment, umask and working directory.
  pool: 'forks',
  // Each start of a process copies what memory this one has touched, so a small nursery makes it cheaper. At its
  // full size from the start, it is emptied half as often.
  execArgv: ['--single-threaded', '--min-semi-space-size=4', '--max-semi-space-size=4'],
  isolate: false,
  // Node's own way with imports. Vitest's would look each one up anew at every use.
  deps: { interopDefault: false },
  // These end what hangs. On a busy machine a sound test may take a hundred times as long as on an idle one.
  testTimeout: 600_000,
  hookTimeout: 300_000,
  expect: { poll: { timeout: 120_000, interval: 20 } },
  restoreMocks: true,
};

const ALL = '{app,bench,packages,platform,scripts,stand-ins,tests}/**/*.test.{ts,tsx}';

/** Here everything hangs on how disks behave, which other systems' do otherwise. */
const AT_THE_MERCY_OF_DISKS = 'packages/tarrowind-core/{integrations,memory}/**/*.test.ts';

/**
 * These put something in a module's place. In a shared process that can come too late: what an earlier file has left
 * running may load that module's users just before.
 */
const REPLACE_MODULES = globSync(ALL, { cwd: import.meta.dirname, exclude: ['**/node_modules'] }).filter((file) =>
  readFileSync(join(import.meta.dirname, file), 'utf8').includes('vi.mock('),
);

const RULES_OF_WINDOWS = ['ntfs-file-numbers', 'windows-renames'];

/** Runs those tests by one rule of Windows, and else by those of Linux: together the runs also cover a plain one. */
function underRuleOf(name: string, index: number) {
  const rule = pathToFileURL(join(import.meta.dirname, 'packages/shared/testing', `${name}.ts`));
  // So the rule also holds in the programs that a test starts.
  const env = {
    NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --import=${rule}`,
    SHARE_OF_RUN: `${index + 1}/${RULES_OF_WINDOWS.length}`,
  };
  return {
    test: {
      ...EACH_TEST,
      name,
      include: [AT_THE_MERCY_OF_DISKS],
      exclude: [...defaultExclude, ...REPLACE_MODULES],
      env,
    },
  };
}

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...EACH_TEST,
          name: 'plain',
          include: [ALL],
          exclude: [...defaultExclude, AT_THE_MERCY_OF_DISKS, ...REPLACE_MODULES],
        },
      },
      { test: { ...EACH_TEST, name: 'alone', include: REPLACE_MODULES, isolate: true } },
      ...RULES_OF_WINDOWS.map(underRuleOf),
    ],
    globalSetup: ['packages/shared/testing/folder-of-the-run.ts'],
    // A test often waits for the processes that it has started.
    maxWorkers: '100%',
    sequence: { sequencer: LongOnesSoon },
    env: {
      // Tests flush many thousand files, which takes minutes on a busy disk and proves nothing. A Mac has no such folder,
      // but its usual one has so long a path that hardly a socket fits below it.
      TMPDIR: ['/dev/shm', '/private/tmp'].find(existsSync) ?? tmpdir(),
      // Each test has a new home, in which the programs that it starts would be compiled all over again.
      NODE_COMPILE_CACHE: join(import.meta.dirname, 'build', 'compiled'),
    },
  },
});
