import { networkInterfaces } from 'node:os';
import { defineConfig } from 'vitest/config';

if (process.env.HOME !== '/home/user' || Object.keys(networkInterfaces()).some((name) => name !== 'lo')) {
  throw new Error('The real agents run only shut in: use `npm run test:real-agents`.');
}

export default defineConfig({
  test: {
    include: ['tests/real-agents/*.real.ts'],
    globalSetup: ['packages/shared/testing/folder-of-the-run.ts'],
    setupFiles: ['packages/shared/testing/isolate-each-test.ts'],
    pool: 'forks',
    testTimeout: 600_000,
    expect: { poll: { timeout: 60_000, interval: 50 } },
  },
});
