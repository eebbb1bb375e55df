/** How folders, accounts and repositories are named on the screens. */
import type { CatalogAccount, CatalogProject } from '@tarrowind/shared/app-records/projects.ts';

type ProjectRemotes = Partial<Pick<CatalogProject, 'gitRemote' | 'githubRepos'>>;

const personalMark = /\(personal\)/gi;

/** The last piece of a folder's path, on any system. */
export function workspaceName(path: string): string {
  return path.split(/[\\/]/).findLast(Boolean) ?? path;
}

/** Whether two names are the same but for case, punctuation and "(Personal)". */
export function namesMatch(first: string, second: string): boolean {
  const key = nameKey(first);
  return key !== '' && key === nameKey(second);
}

function nameKey(name: string): string {
  return name
    .toLocaleLowerCase()
    .replace(personalMark, '')
    .replace(/[^\p{L}\p{M}\p{N}]/gu, '');
}

export function accountInitials({ kind, name = '' }: Partial<Pick<CatalogAccount, 'kind' | 'name'>>): string {
  if (kind === 'personal') return 'ME';
  const words = name.replace(personalMark, '').match(/[A-Za-z0-9]+/g);
  if (!words) return 'ORG';
  return words
    .slice(0, 2)
    .map((word) => word[0])
    .join('')
    .toLocaleUpperCase();
}

/** "owner/name" of a Git remote in any of its forms; empty when it has no such two pieces. */
export function repositoryNameFromRemote(remote: unknown): string {
  if (typeof remote !== 'string') return '';
  const pieces = remote
    .trim()
    .replace(/^git@([^:]+):/, '$1/')
    .replace(/^(?:ssh|https?):\/\//, '')
    // All of a user part goes, not only "git@": it may hold a token.
    .replace(/^[^/]*@/, '')
    .replace(/\.git$/, '')
    .split('/')
    .filter(Boolean);
  return pieces.length < 2 ? '' : pieces.slice(-2).join('/');
}

/** The names of a project's repositories, each once, in the spelling that comes first. */
export function projectRepositorySources({ gitRemote, githubRepos = [] }: ProjectRemotes): string[] {
  const names = [gitRemote, ...githubRepos].map(repositoryNameFromRemote).filter(Boolean);
  const keys = names.map((name) => name.toLocaleLowerCase());
  return names.filter((name, index) => keys.indexOf(name.toLocaleLowerCase()) === index);
}

export function projectSourceSummary(project: ProjectRemotes): string {
  const names = projectRepositorySources(project);
  if (names.length === 0) return '';
  return names.length === 1 ? `GitHub · ${names[0]}` : `${names.length} GitHub sources`;
}
