/*
 * Delivers an index to a main checkout and its linked worktree, then removes it from one after the
 * other, reading the exclude file that both share.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { temporaryFolder } from '@tarrowind/shared/testing/temporary-folder.ts';
import { expect, test } from 'vitest';
import { applyIndexDelivery, removeIndexDelivery } from './apply-delivery.ts';
import { planIndexDelivery } from './plan-delivery.ts';

test('Git ignores what a worktree has of ours, and nothing any more once none has it', async () => {
  const { main, worktree } = checkoutWithWorktree(temporaryFolder());
  // Patterns start with a slash and the block's own marker lines with `#`, so this picks out
  // patterns alone. Without one, `match` gives null rather than an empty list.
  const ignored = () => readFileSync(join(main, '.git/info/exclude'), 'utf8').match(/^\/.*/gm);
  const cursorOnly = { detectedHosts: ['cursor'], agentsMdDelivery: false, paid: false };
  for (const ferylRoot of [main, worktree])
    await applyIndexDelivery(await planIndexDelivery({ ferylRoot, ...cursorOnly }));
  await removeIndexDelivery(main);
  expect(ignored()).toContain('/.cursor/rules/vextal-shared-memory.mdc');
  await removeIndexDelivery(worktree);
  expect(ignored()).toBeNull();
});
