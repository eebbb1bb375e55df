import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeFiles } from '../testing/folder-contents.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { askGit } from './ask-git.ts';

const QUESTIONS = [
  ['ls-files', '--error-unmatch', '--', ':(literal,icase)a.txt'],
  ['rev-parse', '--verify', 'HEAD^{commit}'],
  ['rev-parse', '--is-inside-work-tree', '--show-prefix', '--git-path', 'info/exclude'],
  ['rev-parse', '--abbrev-ref', 'HEAD'],
  ['rev-parse', '--git-common-dir', '--show-toplevel', 'HEAD', '--symbolic-full-name', 'HEAD'],
  ['config', '--name-only', '--get-regexp', '^filter\\.'],
  ['worktree', 'list', '--porcelain'],
];

/** Git runs these for other commands than ours. */
const IDLE = `
[diff]
external = PROGRAM
[diff "all"]
textconv = PROGRAM
[filter "all"]
clean = PROGRAM
smudge = PROGRAM
process = PROGRAM
[core]
pager = PROGRAM
editor = PROGRAM
askPass = PROGRAM
gitProxy = PROGRAM
alternateRefsCommand = PROGRAM
[gpg]
program = PROGRAM
[credential]
helper = PROGRAM
`;
const MONITOR = '[core]\nfsmonitor = PROGRAM\n';
/** Git fetches a missing object from here as soon as it needs it. */
const REMOTE = '[core]\nrepositoryFormatVersion = 1\n[extensions]\npartialClone = o\n[remote "o"]\npromisor = true\n';

test.each([
  ['its file system monitor', { '.git/config': MONITOR }],
  [
    'what it includes for its branch',
    { '.git/config': '[includeIf "onbranch:main"]\npath = more\n', '.git/more': MONITOR },
  ],
  ['committed files that look like a repository', { config: `${MONITOR}bare = false\nworktree = .\n` }],
  ['the other end of a fetch', { '.git/config': `${REMOTE}url = /\nuploadpack = PROGRAM\n` }],
  ['its own kind of fetch', { '.git/config': `${REMOTE}url = ext::PROGRAM\n[protocol "ext"]\nallow = always\n` }],
  ['its own ssh', { '.git/config': `${REMOTE}url = ssh://host/a\n[core]\nsshCommand = PROGRAM\n` }],
])('no question has a repository run %s', async (_, settings: Record<string, string>) => {
  const [root, place] = [temporaryFolder(), temporaryFolder()];
  const [program, mark] = [join(place, 'program'), join(place, 'mark')];
  writeFileSync(program, `#!/bin/sh\ntouch '${mark}'\nexit 1\n`, { mode: 0o700 });
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root, encoding: 'utf8', stdio: 'pipe' }).trim();
  git('init', '-b', 'main');
  writeFiles(root, { 'a.txt': 'a', '.gitattributes': '* filter=all diff=all' });
  git('add', '.');
  git('-c', 'user.name=a', '-c', 'user.email=a@b.example', 'commit', '-m', 'a');
  const commit = git('rev-parse', 'HEAD');

  let asked = root;
  if (settings.config) {
    asked = join(root, 'sub');
    git('init', '--bare', asked);
  }
  for (const [path, text] of Object.entries(settings)) {
    appendFileSync(join(asked, path), (IDLE + text).replaceAll('PROGRAM', program));
  }
  if (settings['.git/config']?.includes(REMOTE)) {
    rmSync(join(root, '.git/objects', commit.slice(0, 2)), { recursive: true });
  }

  await Promise.all(QUESTIONS.map((question) => askGit(asked, question)));
  expect(existsSync(mark)).toBe(false);
  // So does Git when it is asked without our care.
  for (const question of QUESTIONS.slice(0, 2)) spawnSync('git', ['-C', asked, ...question]);
  expect(existsSync(mark)).toBe(true);
});

test('what Git says before it fails is no answer', async () => {
  const root = temporaryFolder();
  execFileSync('git', ['init'], { cwd: root, stdio: 'pipe' });
  expect(await askGit(root, ['rev-parse', 'HEAD'])).toEqual({ code: 128, stdout: '' });
});
