import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { writeFiles } from '../testing/folder-contents.ts';
import { checkoutWithWorktree, moveToBareClone } from '../testing/git-worktree.ts';
import { isDecidedInCodex, isItselfTrustedInClaudeCode, isTrustedInClaudeCode } from './agent-trust.ts';

/** Below the home: `main` with its worktree `trees/feature`, a link to `main`, and `plain`, which has no Git. */
beforeEach(() => {
  const { main, worktree } = checkoutWithWorktree(homedir());
  for (const folder of [main, worktree, join(homedir(), 'plain')]) mkdirSync(join(folder, 'a/b'), { recursive: true });
  symlinkSync(main, join(homedir(), 'link'));
});

const noteFor = (folder: string) => JSON.stringify({ projects: { [folder]: { hasTrustDialogAccepted: true } } });
const both = async (asked: string) => {
  const folder = join(homedir(), asked);
  return { claude: await isTrustedInClaudeCode(folder), codex: await isDecidedInCodex(folder) };
};

test.each([
  { asked: 'main', noted: 'main', itself: true, claude: true, codex: true },
  { asked: 'main/a/b', noted: 'main', itself: false, claude: true, codex: true },
  { asked: 'main/a/b', noted: 'main/a/b', itself: true, claude: true, codex: true },
  { asked: 'main/a/b', noted: 'main/a', itself: false, claude: true, codex: false },
  { asked: 'main/a', noted: 'main/a/b', itself: false, claude: false, codex: false },
  { asked: 'main', noted: '', itself: false, claude: false, codex: false },
  { asked: 'link/a', noted: 'main', itself: false, claude: true, codex: true },
  { asked: 'trees/feature/a', noted: 'main', itself: true, claude: true, codex: true },
  { asked: 'trees/feature/a', noted: 'trees/feature', itself: false, claude: true, codex: false },
  { asked: 'trees/feature', noted: 'trees', itself: false, claude: false, codex: false },
  { asked: 'plain/a', noted: 'plain/a', itself: true, claude: true, codex: true },
  { asked: 'plain/a', noted: '', itself: false, claude: true, codex: false },
])('with a note on $noted, $asked counts as the agents have it', async ({ asked, noted, itself, ...answers }) => {
  const folder = join(homedir(), noted);
  writeFiles(homedir(), {
    '.claude.json': noteFor(folder),
    '.codex/config.toml': `model = "mine"\n[projects.'${folder}'] # mine\ntrust_level = "trusted"\n`,
  });
  expect(await both(asked)).toEqual(answers);
  expect(await isItselfTrustedInClaudeCode(join(homedir(), asked), homedir())).toBe(itself);
});

test.each([
  ['shop.git', '', true],
  ['shop/.bare', '', true],
  ['shop/.git/modules/lib', '', true],
  ['shop', 'worktrees:', true],
  ['shop', '', false],
])('in a worktree of the bare clone %s, a note on "%s" and its path counts: %s', async (name, prefix, counts) => {
  const clone = moveToBareClone(homedir(), name);
  writeFiles(homedir(), {
    'unpacked/.git': `gitdir: ${clone}/worktrees/feature`,
    '.claude.json': noteFor(prefix + clone),
    '.codex/config.toml': `[projects.'${clone}']\ntrust_level = "trusted"\n`,
  });
  expect(await both('trees/feature/a')).toEqual({ claude: counts, codex: false });
  expect(await isItselfTrustedInClaudeCode(join(homedir(), 'trees/feature'), homedir())).toBe(counts);
  // It only says that it is a worktree of that clone.
  expect(await both('unpacked')).toEqual({ claude: false, codex: false });
  // Git still looks for it in its old place.
  renameSync(join(homedir(), 'trees'), join(homedir(), 'moved'));
  expect(await both('moved/feature')).toEqual({ claude: false, codex: false });
});

test.each(['plain', 'main.git'])('nothing in the trusted %s can pose as its worktree', async (name) => {
  renameSync(join(homedir(), 'main'), join(homedir(), 'main.git'));
  const posing = join(homedir(), name, 'worktrees/posing');
  writeFiles(posing, { '.git': 'gitdir: .', commondir: '../..', gitdir: join(posing, '.git') });
  writeFiles(homedir(), { '.claude.json': noteFor(join(homedir(), name)) });
  expect(await both(`${name}/worktrees/posing`)).toEqual({ claude: false, codex: false });
});

test("a no is an answer too, and Codex's files may be written in any way and lie elsewhere", async () => {
  const main = join(homedir(), 'main');
  process.env.CLAUDE_CONFIG_DIR = join(homedir(), 'c');
  process.env.CODEX_HOME = join(homedir(), 'x');
  writeFiles(homedir(), {
    'c/.claude.json': JSON.stringify({ projects: { [main]: { hasTrustDialogAccepted: false } } }),
    'x/config.toml': `[projects]\n${JSON.stringify(main)} = { trust_level = "untrusted" }\n`,
  });
  expect(await both('main')).toEqual({ claude: false, codex: true });
  writeFiles(homedir(), { 'c/.claude.json': noteFor(main) });
  expect(await both('main')).toEqual({ claude: true, codex: true });
});

test('nothing is trusted by files that are missing or broken', async () => {
  expect(await both('main')).toEqual({ claude: false, codex: false });
  const main = join(homedir(), 'main');
  writeFiles(homedir(), {
    '.claude.json': noteFor(main).slice(0, -1),
    '.codex/config.toml': `[projects."${main}"]\ntrust_level = "trusted"\nmodel =\n`,
  });
  expect(await both('main')).toEqual({ claude: false, codex: false });
});
