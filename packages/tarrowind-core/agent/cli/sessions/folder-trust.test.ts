/*
 * Checks which arguments and instructions claudeTrust and codexTrust give for a folder, with real
 * files, links and settings laid out below homedir(). Before each test, `folder` is made as `app`
 * in a worktree, and the test then adds notes, settings or trust in it or above it. Claude Code's
 * rules are read from the JSON in `args[5]`, Codex's answer from the TOML in `args[1]`.
 */
import { mkdirSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';
import { checkoutWithWorktree } from '@tarrowind/shared/testing/git-worktree.ts';
import { silence } from '@tarrowind/shared/testing/silent-drive.ts';
import { parse } from 'smol-toml';
import { beforeEach, expect, test } from 'vitest';
import { claudeTrust, codexTrust } from './folder-trust.ts';
import { folderWithNotes, NOTES } from './testing/project-notes.ts';

let folder: string;
/** A subfolder of a worktree that lies beside its main checkout. */
beforeEach(() => {
  // The tests also spell these places out: the main checkout is `work/main`, and `folder` is
  // `work/trees/feature/app`.
  const { worktree } = checkoutWithWorktree(join(homedir(), 'work'));
  folder = join(worktree, 'app');
  mkdirSync(folder);
});

test('Claude Code is to leave out what a folder brings, now or later, unless that is trusted or the home folder', async () => {
  const { args, instructions } = await claudeTrust(folder);
  expect(args.slice(0, 4)).toEqual(['--setting-sources', 'user', '--add-dir', folder]);
  expect(instructions).toEqual([expect.stringContaining('CLAUDE.local.md')]);

  const asEver = { args: [], instructions: [] };
  expect(await claudeTrust(homedir())).toEqual(asEver);
  // The yes is noted for the main checkout, yet it counts for a subfolder of the worktree.
  const projects = { [join(homedir(), 'work/main')]: { hasTrustDialogAccepted: true } };
  writeFiles(homedir(), { '.claude.json': JSON.stringify({ projects }) });
  expect(await claudeTrust(folder)).toEqual(asEver);
});

test('Claude Code is told which notes are there in the folders above, and may read only those without asking', async () => {
  // In a rule, a folder named `*` would stand for others too, so the note inside it must be
  // missing from both lists below.
  const odd = join(folder, '*/app');
  mkdirSync(odd, { recursive: true });
  const at = (name: string) => join(homedir(), 'work', name);
  writeFiles(at(''), {
    'CLAUDE.md': '',
    'trees/AGENTS.md': '',
    'main/CLAUDE.md': '',
    'trees/feature/app/*/CLAUDE.md': '',
  });
  // The first link leads to another note on the way up and is kept. The second leads to
  // `work/main`, which is not on that way, and the third to itself, so both are left out.
  for (const [name, target] of [
    ['trees/CLAUDE.local.md', 'AGENTS.md'],
    ['trees/CLAUDE.md', '../main/CLAUDE.md'],
    ['trees/feature/CLAUDE.md', 'CLAUDE.md'],
  ] as const) {
    symlinkSync(target, at(name));
  }
  // A folder with a note's name is no note.
  mkdirSync(join(folder, 'CLAUDE.md'));
  const { args, instructions } = await claudeTrust(odd);
  // Nearest folder first. The AGENTS.md may be read, being the target of a link, but is not named
  // in the sentence because there are other notes beside it.
  const [linked, target, plain] = [at('trees/CLAUDE.local.md'), at('trees/AGENTS.md'), at('CLAUDE.md')];
  expect(instructions.join()).toContain(`read "${linked}", "${plain}", CLAUDE.local.md and`);
  expect(JSON.parse(args[5]!).permissions.allow).toEqual([linked, target, plain].map((file) => `Read(/${file})`));
});

test.each(NOTES)('with ~/%s, Claude Code is told to read %j', async (note, told) => {
  const { args, instructions } = await claudeTrust(folderWithNotes(note));
  const named = told.map((file) => `${JSON.stringify(join(homedir(), file))}, `).join('');
  const below = `the CLAUDE.md files of the folders below${told.length > 1 ? ' (AGENTS.md where there is none)' : ''}`;
  expect(instructions.join()).toContain(`read ${named}CLAUDE.local.md and ${below} yourself`);
  // It needs no leave for those in its own folder.
  const { allow } = JSON.parse(args[5]!).permissions;
  // Only the rules for notes above the folder are required; `arrayContaining` lets further ones
  // pass.
  const above = told.filter((file) => !file.includes('/app/')).map((file) => `Read(/${join(homedir(), file)})`);
  expect(allow).toEqual(expect.arrayContaining(above));
});

test.each([
  ['notes.md', true],
  ['../../../../.netrc', false],
])('Claude Code is told to read an AGENTS.md that leads to %s: %s', async (target, isTold) => {
  // Four steps up from `app` is the home folder, so the second target lies outside the folder and
  // is no note. The first lies inside it.
  writeFiles(folder, { [target]: '' });
  symlinkSync(target, join(folder, 'AGENTS.md'));
  expect((await claudeTrust(folder)).instructions.join().includes('app/AGENTS.md')).toBe(isTold);
});

test('Claude Code is told of notes that the disk spells otherwise, and of its own folder’s also behind a link', async () => {
  writeFiles(homedir(), { 'work/agents.md': '', 'work/trees/feature/app/AGENTS.md': '' });
  // What a Mac does by itself.
  symlinkSync('agents.md', join(homedir(), 'work/AGENTS.md'));
  // The folder is entered through a link, but its note is expected under the real path.
  const started = join(homedir(), 'started');
  symlinkSync(folder, started);
  const told = [join(folder, 'AGENTS.md'), join(homedir(), 'work/AGENTS.md')].map((file) => JSON.stringify(file));
  expect((await claudeTrust(started)).instructions.join()).toContain(`read ${told.join(', ')}, CLAUDE.local.md and`);
});

test('a note that leads to a drive that is away keeps no task from its start', async () => {
  // One instruction is still expected, since the general sentence does not depend on a note being
  // found.
  silence(join(folder, 'CLAUDE.md'));
  expect((await claudeTrust(folder)).instructions).toHaveLength(1);
});

test('what the left out settings forbid holds all the same, whoever wrote them', async () => {
  const settings = (permissions: object) => JSON.stringify({ permissions });
  // The person's own `/mine` rule is not repeated, as user settings stay loaded. From the main
  // checkout, the `7` and the `allow` are left out, the leading byte order mark does no harm, and
  // the broken file adds nothing.
  writeFiles(homedir(), {
    '.claude/settings.json': settings({ deny: ['Read(/mine)'] }),
    'work/main/.claude/settings.json': `\ufeff${settings({ deny: ['Read(/.env)', 'Bash(/bin/rm:*)', 7], allow: ['Bash'] })}`,
    'work/main/.claude/settings.local.json': 'broken',
    'shared.json': settings({ deny: ['Read(//etc/**)'], ask: ['Edit(/infra/**)'] }),
    'work/trees/feature/app/.claude/notes': '',
  });
  // The `notes` file above is there to create the `.claude` folder that holds these links.
  symlinkSync(join(homedir(), 'shared.json'), join(folder, '.claude/settings.json'));
  // This device has no end, so the read has to stop at its limit.
  symlinkSync('/dev/zero', join(folder, '.claude/settings.local.json'));
  // The folder's rules come before the main checkout's. `Read(/.env)` gains a dot to stay relative
  // to the folder, while `//etc` is absolute and the Bash rule is no path rule, so both stay as
  // they are.
  expect(JSON.parse((await claudeTrust(folder)).args[5]!).permissions).toMatchObject({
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
  // In the two trusted cases this folder stays empty, which shows that an empty `.codex` does not
  // count.
  mkdirSync(join(folder, '.codex'));
  writeFiles(homedir(), { [brought]: '' });
  const { args, instructions } = await codexTrust(folder);
  expect([args[0], parse(args[1]!)]).toEqual(['-c', { projects: { [folder]: { trust_level } } }]);
  expect(instructions).toHaveLength(trust_level === 'untrusted' ? 1 : 0);
});

test('Codex is told of a folder with any name', async () => {
  const odd = join(folder, 'a "b" \\ = \n\u001b\u007f😀');
  mkdirSync(odd);
  const { args } = await codexTrust(odd);
  expect(parse(args[1]!)).toEqual({ projects: { [odd]: { trust_level: 'trusted' } } });
});
