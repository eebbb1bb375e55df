/** Which of one agent's conversations are listed. Its reader offers them newest first. */
import type { CodingCliId } from '@tarrowind/shared/app-records/integrations.ts';
import { type ExistingTask, type FoundTask, namelessTitles, type TaskWorkspace } from './existing-task.ts';
import { matchWorkspace, type WorkspaceMatch } from './folders.ts';
import { hmacTag } from './references.ts';
import { hideIds } from './texts.ts';

export const MAX_TASKS = 100;
const MAX_TASKS_PER_WORKSPACE = 25;
export const existingTaskWindowMs = 336 * 60 * 60 * 1000;

/** What holds for all readers during one listing. */
export interface ListingScope {
  /** As `resolveWorkspaceRoots` gives them. */
  workspaces: readonly TaskWorkspace[];
  /** The conversations that the phone drives already. */
  ownedIds: ReadonlySet<string>;
  key: Buffer;
  now: number;
  signal: AbortSignal;
}

interface Place extends WorkspaceMatch {
  id: string;
}

export type TaskFacts = Pick<ExistingTask, 'title' | 'status' | 'latest_message'> & { activeAt: number };

export class TaskQuota {
  readonly #provider: CodingCliId;
  readonly #scope: ListingScope;
  readonly #matches = new Map<unknown, WorkspaceMatch | undefined>();
  readonly #taken: (Place & TaskFacts)[] = [];

  constructor(provider: CodingCliId, scope: ListingScope) {
    this.#provider = provider;
    this.#scope = scope;
  }

  get isFull(): boolean {
    return this.#taken.length >= MAX_TASKS;
  }

  isTooOld(activeAt: number): boolean {
    return this.#scope.now - activeAt > existingTaskWindowMs;
  }

  /** Where the conversation would be listed; nothing if it is not to be. */
  async placeFor(id: string, folder: unknown): Promise<Place | undefined> {
    if (this.isFull || this.#scope.ownedIds.has(id) || this.#taken.some((task) => task.id === id)) return undefined;
    if (!this.#matches.has(folder)) this.#matches.set(folder, await matchWorkspace(folder, this.#scope.workspaces));
    const match = this.#matches.get(folder);
    if (!match) return undefined;
    const neighbours = this.#taken.filter(({ workspace }) => workspace === match.workspace);
    return neighbours.length < MAX_TASKS_PER_WORKSPACE ? { id, ...match } : undefined;
  }

  take(place: Place, facts: TaskFacts): void {
    this.#taken.push({ ...place, ...facts });
  }

  /** What was taken, with no id left in its texts. */
  found(): FoundTask[] {
    const provider = this.#provider;
    const ids = this.#taken.map(({ id }) => id);
    return this.#taken.map(({ id, cwd, workspace, title, status, latest_message, activeAt }) => ({
      target: { provider, id, cwd, workspaceId: workspace.id },
      task: {
        workspace_id: workspace.id,
        project_id: workspace.projectId,
        provider,
        local_ref: hmacTag(this.#scope.key, provider, id),
        title: hideIds(title, ids) || namelessTitles[provider],
        status,
        latest_message: latest_message && hideIds(latest_message, ids),
        activity_at: new Date(activeAt).toISOString(),
      },
    }));
  }
}
