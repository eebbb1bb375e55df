import { execFileSync } from 'node:child_process';
import { constants, copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { type FolderContents, writeFiles } from '@tarrowind/shared/testing/folder-contents.ts';

export function git(folder: string, ...args: string[]): string {
  const author = ['-c', 'user.name=Test', '-c', 'user.email=test@vextal.example'];
  const options = { env: { PATH: process.env.PATH }, stdio: 'pipe', encoding: 'utf8' } as const;
  return execFileSync('git', ['-C', folder, ...author, ...args], options).trim();
}

/** A checkout at `<folder>/repository` with these files in its one commit. */
export function repositoryWith(folder: string, files: FolderContents): string {
  const repository = join(folder, 'repository');
  git(folder, 'init', repository);
  writeFiles(repository, files);
  git(repository, 'add', '--all');
  git(repository, 'commit', '--allow-empty', '-m', 'Begin');
  return repository;
}

/** A copy of Node, as the app keeps one: npm's own has a second hard link, which no reviewed command may have. */
export function runtimeIn(folder: string): string {
  const runtime = join(folder, 'node');
  copyFileSync(process.execPath, runtime, constants.COPYFILE_FICLONE);
  return runtime;
}
