import { z } from 'zod';
import type { Row } from '../../data/tables.ts';
import { found } from '../../http/route.ts';
import type { AccountCall } from './access.ts';

type Project = Row<'projects'>;

/** The members by which a request says where it comes from. */
export const placeSchema = z.object({
  project_id: z.string().nullish(),
  cwd: z.string().nullish(),
  git_remote: z.string().nullish(),
  git_remotes: z.array(z.string()).nullish(),
});
export type Place = z.output<typeof placeSchema>;

/** The project of the first remote that one has, else the one with the deepest path that holds the folder. */
export function matchProject(
  projects: Project[],
  place: Place,
): { project: Project; reason: 'git-remote' | 'local-path' } | undefined {
  for (const remote of [place.git_remote, ...(place.git_remotes ?? [])]) {
    const project = remote && projects.find((candidate) => remotesOf(candidate).includes(comparable(remote)));
    if (project) return { project, reason: 'git-remote' };
  }
  const folder = asFolder(place.cwd ?? '');
  const [deepest] = projects
    .flatMap((project) => project.local_paths.map((path) => ({ project, path: asFolder(path) })))
    .filter(({ path }) => folder.startsWith(path))
    .sort((a, b) => b.path.length - a.path.length);
  return deepest && { project: deepest.project, reason: 'local-path' };
}

/** The id of the account's project that a request names or comes from, or null. Naming another's is a 404. */
export function projectIdFor({ store, account }: AccountCall, place: Place): string | null {
  const projects = store.list('projects', { account_id: account.id });
  if (!place.project_id) return matchProject(projects, place)?.project.id ?? null;
  const named = projects.find(({ id }) => id === place.project_id);
  return found(named, 'project').id;
}

function remotesOf({ git_remote, github_repos }: Project): string[] {
  return [...(git_remote ? [git_remote] : []), ...github_repos.map((repo) => `github.com/${repo}`)].map(comparable);
}

/** Host and path alone, so that the SSH and the HTTPS form of a remote are equal. */
function comparable(remote: string): string {
  return remote
    .toLowerCase()
    .replace(/^(\w+:\/\/)?([^/@]+@)?|(\.git)?\/?$/g, '')
    .replace(':', '/');
}

function asFolder(path: string): string {
  return `${path}/`.replace(/[\\/]+/g, '/');
}
