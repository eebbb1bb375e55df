/*
 * Runs repairStaleBinding on real folders below the home directory. A refusal must leave the
 * folder without a file, and a write that fails must come back as a result with its error text.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { readFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { expect, test } from 'vitest';
import { repairStaleBinding } from './stale-binding.ts';
import { folderAtHome } from './testing/folders.ts';

const binding = { account_id: 'a', project_id: 'gone' };
const match = { project_id: 'new', project_name: 'New', account_id: 'a', reason: 'git-remote', hasGitRemote: true };

// The first three rows each spoil one field of a match that would otherwise be taken. The last row
// leaves the match whole, but 'new' is not among the known projects, so it counts as incomplete.
test.each([
  ['low-confidence-match', { reason: 'local-path' }, ['new']],
  ['incomplete-match', { account_id: null }, ['new']],
  ['account-mismatch', { account_id: 'b' }, ['new']],
  ['binding-current', { project_id: 'gone' }, []],
  ['project-still-exists', {}, ['gone', 'new']],
  ['incomplete-match', {}, []],
])('leaves a binding alone: %s', async (reason, changes, known) => {
  const bindingRoot = folderAtHome('app');
  const suspect = { bindingRoot, binding, resolved: { ...match, ...changes }, knownProjectIds: new Set(known) };
  expect(await repairStaleBinding(suspect)).toEqual({ repaired: false, reason });
  expect(readFiles(bindingRoot)).toEqual({});
});

test('a failed write is a result', async () => {
  // The folder is not created, so the write meets ENOENT; the known id 'new' carries the call past
  // the earlier checks.
  const suspect = {
    bindingRoot: join(homedir(), 'missing'),
    binding,
    resolved: match,
    knownProjectIds: new Set(['new']),
  };
  expect(await repairStaleBinding(suspect)).toMatchObject({
    reason: 'write-failed',
    error: expect.stringContaining('ENOENT'),
  });
});
