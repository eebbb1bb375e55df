import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

/** Large files run first. These take long though they are small, and would else keep a whole run waiting at its end. */
const LONG = /\/(journeys|workflows|kills|stand-ins)\/|crash|whole-way|single-instance|in-the-app|no-loss/;

// With every core at work, threads that wake each other for each small read take a fifth of the time.
process.env.UV_THREADPOOL_SIZE ??= '1';
// Larger pages of memory save a tenth of it, most of all where tests start many processes.
process.env.GLIBC_TUNABLES ??= 'glibc.malloc.hugetlb=1';

class LongOnesSoon extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files);
    const isLong = ({ moduleId }: TestSpecification) => LONG.test(moduleId);
    const [long, others] = [sorted.filter(isLong), sorted.filter((file) => !isLong(file))];
    // Long ones start many processes, which hold each other up unless other work runs in between.
    return [
      ...long.flatMap((file, index) => [file, ...others.slice(2 * index, 2 * index + 2)]),
      ...others.slice(2 * long.length),
    ];
  }
}

export default defineConfig({
  test: {
    include: ['{app,bench,packages,platform,scripts,stand-ins,tests}/**/*.test.{ts,tsx}'],
    globalSetup: ['packages/shared/testing/folder-of-the-run.ts'],
    setupFiles: ['packages/shared/testing/isolate-each-test.ts'],
    // Processes, not threads: each needs its own environment, umask and working directory.
    pool: 'forks',
    // A test often waits for the processes that it has started.
    maxWorkers: '100%',
    // Each start of a process copies what memory this one has touched, so a small nursery makes it cheaper. At its
    // full size from the start, it is emptied half as often.
    execArgv: ['--single-threaded', '--min-semi-space-size=4', '--max-semi-space-size=4'],
    isolate: false,
    // Node's own way with imports. Vitest's would look each one up anew at every use.
    deps: { interopDefault: false },
    sequence: { sequencer: LongOnesSoon },
    // These end what hangs. On a busy machine a sound test may take a hundred times as long as on an idle one.
    testTimeout: 600_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 120_000, interval: 20 } },
    restoreMocks: true,
    env: {
      // Tests flush many thousand files, which takes minutes on a busy disk and proves nothing.
      TMPDIR: existsSync('/dev/shm') ? '/dev/shm' : tmpdir(),
      // Each test has a new home, in which the programs that it starts would be compiled all over again.
      NODE_COMPILE_CACHE: join(import.meta.dirname, 'build', 'compiled'),
    },
  },
});
