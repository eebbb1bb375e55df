/*
 * Checks which files in and around a Git worktree make the two agents start with restricted
 * arguments. Each test lays files out beneath the home folder, asks for the arguments for
 * `folder`, and reads the settings back as JSON or TOML instead of comparing raw text.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { parse } from 'smol-toml';
import { beforeEach, expect, test } from 'vitest';
import { claudeTrustArguments, codexTrustArguments } from './trust-arguments.ts';

let folder: string;
/** A subfolder of a worktree that lies beside its main checkout. */
beforeEach(() => {
  const { worktree } = checkoutWithWorktree(join(homedir(), 'work'));
  folder = join(worktree, 'app');
  mkdirSync(folder);
});

// A `.mcp.json` counts in any folder between the task and the home folder, but `.claude` only
// within the worktree or the main checkout. That is why `work/.mcp.json` matters and
// `work/.claude` does not.
test.each([
  ['work/trees/feature/app/.claude/settings.json', true],
  ['work/main/.claude/settings.local.json', true],
  ['work/trees/feature/app/.mcp.json', true],
  ['work/.mcp.json', true],
  ['.mcp.json', false],
  ['.claude/settings.json', false],
  ['work/trees/feature/.claude/commands/tides.md', true],
  ['work/.claude/commands/tides.md', false],
])('Claude Code is told to leave out %s: %s', async (brought, isLeftOut) => {
  writeFiles(homedir(), { [brought]: '{}' });
  expect((await claudeTrustArguments(folder)).slice(0, 4)).toEqual(
    isLeftOut ? ['--setting-sources', 'user', '--add-dir', folder] : [],
  );
});

test('what the left out settings forbid holds all the same, whoever wrote them', async () => {
  const settings = (permissions: object) => JSON.stringify({ permissions });
  // The number 7, the `allow` list and the broken file must drop out without losing the rules
  // beside them. The `notes` file is there to create the folder that the links go into.
  writeFiles(homedir(), {
    'work/main/.claude/settings.json': `\ufeff${settings({ deny: ['Read(/.env)', 'Bash(/bin/rm:*)', 7], allow: ['Bash'] })}`,
    'work/main/.claude/settings.local.json': 'broken',
    'shared.json': settings({ deny: ['Read(//etc/**)'], ask: ['Edit(/infra/**)'] }),
    'work/trees/feature/app/.claude/notes': '',
  });
  symlinkSync(join(homedir(), 'shared.json'), join(folder, '.claude/settings.json'));
  // Reading this device to its end would never finish, so the test also shows that such a link is
  // passed over.
  symlinkSync('/dev/zero', join(folder, '.claude/settings.local.json'));
  // Rules from the task's folder come before those of the main checkout. Only a single leading
  // slash in `Read` or `Edit` becomes `./`.
  expect(JSON.parse((await claudeTrustArguments(folder))[5]!).permissions).toEqual({
    deny: ['Read(//etc/**)', 'Read(./.env)', 'Bash(/bin/rm:*)'],
    ask: ['Edit(./infra/**)'],
  });
});

test.each([
  ['work/trees/feature/app/.codex/config.toml', 'untrusted'],
  ['work/trees/feature/.codex/hooks.json', 'untrusted'],
  ['work/.codex/config.toml', 'trusted'],
  ['.codex/config.toml', 'trusted'],
])('with %s, Codex takes the folder as %s', async (brought, trust_level) => {
  // An empty `.codex` counts as nothing brought, or the last two cases would be untrusted.
  mkdirSync(join(folder, '.codex'));
  writeFiles(homedir(), { [brought]: '' });
  const [option, setting] = await codexTrustArguments(folder);
  expect([option, parse(setting!)]).toEqual(['-c', { projects: { [folder]: { trust_level } } }]);
});

test('Codex is told of a folder with any name', async () => {
  // JSON leaves the delete character as it is, but TOML does not allow it raw in a string.
  const odd = join(folder, 'a "b" \\ = \n\u001b\u007f😀');
  mkdirSync(odd);
  expect(parse((await codexTrustArguments(odd))[1]!)).toEqual({ projects: { [odd]: { trust_level: 'trusted' } } });
});
