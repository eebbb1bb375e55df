import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    include: ['{app,bench,packages,platform,scripts,stand-ins,tests}/**/*.test.{ts,tsx}'],
    globalSetup: ['app/windows/testing/pages-of-the-run.ts'],
    setupFiles: ['packages/shared/testing/isolate-each-test.ts'],
    // Processes, not threads: each needs its own environment, umask and working directory.
    pool: 'forks',
    testTimeout: 30_000,
    hookTimeout: 60_000,
    expect: { poll: { timeout: 10_000, interval: 20 } },
    restoreMocks: true,
  },
});
