import { ageOf } from '@tarrowind/shared/age.ts';
import type { CatalogAccount, CatalogProject, CreatedProject } from '@tarrowind/shared/app-records/projects.ts';
import { within } from '@tarrowind/shared/async/within.ts';
import { createAccountApiClient } from '../../../engine/account/account-clients.ts';
import { isFinalRefusal } from '../../../engine/api/errors.ts';

const LOOK_MS = 5_000;
const RETRY_MS = 10 * 60_000;

interface Attempt {
  at: number;
  /** The account's projects before it. */
  known: ReadonlySet<string>;
}

/**
 * Creates a project once, although the reply may be lost on the way and the user then tries again. The service tells
 * nobody who created a project, or when. So one counts as the user's own only if it came since the first attempt, has the
 * very name and nothing else yet, and is the only such one.
 */
export class ProjectCreation {
  readonly #projectsOf: (accountId: string) => Promise<CatalogProject[]>;
  /** Those without a reply, by account and name. */
  readonly #unanswered = new Map<string, Attempt>();

  constructor(projectsOf: (accountId: string) => Promise<CatalogProject[]>) {
    this.#projectsOf = projectsOf;
  }

  async create({ id: accountId, projects }: CatalogAccount, name: string): Promise<CreatedProject> {
    const key = `${accountId} ${name}`;
    const known = this.#knownBefore(key) ?? new Set(projects.map(({ id }) => id));
    this.#unanswered.delete(key);
    const arrived = onlyNew(projects, known, name);
    if (arrived) return arrived;

    const api = await createAccountApiClient(accountId);
    try {
      return await api.createProject({
        name,
        kind: 'code',
        git_remote: null,
        local_paths: [],
        auto_bind: false,
        source: 'tarrowind',
      });
    } catch (failure) {
      if (isFinalRefusal(failure)) throw failure;
      const now = await within(LOOK_MS, this.#projectsOf(accountId)).catch(() => []);
      const created = onlyNew(now, known, name);
      if (created) return created;
      this.#unanswered.set(key, { at: Date.now(), known });
      throw failure;
    }
  }

  #knownBefore(key: string): ReadonlySet<string> | undefined {
    const attempt = this.#unanswered.get(key);
    return attempt && ageOf(attempt.at) < RETRY_MS ? attempt.known : undefined;
  }
}

function onlyNew(
  projects: readonly CatalogProject[],
  known: ReadonlySet<string>,
  name: string,
): CreatedProject | undefined {
  const fresh = projects.filter((project) => !known.has(project.id) && project.name === name);
  const [only] = fresh;
  if (!only || fresh.length > 1) return undefined;
  const isBare = !only.gitRemote && !only.localPaths?.length && !only.githubRepos.length && !only.sources.length;
  return isBare ? { id: only.id, name } : undefined;
}
