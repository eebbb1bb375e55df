/*
 * Checks which folders are watched for a given set of choices, first with made-up paths and then
 * in a Git worktree made for the test.
 */
import { homedir } from 'node:os';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { claudeMemoryFolder } from '@tarrowind/stand-ins/agents/homes/agent-homes.ts';
import { expect, test } from 'vitest';
import { choicesFrom } from '../store/state.ts';
import { watchedFolders } from './watched-folders.ts';

test('only the folders of what is included are watched', async () => {
  const watched = (choices: object) =>
    watchedFolders({ home: '/h', ferylRoot: '/h/shop', projectId: null }, choicesFrom(choices));
  // With no choices stored, Claude's memories are watched and those of Codex are not, yet the
  // plans of Codex and Cursor are: these follow plansEnabled alone.
  expect(await watched({})).toEqual([
    '/h/.claude/plans',
    '/h/.claude/projects/-h-shop/memory',
    '/h/.codex/plans',
    '/h/.cursor/plans',
    '/h/shop/.cursor/plans',
  ]);
  const hosts = { claude: { included: false }, codex: { included: true } };
  expect(await watched({ hosts, plansEnabled: false })).toEqual(['/h/.codex/memories', '/h/.codex/memories_v2']);
  const antigravity = { claude: { included: false }, antigravity: { included: true } };
  // The list is sorted by character code, in which a hyphen comes before a slash, so the plain
  // antigravity folder is last.
  expect(await watched({ hosts: antigravity, plansEnabled: false })).toEqual([
    '/h/.gemini/antigravity-cli/knowledge',
    '/h/.gemini/antigravity-ide/knowledge',
    '/h/.gemini/antigravity/knowledge',
  ]);
});

// Claude's memory folder is named after a checkout's path, so the worktree's own path would not
// lead to the memories kept for the main one.
test("in a worktree, the main checkout's memory is watched", async () => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  const watched = await watchedFolders({ home: homedir(), ferylRoot: worktree, projectId: null }, choicesFrom({}));
  expect(watched).toContain(claudeMemoryFolder(homedir(), main));
});
