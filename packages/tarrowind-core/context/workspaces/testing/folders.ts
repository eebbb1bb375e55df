import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** A folder below the test's home, where a workspace may lie. */
export function folderAtHome(...names: string[]): string {
  const folder = join(homedir(), ...names);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** A checkout below the test's home, made with git itself. */
export function checkoutAtHome(name: string, origin?: string): string {
  const root = folderAtHome(name);
  git(root, 'init');
  if (origin) addOrigin(root, origin);
  return root;
}

/** @example addOrigin(root, 'git.example/harbor/shop') */
export function addOrigin(root: string, origin: string): void {
  git(root, 'remote', 'add', 'origin', `https://${origin}.git`);
}

function git(root: string, ...args: string[]): void {
  execFileSync('git', ['-C', root, ...args], { env: { PATH: process.env.PATH }, stdio: 'pipe' });
}
